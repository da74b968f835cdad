/* ASN.1 in the Distinguished Encoding Rules (X.690).
 *
 * Reading allocates nothing: cursors and values are views of the caller's bytes, and a call that
 * fails changes neither. Whatever BER allows and DER doesn't is refused, so that a value has one
 * encoding only. Errors have the domain "zrt.asn1" and, where it is known, "offset=…" as data. */
#ifndef ZRT_ASN1_H
#define ZRT_ASN1_H

#include "zrt/buffer.h"
#include "zrt/error.h"

typedef enum zasn1error {
  ZASN1_ERROR_TAG = 1,
  ZASN1_ERROR_LENGTH = 2,
  ZASN1_ERROR_VALUE = 3,
  ZASN1_ERROR_TYPE = 4,
  ZASN1_ERROR_END = 5,
  ZASN1_ERROR_TRAILING = 6,
  ZASN1_ERROR_ORDER = 7,
  ZASN1_ERROR_DEPTH = 8,
  ZASN1_ERROR_RANGE = 9
} zasn1error;

typedef enum zasn1class {
  ZASN1_UNIVERSAL = 0,
  ZASN1_APPLICATION = 1,
  ZASN1_CONTEXT = 2,
  ZASN1_PRIVATE = 3
} zasn1class;

typedef enum zasn1universal {
  ZASN1_BOOLEAN = 1,
  ZASN1_INTEGER = 2,
  ZASN1_BIT_STRING = 3,
  ZASN1_OCTET_STRING = 4,
  ZASN1_NULL = 5,
  ZASN1_OBJECT_IDENTIFIER = 6,
  ZASN1_ENUMERATED = 10,
  ZASN1_UTF8_STRING = 12,
  ZASN1_RELATIVE_OID = 13,
  ZASN1_SEQUENCE = 16,
  ZASN1_SET = 17,
  ZASN1_NUMERIC_STRING = 18,
  ZASN1_PRINTABLE_STRING = 19,
  ZASN1_TELETEX_STRING = 20,
  ZASN1_IA5_STRING = 22,
  ZASN1_UTC_TIME = 23,
  ZASN1_GENERALIZED_TIME = 24,
  ZASN1_VISIBLE_STRING = 26,
  ZASN1_GENERAL_STRING = 27,
  ZASN1_UNIVERSAL_STRING = 28,
  ZASN1_BMP_STRING = 30
} zasn1universal;

typedef struct zasn1tag {
  zasn1class Class;
  uint32 Number;
  bool Constructed;
} zasn1tag;

typedef struct zdervalue {
  zasn1tag Tag;
  zbytesview Raw;    /* identifier, length and content */
  zbytesview Value;  /* the content alone */
  size_t HeaderSize; /* of identifier and length */
} zdervalue;

/* A copy walks the same input independently. A zeroed cursor is at its end. */
typedef struct zdercursor {
  cbytes Data;
  size_t Size;
  size_t Offset; /* of the next value */
} zdercursor;

typedef enum zderresult { ZDER_ERROR = -1, ZDER_DONE = 0, ZDER_VALUE = 1 } zderresult;

/* ---- Reading ---- */

ZRT_API bool zrtDerInit(zdercursor* pCursor, const void* pData, size_t iSize);
/* These check one value's tag, length and primitive content, but nothing nested in it. */
ZRT_API zderresult zrtDerRead(zdercursor* pCursor, zdervalue* pValue);
ZRT_API zderresult zrtDerPeek(const zdercursor* pCursor, zdervalue* pValue);
/* Reads a value that must be there and have this tag. */
ZRT_API ZRT_NODISCARD bool zrtDerExpect(zdercursor* pCursor, zasn1class eClass, uint32 iNumber,
                                        bool bConstructed, zdervalue* pValue);
/* A cursor over the content of a constructed value. */
ZRT_API bool zrtDerEnter(const zdervalue* pValue, zdercursor* pChild);
ZRT_API size_t zrtDerRemaining(const zdercursor* pCursor);

/* These three set no error. `pOid` is the content of an OBJECT IDENTIFIER. */
ZRT_API bool zrtDerDone(const zdercursor* pCursor);
ZRT_API bool zrtDerIs(const zdervalue* pValue, zasn1class eClass, uint32 iNumber,
                      bool bConstructed);
ZRT_API bool zrtDerOidEqual(const zdervalue* pValue, const void* pOid, size_t iSize);

/* Whether the input is exactly one value, canonical throughout, with every SET in order and at most
 * 64 levels of constructed values. */
ZRT_API ZRT_NODISCARD bool zrtDerValidate(const void* pData, size_t iSize);

/* The content of a value of one universal type. Any other type is a TYPE error. */
ZRT_API bool zrtDerBoolean(const zdervalue* pValue, bool* pResult);
/* An INTEGER that isn't negative, big-endian and without its sign byte. Zero is one zero byte. */
ZRT_API bool zrtDerUnsigned(const zdervalue* pValue, zbytesview* pMagnitude);
ZRT_API bool zrtDerUInt64(const zdervalue* pValue, uint64* pResult);
ZRT_API bool zrtDerInt64(const zdervalue* pValue, int64* pResult);
/* `*pUnused` counts the low bits of the last byte that don't belong to the string. */
ZRT_API bool zrtDerBitString(const zdervalue* pValue, zbytesview* pBits, uint8* pUnused);
ZRT_API bool zrtDerOctets(const zdervalue* pValue, zbytesview* pOctets);
ZRT_API bool zrtDerOid(const zdervalue* pValue, zbytesview* pOid);

/* ---- Writing ----
 *
 * Each appends one whole value, which must pass zrtDerValidate, or else nothing. */

/* The content of a constructed value is the encodings of its elements. */
ZRT_API bool zrtDerAppend(zbuffer* pBuffer, zasn1class eClass, uint32 iNumber, bool bConstructed,
                          zbytesview tContent);
ZRT_API bool zrtDerAppendBoolean(zbuffer* pBuffer, bool bValue);
ZRT_API bool zrtDerAppendUInt64(zbuffer* pBuffer, uint64 iValue);
ZRT_API bool zrtDerAppendInt64(zbuffer* pBuffer, int64 iValue);
ZRT_API bool zrtDerAppendOctets(zbuffer* pBuffer, zbytesview tOctets);
ZRT_API bool zrtDerAppendNull(zbuffer* pBuffer);
/* The unused bits, at most 7, must be zero. */
ZRT_API bool zrtDerAppendBitString(zbuffer* pBuffer, zbytesview tBits, uint8 iUnused);
ZRT_API bool zrtDerAppendOid(zbuffer* pBuffer, zstrview tText);

/* Between text such as "1.2.840.113549" and the content of an OBJECT IDENTIFIER. Both append their
 * result, without a terminator. Malformed input is an ARGUMENT error, an arc beyond 64 bits RANGE.
 */
ZRT_API bool zrtDerOidEncode(zstrview tText, zbuffer* pBuffer);
ZRT_API bool zrtDerOidDecode(zbytesview tOid, zbuffer* pBuffer);

#endif
