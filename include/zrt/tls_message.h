/* TLS handshake messages: their frame, and the bodies that aren't about certificates.
 *
 * Parse accepts exactly one whole body and gives views into it. Size checks what Encode checks and
 * returns the body's length, or 0. Encode writes that many bytes, or nothing; its inputs may not
 * overlap the output unless a comment says so. Only the reader allocates. */
#ifndef ZRT_TLS_MESSAGE_H
#define ZRT_TLS_MESSAGE_H

#include "zrt/tls_context.h"
#include "zrt/tls_extension.h"

/* ---- The frame: a type, a 24-bit length and the body ---- */

#define ZTLS_HANDSHAKE_HEADER_SIZE 4u
#define ZTLS_HANDSHAKE_BODY_MAX 16777215u
#define ZTLS_HANDSHAKE_RETAIN_DEFAULT 16384u

typedef struct ztlshandshake {
  ztlshandshaketype Type; /* as received, known or not */
  zbytesview Body;
  size_t EncodedSize;
} ztlshandshake;

ZRT_API size_t zrtTlsHandshakeSize(size_t iBodySize);
/* The message at the start of the input, or ZTLS_AGAIN. `pRequired` may be NULL; it gets the number
 * of bytes that the message is known to take. */
ZRT_API ZRT_NODISCARD ztlsresult zrtTlsHandshakeParse(zbytesview Input, ztlshandshake* pHandshake,
                                                      size_t* pRequired);
/* The body may overlap the output. */
ZRT_API bool zrtTlsHandshakeEncode(ztlshandshaketype eType, zbytesview Body, void* pOutput,
                                   size_t iOutputSize);

/* ---- Messages out of input that is cut anywhere ---- */

typedef struct ztlshandshakereaderconfig {
  size_t Limit;  /* the largest message with its header (default ZTLS_HANDSHAKE_LIMIT_DEFAULT) */
  size_t Retain; /* the largest buffer kept between messages; at most Limit */
} ztlshandshakereaderconfig;

typedef struct ztlshandshakereader {
  bytes Data; /* what has come of a message that spans inputs */
  size_t Size;
  size_t Capacity;
  size_t Required; /* the size of that message; 0 while its header is incomplete */
  size_t Limit;
  size_t Retain;
  uint8 Header[ZTLS_HANDSHAKE_HEADER_SIZE]; /* an incomplete header, or a message without a body */
  uint8 HeaderSize;
  bool Ready; /* the message that was handed out last lies in the reader */
} ztlshandshakereader;

ZRT_API void zrtTlsHandshakeReaderConfigInit(ztlshandshakereaderconfig* pConfig);
/* `pConfig` may be NULL. */
ZRT_API bool zrtTlsHandshakeReaderInit(ztlshandshakereader* pReader,
                                       const ztlshandshakereaderconfig* pConfig);
ZRT_API void zrtTlsHandshakeReaderUnit(ztlshandshakereader* pReader);
/* Drops the current message, whole or not. */
ZRT_API bool zrtTlsHandshakeReaderReset(ztlshandshakereader* pReader);
/* The size of the current message, or of a header while that is all that is known. */
ZRT_API size_t zrtTlsHandshakeReaderRequired(const ztlshandshakereader* pReader);
/* Takes input up to the end of one message; ZTLS_AGAIN means that it took all and needs more. The
 * message borrows the input, or the reader until its next Read, Reset or Unit. */
ZRT_API ZRT_NODISCARD ztlsresult zrtTlsHandshakeReaderRead(ztlshandshakereader* pReader,
                                                           zbytesview Input, size_t* pConsumed,
                                                           ztlshandshake* pMessage);

/* ---- Hellos ----
 *
 * The extensions that zrt/tls_extension.h knows must be well formed. An empty vector is encoded by
 * leaving the field out. */

#define ZTLS_RANDOM_SIZE 32u
#define ZTLS_SESSION_ID_MAX 32u

typedef struct ztlsclienthello {
  uint16 LegacyVersion; /* always ZTLS_VERSION_12 */
  zbytesview Random;
  zbytesview SessionId;
  ztlsids CipherSuites;
  zbytesview CompressionMethods; /* include 0, and nothing else if TLS 1.3 is offered */
  zbytesview Extensions;
} ztlsclienthello;

typedef struct ztlsserverhello {
  uint16 LegacyVersion; /* always ZTLS_VERSION_12 */
  zbytesview Random;
  zbytesview SessionId;
  uint16 CipherSuite;
  uint8 CompressionMethod; /* always 0 */
  zbytesview Extensions;
  bool Retry; /* Random is the one that marks a HelloRetryRequest */
} ztlsserverhello;

ZRT_API ZRT_NODISCARD bool zrtTlsClientHelloParse(zbytesview Body, ztlsclienthello* pHello);
ZRT_API size_t zrtTlsClientHelloSize(const ztlsclienthello* pHello);
ZRT_API bool zrtTlsClientHelloEncode(const ztlsclienthello* pHello, void* pOutput,
                                     size_t iOutputSize);

ZRT_API ZRT_NODISCARD bool zrtTlsServerHelloParse(zbytesview Body, ztlsserverhello* pHello);
ZRT_API size_t zrtTlsServerHelloSize(const ztlsserverhello* pHello);
ZRT_API bool zrtTlsServerHelloEncode(const ztlsserverhello* pHello, void* pOutput,
                                     size_t iOutputSize);

