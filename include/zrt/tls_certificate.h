/* The TLS handshake messages that carry certificates or ask for them. The rules at the top of
 * zrt/tls_message.h hold here too. Certificates, names and responses are bytes and not decoded. */
#ifndef ZRT_TLS_CERTIFICATE_H
#define ZRT_TLS_CERTIFICATE_H

#include "zrt/tls_extension.h"

/* ---- Certificate. The list may be empty; contexts and extensions exist only in TLS 1.3. ---- */

typedef struct ztlscertificatemessage {
  ztlsversion Version;
  zbytesview RequestContext;
  zbytesview Entries;
} ztlscertificatemessage;

typedef struct ztlscertificateentry {
  zbytesview Data; /* DER, not empty */
  zbytesview Extensions;
} ztlscertificateentry;

typedef struct ztlscertificatecursor {
  ztlsversion Version;
  zbytesview Data;
  size_t Offset;
} ztlscertificatecursor;

ZRT_API ZRT_NODISCARD bool zrtTlsCertificateParse(ztlsversion eVersion, zbytesview Body,
                                                  ztlscertificatemessage* pMessage);
ZRT_API bool zrtTlsCertificateEntries(const ztlscertificatemessage* pMessage,
                                      ztlscertificatecursor* pCursor);
ZRT_API ztlsitemresult zrtTlsCertificatesRead(ztlscertificatecursor* pCursor,
                                              ztlscertificateentry* pEntry);
ZRT_API size_t zrtTlsCertificateSize(ztlsversion eVersion, zbytesview RequestContext,
                                     const ztlscertificateentry* pEntries, size_t iCount);
ZRT_API bool zrtTlsCertificateEncode(ztlsversion eVersion, zbytesview RequestContext,
                                     const ztlscertificateentry* pEntries, size_t iCount,
                                     void* pOutput, size_t iOutputSize);

/* ---- The names of certificate authorities, with the 16-bit length in front of them ---- */

typedef struct ztlsauthoritycursor {
  zbytesview Data;
  size_t Offset;
} ztlsauthoritycursor;

ZRT_API ZRT_NODISCARD bool zrtTlsAuthorities(zbytesview Data, ztlsauthoritycursor* pCursor);
ZRT_API ztlsitemresult zrtTlsAuthoritiesRead(ztlsauthoritycursor* pCursor, zbytesview* pName);
ZRT_API size_t zrtTlsAuthoritiesSize(const zbytesview* pNames, size_t iCount);
ZRT_API bool zrtTlsAuthoritiesEncode(const zbytesview* pNames, size_t iCount, void* pOutput,
                                     size_t iOutputSize);

/* ---- CertificateRequest ---- */

typedef enum ztlscertificatetype {
  ZTLS_CERTIFICATE_RSA_SIGN = 1,
  ZTLS_CERTIFICATE_DSS_SIGN = 2,
  ZTLS_CERTIFICATE_ECDSA_SIGN = 64
} ztlscertificatetype;

typedef struct ztls12certificaterequest {
  zbytesview CertificateTypes; /* 1 to 255 bytes, known types or not */
  ztlsids Signatures;
  zbytesview AuthorityData; /* for zrtTlsAuthorities */
} ztls12certificaterequest;

ZRT_API ZRT_NODISCARD bool zrtTls12CertificateRequestParse(zbytesview Body,
                                                           ztls12certificaterequest* pRequest);
ZRT_API size_t zrtTls12CertificateRequestSize(const ztls12certificaterequest* pRequest);
ZRT_API bool zrtTls12CertificateRequestEncode(const ztls12certificaterequest* pRequest,
                                              void* pOutput, size_t iOutputSize);

typedef struct ztls13certificaterequest {
  zbytesview RequestContext;
  zbytesview Extensions;
  ztlsids Signatures;            /* of signature_algorithms, which must be there */
  ztlsids CertificateSignatures; /* of signature_algorithms_cert, or empty */
  zbytesview AuthorityData;      /* of certificate_authorities, or empty */
} ztls13certificaterequest;

ZRT_API ZRT_NODISCARD bool zrtTls13CertificateRequestParse(zbytesview Body,
                                                           ztls13certificaterequest* pRequest);
ZRT_API size_t zrtTls13CertificateRequestSize(zbytesview RequestContext, zbytesview Extensions);
ZRT_API bool zrtTls13CertificateRequestEncode(zbytesview RequestContext, zbytesview Extensions,
                                              void* pOutput, size_t iOutputSize);

/* ---- CertificateStatus (RFC 6066) ---- */

typedef enum ztlscertificatestatustype {
  ZTLS_CERTIFICATE_STATUS_OCSP = 1
} ztlscertificatestatustype;

typedef struct ztlscertificatestatusmessage {
  uint8 Type;
  zbytesview Response; /* not empty; may overlap the output */
} ztlscertificatestatusmessage;

ZRT_API ZRT_NODISCARD bool zrtTlsCertificateStatusParse(zbytesview Body,
                                                        ztlscertificatestatusmessage* pStatus);
ZRT_API size_t zrtTlsCertificateStatusSize(const ztlscertificatestatusmessage* pStatus);
ZRT_API bool zrtTlsCertificateStatusEncode(const ztlscertificatestatusmessage* pStatus,
                                           void* pOutput, size_t iOutputSize);

/* ---- CompressedCertificate (RFC 8879). Compressing is the caller's job. ---- */

typedef enum ztlscertificatecompression {
  ZTLS_CERTIFICATE_COMPRESSION_ZLIB = 1,
  ZTLS_CERTIFICATE_COMPRESSION_BROTLI = 2,
  ZTLS_CERTIFICATE_COMPRESSION_ZSTD = 3
} ztlscertificatecompression;

typedef struct ztlscompressedcertificate {
  uint16 Algorithm;        /* known or not */
  size_t UncompressedSize; /* not 0 */
  zbytesview Data;         /* not empty; may overlap the output */
} ztlscompressedcertificate;

ZRT_API ZRT_NODISCARD bool zrtTlsCompressedCertificateParse(
    zbytesview Body, ztlscompressedcertificate* pCertificate);
ZRT_API size_t zrtTlsCompressedCertificateSize(const ztlscompressedcertificate* pCertificate);
ZRT_API bool zrtTlsCompressedCertificateEncode(const ztlscompressedcertificate* pCertificate,
                                               void* pOutput, size_t iOutputSize);

#endif
