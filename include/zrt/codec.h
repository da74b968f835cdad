/* Text codecs: hexadecimal, Base64, percent encoding and JSON strings.
 *
 * A function with an output and a capacity stores the result's length in `*pSize`, which is
 * required. An encoder needs room for a terminator too, a decoder doesn't; with too little it fails
 * with RANGE and writes only the length. A NULL output with capacity 0 just measures. The output
 * may start where the input starts, and must not overlap it otherwise. The results of the New forms
 * are followed by a zero byte and freed with zrtFree. */
#ifndef ZRT_CODEC_H
#define ZRT_CODEC_H

#include "zrt/memory.h"

/* Codes of the domain "zrt.codec". */
typedef enum zcodecerror {
  ZCODEC_ERROR_HEX_CONFIG = 901,
  ZCODEC_ERROR_HEX_FORMAT = 902,
  ZCODEC_ERROR_BASE64_CONFIG = 1001,
  ZCODEC_ERROR_BASE64_FORMAT = 1002,
  ZCODEC_ERROR_PERCENT_CONFIG = 1101,
  ZCODEC_ERROR_PERCENT_FORMAT = 1102
} zcodecerror;

/* ---- Hexadecimal ---- */

typedef enum zhexflag {
  ZHEX_UPPER = 0x1,       /* for encoding only */
  ZHEX_IGNORE_SPACE = 0x2 /* for decoding only */
} zhexflag;

ZRT_API bool zrtHexEncode(const void* pData, size_t iSize, char* sOutput, size_t iCapacity,
                          size_t* pSize, uint32 iFlags);
ZRT_API bool zrtHexDecode(zstrview tText, void* pOutput, size_t iCapacity, size_t* pSize,
                          uint32 iFlags);
ZRT_API str zrtHexEncodeNew(const void* pData, size_t iSize, uint32 iFlags);
ZRT_API bytes zrtHexDecodeNew(zstrview tText, size_t* pSize, uint32 iFlags);

/* ---- Base64 (RFC 4648). The decoder accepts only canonical text. ---- */

typedef enum zbase64flag {
  ZBASE64_URL = 0x1,
  ZBASE64_NO_PADDING = 0x2,      /* write no '=', and accept none */
  ZBASE64_IGNORE_SPACE = 0x4,    /* for decoding only */
  ZBASE64_OPTIONAL_PADDING = 0x8 /* write '=', but don't insist on it */
} zbase64flag;

/* A NULL configuration is the standard alphabet with padding. */
typedef struct zbase64config {
  cstr Alphabet; /* NULL, or 64 different visible ASCII characters without '=' */
  uint32 Flags;
} zbase64config;

ZRT_API bool zrtBase64Encode(const void* pData, size_t iSize, char* sOutput, size_t iCapacity,
                             size_t* pSize, const zbase64config* pConfig);
ZRT_API bool zrtBase64Decode(cstr sText, size_t iTextSize, void* pOutput, size_t iCapacity,
                             size_t* pSize, const zbase64config* pConfig);
ZRT_API str zrtBase64EncodeNew(const void* pData, size_t iSize, const zbase64config* pConfig);
ZRT_API bytes zrtBase64DecodeNew(cstr sText, size_t iTextSize, size_t* pSize,
                                 const zbase64config* pConfig);

/* ---- Percent encoding (RFC 3986) ----
 *
 * Decoding checks the escapes and nothing else: the result may hold any byte, zero, '/' and '\'
 * among them. */

/* Encode all but the unreserved characters and those of `tExtraSafe`, which must be reserved or
 * unreserved ones. zrtPercentWrite adds no terminator; the New form's `pSize` may be NULL. */
ZRT_API bool zrtPercentEncode(const void* pData, size_t iSize, zstrview tExtraSafe, char* sOutput,
                              size_t iCapacity, size_t* pSize);
ZRT_API bool zrtPercentWrite(const void* pData, size_t iSize, zstrview tExtraSafe, char* sOutput,
                             size_t iCapacity, size_t* pSize);
ZRT_API str zrtPercentEncodeNew(const void* pData, size_t iSize, zstrview tExtraSafe,
                                size_t* pSize);
/* A '+' stays what it is. */
ZRT_API bool zrtPercentDecode(zstrview tText, void* pOutput, size_t iCapacity, size_t* pSize);
ZRT_API bytes zrtPercentDecodeNew(zstrview tText, size_t* pSize);

/* The ASCII bytes that stay unescaped, prepared once for many texts. */
typedef struct zpercentmap {
  uint64 Bits[2];
} zpercentmap;

/* `tSafe` may hold any visible ASCII. */
ZRT_API bool zrtPercentMapInit(zpercentmap* pMap, zstrview tSafe, bool bIncludeUnreserved);
ZRT_API bool zrtPercentMeasure(const void* pData, size_t iSize, const zpercentmap* pMap,
                               bool bSpaceAsPlus, size_t* pSize);
ZRT_API bool zrtPercentDecodeMeasure(zstrview tText, bool bPlusAsSpace, size_t* pSize);

/* The Measured forms check nothing: the output must hold what measuring the same input reported.
 * Write needs an output apart from the input; Encode and Decode also work in place. */
ZRT_API size_t zrtPercentWriteMeasured(const void* pData, size_t iSize, const zpercentmap* pMap,
                                       bool bSpaceAsPlus, char* sOutput);
ZRT_API void zrtPercentEncodeMeasured(const void* pData, size_t iSize, const zpercentmap* pMap,
                                      bool bSpaceAsPlus, char* sOutput, size_t iMeasured,
                                      bool bTerminate);
ZRT_API size_t zrtPercentDecodeMeasured(zstrview tText, bool bPlusAsSpace, void* pOutput);

typedef enum zpercentnext {
  ZPERCENT_NEXT_ERROR = -1,
  ZPERCENT_NEXT_END = 0,
  ZPERCENT_NEXT_BYTE = 1
} zpercentnext;

/* Decodes the byte at `*pOffset`, which starts at 0, and steps over it. Never sets an error. */
ZRT_API zpercentnext zrtPercentNext(zstrview tText, bool bPlusAsSpace, size_t* pOffset,
                                    uint8* pByte);

/* ---- JSON strings ---- */

/* Consumes the bytes before it returns. False stops the writing. */
typedef bool (*zjsonquotesink)(const void* pData, size_t iSize, ptr pContext);

/* Passes the text as a quoted JSON string to the sink. `iOptions` are the ZJSON_WRITE_ESCAPE_ flags
 * of zrt/json.h. Returns 0 for success, 1 for a missing sink or a text that is not UTF-8 (nothing
 * was written, and `*pErrorOffset` says where), 2 when the sink failed and 3 when the count
 * overflowed. Sets no error. `pCount` receives the bytes written; both outputs may be NULL. */
ZRT_API int zrtJsonQuoteCore(zstrview tText, uint32 iOptions, zjsonquotesink procSink, ptr pContext,
                             size_t* pCount, size_t* pErrorOffset);

#endif