/* ---- EncryptedExtensions and Finished. Both may overlap the output. ---- */

ZRT_API ZRT_NODISCARD bool zrtTlsEncryptedExtensionsParse(zbytesview Body, zbytesview* pExtensions);
ZRT_API size_t zrtTlsEncryptedExtensionsSize(zbytesview Extensions);
ZRT_API bool zrtTlsEncryptedExtensionsEncode(zbytesview Extensions, void* pOutput,
                                             size_t iOutputSize);

/* Checks the length only. */
ZRT_API ZRT_NODISCARD bool zrtTlsFinishedParse(zbytesview Body, size_t iExpectedSize,
                                               zbytesview* pVerifyData);
ZRT_API bool zrtTlsFinishedEncode(zbytesview VerifyData, void* pOutput, size_t iOutputSize);

/* ---- NewSessionTicket ---- */

#define ZTLS13_TICKET_LIFETIME_MAX 604800u

/* TLS 1.2 has only Lifetime and Ticket, and there the ticket may be empty. */
typedef struct ztlssessionticket {
  ztlsversion Version;
  uint32 Lifetime; /* seconds */
  uint32 AgeAdd;
  zbytesview Nonce;
  zbytesview Ticket;
  zbytesview Extensions;
} ztlssessionticket;

ZRT_API ZRT_NODISCARD bool zrtTlsSessionTicketParse(ztlsversion eVersion, zbytesview Body,
                                                    ztlssessionticket* pTicket);
ZRT_API size_t zrtTlsSessionTicketSize(const ztlssessionticket* pTicket);
ZRT_API bool zrtTlsSessionTicketEncode(const ztlssessionticket* pTicket, void* pOutput,
                                       size_t iOutputSize);

/* ---- KeyUpdate, of one byte, and the payload of an alert record, of two ---- */

typedef enum ztlskeyupdate {
  ZTLS_KEY_UPDATE_NOT_REQUESTED = 0,
  ZTLS_KEY_UPDATE_REQUESTED = 1 /* the peer is to update its key too */
} ztlskeyupdate;

ZRT_API ZRT_NODISCARD bool zrtTlsKeyUpdateParse(zbytesview Body, ztlskeyupdate* pRequest);
ZRT_API bool zrtTlsKeyUpdateEncode(ztlskeyupdate eRequest, void* pOutput, size_t iOutputSize);

/* The description may be any byte. */
ZRT_API ZRT_NODISCARD bool zrtTlsAlertParse(zbytesview Payload, ztlsalertlevel* pLevel,
                                            ztlsalert* pAlert);
ZRT_API bool zrtTlsAlertEncode(ztlsalertlevel eLevel, ztlsalert eAlert, void* pOutput,
                               size_t iOutputSize);

/* ---- Signatures ---- */

/* The body of CertificateVerify, and the end of a ServerKeyExchange. */
typedef struct ztlscertificateverify {
  uint16 Scheme;
  zbytesview Signature; /* not empty */
} ztlscertificateverify;

ZRT_API ZRT_NODISCARD bool zrtTlsCertificateVerifyParse(zbytesview Body,
                                                        ztlscertificateverify* pVerify);
ZRT_API size_t zrtTlsCertificateVerifySize(const ztlscertificateverify* pVerify);
/* The signature may overlap the output. */
ZRT_API bool zrtTlsCertificateVerifyEncode(const ztlscertificateverify* pVerify, void* pOutput,
                                           size_t iOutputSize);

/* What a TLS 1.3 CertificateVerify signs. The hash has 32 or 48 bytes and may overlap the output.
 */
ZRT_API size_t zrtTls13CertificateVerifyContentSize(ztlsrole eSigner, size_t iTranscriptHashSize);
ZRT_API bool zrtTls13CertificateVerifyContentEncode(ztlsrole eSigner, zbytesview TranscriptHash,
                                                    void* pOutput, size_t iOutputSize);

/* ---- The ECDHE key exchange of TLS 1.2. A public key has 1 to 255 bytes. ---- */

typedef struct ztls12serverkeyexchange {
  uint16 Group;
  zbytesview PublicKey;
  zbytesview Parameters; /* both as encoded: what is signed, behind the two randoms */
  ztlscertificateverify Verify;
} ztls12serverkeyexchange;

ZRT_API ZRT_NODISCARD bool zrtTls12ServerKeyExchangeParse(zbytesview Body,
                                                          ztls12serverkeyexchange* pExchange);
ZRT_API size_t zrtTls12ServerKeyExchangeSize(uint16 iGroup, zbytesview PublicKey,
                                             const ztlscertificateverify* pVerify);
ZRT_API bool zrtTls12ServerKeyExchangeEncode(uint16 iGroup, zbytesview PublicKey,
                                             const ztlscertificateverify* pVerify, void* pOutput,
                                             size_t iOutputSize);

ZRT_API ZRT_NODISCARD bool zrtTls12ClientKeyExchangeParse(zbytesview Body, zbytesview* pPublicKey);
ZRT_API size_t zrtTls12ClientKeyExchangeSize(zbytesview PublicKey);
/* The key may overlap the output. */
ZRT_API bool zrtTls12ClientKeyExchangeEncode(zbytesview PublicKey, void* pOutput,
                                             size_t iOutputSize);

#endif
