/* The names in certificates: reading them, comparing them, and the constraints on them.
 *
 * A comparison answers X509_VALUE for yes and X509_DONE for no. One that would take more than a
 * fraction of a second, as no real name does, fails with RANGE. */
#ifndef ZRT_X509_NAME_H
#define ZRT_X509_NAME_H

#include "zrt/x509_cert.h"

/* ---- Distinguished names: a list of RDNs, each a set of attributes ---- */

typedef struct zx509namecursor {
  zdercursor Rdns;
  zdercursor Attributes; /* of the current RDN */
  size_t Rdn;            /* how many were entered */
  bool Active;           /* inside one */
} zx509namecursor;

typedef struct zx509nameattr {
  zbytesview Raw;
  zbytesview Oid;
  zasn1tag ValueTag;
  zbytesview Value; /* the content, in the encoding that the tag names */
  size_t Rdn;       /* the index of the RDN that holds it */
} zx509nameattr;

ZRT_API bool zrtX509NameInit(zbytesview tName, zx509namecursor* pCursor);
ZRT_API zx509result zrtX509NameRead(zx509namecursor* pCursor, zx509nameattr* pAttribute);
/* The first attribute of a type, else NOT_FOUND. */
ZRT_API bool zrtX509NameFind(zbytesview tName, const void* pOid, size_t iOidSize,
                             zx509nameattr* pAttribute);

/* Strings are compared after RFC 4518: whatever their type, case, Unicode form and spacing. A name
 * with a string that breaks the rules of its type is an error, even beside itself. */
ZRT_API ZRT_NODISCARD zx509result zrtX509NameEqual(zbytesview tLeft, zbytesview tRight);
/* Whether the name begins with the RDNs of the base. */
ZRT_API ZRT_NODISCARD zx509result zrtX509NameWithin(zbytesview tName, zbytesview tBase);

/* ---- General names ---- */

typedef enum zx509gennametype {
  X509_NAME_OTHER = 0,
  X509_NAME_EMAIL = 1,
  X509_NAME_DNS = 2,
  X509_NAME_X400 = 3,
  X509_NAME_DIRECTORY = 4,
  X509_NAME_EDI = 5,
  X509_NAME_URI = 6,
  X509_NAME_IP = 7,
  X509_NAME_REGISTERED_ID = 8
} zx509gennametype;

typedef struct zx509genname {
  zx509gennametype Type;
  zbytesview Raw;
  zbytesview Value; /* the content: a text, an address, an OID, or a whole distinguished name */
} zx509genname;

typedef struct zx509gencursor {
  zdercursor Items;
} zx509gencursor;

/* Checks the whole list, which must not be empty. */
ZRT_API bool zrtX509GeneralNameInit(zbytesview tNames, zx509gencursor* pCursor);
ZRT_API zx509result zrtX509GeneralNameRead(zx509gencursor* pCursor, zx509genname* pName);

/* ---- Hosts ----
 *
 * DNS names are letters, digits, hyphens and underscores; case and a final dot don't matter. A
 * pattern's first label may be a lone asterisk, which stands for exactly one label. A malformed
 * pattern or host is a VALUE error. */

ZRT_API ZRT_NODISCARD zx509result zrtX509MatchDns(zstrview tPattern, zstrview tHost);
/* Looks for a DNS name, or an IP address (IPv6 with or without brackets), in the subjectAltName.
 * The common name never counts. `pName`, which may be NULL, gets the entry that matched. */
ZRT_API ZRT_NODISCARD zx509result zrtX509MatchHost(const zx509cert* pCert, zstrview tHost,
                                                   zx509genname* pName);

/* ---- Name constraints ---- */

typedef struct zx509subtreecursor {
  zdercursor Items;
} zx509subtreecursor;

/* The distances are big-endian without a sign byte; zero is empty. */
typedef struct zx509subtree {
  zbytesview Raw;
  zx509genname Base; /* an address is followed by its mask */
  bool HasMinimum;
  zbytesview Minimum;
  bool HasMaximum;
  zbytesview Maximum;
} zx509subtree;

typedef struct zx509nameconstraints {
  bool HasPermitted;
  zx509subtreecursor Permitted;
  bool HasExcluded;
  zx509subtreecursor Excluded;
} zx509nameconstraints;

ZRT_API bool zrtX509NameConstraintsParse(zbytesview tDer, zx509nameconstraints* pConstraints);
ZRT_API zx509result zrtX509SubtreeRead(zx509subtreecursor* pCursor, zx509subtree* pSubtree);

/* A name is never within a base of another type. Only mail addresses, DNS names, distinguished
 * names, URIs and IP addresses have rules; the others are UNSUPPORTED. A host with a
 * leading dot, as a base, stands only for those below it. A wildcard is within a base if all names
 * that it stands for are. */
ZRT_API ZRT_NODISCARD zx509result zrtX509GeneralNameWithin(const zx509genname* pName,
                                                           const zx509genname* pBase);
/* Tests the subject and each alternative name or, if there is none, the subject's mail addresses.
 * A wildcard is excluded with any name that it stands for. */
ZRT_API ZRT_NODISCARD bool zrtX509NameConstraintsCheck(const zx509nameconstraints* pConstraints,
                                                       const zx509cert* pCert);

#endif
