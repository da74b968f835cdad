/* ZSON: JSON with additions that let every portable value travel as text.
 *
 *   set[1, "a"]   intmap{-2: true}   bytes("AAEC")   time("1970-01-01T00:00:00Z")
 *   float("nan"), float("inf"), float("-inf")        name("payload"), a tag of the caller's own
 *
 * No blank stands between a name and its bracket. A tag's name is a letter or '_' followed by
 * letters, digits, '_', '-' and '.'; null, true and false are no names.
 *
 * Errors belong to the domain "zrt.zson". All that is not said here is as in zrt/json.h. */
#ifndef ZRT_ZSON_H
#define ZRT_ZSON_H

#include "zrt/value.h"

typedef enum zzsonerror {
  ZZSON_ERROR_CONFIG = 1401,
  ZZSON_ERROR_SYNTAX = 1402,
  ZZSON_ERROR_LIMIT = 1403,
  ZZSON_ERROR_DUPLICATE = 1404,
  ZZSON_ERROR_NUMBER = 1405,
  ZZSON_ERROR_TAG = 1406,
  ZZSON_ERROR_STATE = 1407,
  ZZSON_ERROR_UNSUPPORTED = 1408,
  ZZSON_ERROR_OUTPUT = 1409,
  ZZSON_ERROR_IO = 1410
} zzsonerror;

typedef struct zzsonlocation {
  size_t Offset;
  size_t Line;
  size_t Column;
} zzsonlocation;

ZRT_API bool zrtZsonErrorLocation(const zerror* pError, zzsonlocation* pLocation);

/* ---- Reading ---- */

#define ZZSON_DEPTH_DEFAULT 256u
#define ZZSON_INPUT_DEFAULT (64u * 1024u * 1024u)
#define ZZSON_STRING_DEFAULT (16u * 1024u * 1024u)
#define ZZSON_VALUES_DEFAULT 1000000u
#define ZZSON_CONTAINER_DEFAULT 1000000u
#define ZZSON_DECODED_DEFAULT (64u * 1024u * 1024u)

typedef enum zzsonreadflag {
  ZZSON_READ_COMMENTS = 0x1,
  ZZSON_READ_TRAILING_COMMA = 0x2,
  ZZSON_READ_CUSTOM = 0x4 /* tags of the caller's own */
} zzsonreadflag;

/* For the names of objects and the keys of integer maps. Equal members of a set become one. */
typedef enum zzsonduplicate {
  ZZSON_DUPLICATE_REJECT = 0,
  ZZSON_DUPLICATE_KEEP = 1,
  ZZSON_DUPLICATE_REPLACE = 2
} zzsonduplicate;

typedef enum zzsonbigint { ZZSON_BIGINT_REJECT = 0, ZZSON_BIGINT_FLOAT = 1 } zzsonbigint;

/* Makes the new value that a tag of the caller's own stands for, or sets an error. */
typedef zvalue* (*zzsondecodeproc)(zstrview tTag, zstrview tPayload, ptr pUserData);

typedef struct zzsonreadconfig {
  uint32 Flags; /* zzsonreadflag */
  zzsonduplicate Duplicate;
  zzsonbigint BigInteger;
  uint32 MaxDepth;
  size_t MaxInputBytes;
  size_t MaxStringBytes; /* also of a tag's payload */
  size_t MaxValues;
  size_t MaxContainerItems;
  size_t MaxDecodedBytes; /* of one bytes tag */
  zzsondecodeproc Decode;
  ptr DecodeData;
  uint32 Reserved[4];
} zzsonreadconfig;

ZRT_API void zrtZsonReadConfigInit(zzsonreadconfig* pConfig);

/* A member that a set can't hold, such as an array, fails the read. */
ZRT_API zvalue* zrtZsonParse(zstrview tText);
ZRT_API zvalue* zrtZsonRead(zstrview tText, const zzsonreadconfig* pConfig);
ZRT_API zvalue* zrtZsonParseFile(cstr sPath);
ZRT_API zvalue* zrtZsonReadFile(cstr sPath, const zzsonreadconfig* pConfig);

/* Checks the payloads of the built-in tags too, and refuses all others. */
ZRT_API ZRT_NODISCARD bool zrtZsonValid(zstrview tText);

typedef enum zzsoneventtype {
  ZZSON_EVENT_NULL = 0,
  ZZSON_EVENT_BOOL = 1,
  ZZSON_EVENT_INT = 2,
  ZZSON_EVENT_FLOAT = 3,
  ZZSON_EVENT_STRING = 4,
  ZZSON_EVENT_BYTES = 5,
  ZZSON_EVENT_TIME = 6,
  ZZSON_EVENT_CUSTOM = 7,
  ZZSON_EVENT_ARRAY_BEGIN = 8,
  ZZSON_EVENT_ARRAY_END = 9,
  ZZSON_EVENT_INT_MAP_BEGIN = 10,
  ZZSON_EVENT_INT_MAP_END = 11,
  ZZSON_EVENT_SET_BEGIN = 12,
  ZZSON_EVENT_SET_END = 13,
  ZZSON_EVENT_OBJECT_BEGIN = 14,
  ZZSON_EVENT_OBJECT_END = 15,
  ZZSON_EVENT_UINT = 16
} zzsoneventtype;

typedef struct zzsontag {
  zstrview Name;
  zstrview Payload; /* without its escapes */
} zzsontag;

typedef struct zzsonevent {
  zzsoneventtype Type;
  zzsonlocation Location;
  size_t Depth;
  zvaluekey Key; /* NONE for the root, a set's member and an END event */
  zstrview Raw;
  union {
    bool Boolean;
    int64 Integer;
    uint64 Unsigned;
    double Float;
    zstrview String;
    zbytesview Bytes;
    ztime Time;
    zzsontag Tag;
  } Value;
} zzsonevent;

typedef enum zzsonvisitaction {
  ZZSON_VISIT_NEXT = 0,
  ZZSON_VISIT_STOP = 1,
  ZZSON_VISIT_FAIL = 2
} zzsonvisitaction;

typedef enum zzsonvisitresult {
  ZZSON_VISIT_ERROR = -1,
  ZZSON_VISIT_DONE = 0,
  ZZSON_VISIT_STOPPED = 1
} zzsonvisitresult;

typedef zzsonvisitaction (*zzsonvisitproc)(const zzsonevent* pEvent, ptr pUserData);

/* Decode is not called: the caller's own tags arrive as CUSTOM events. */
ZRT_API zzsonvisitresult zrtZsonVisit(zstrview tText, const zzsonreadconfig* pConfig,
                                      zzsonvisitproc procVisit, ptr pUserData);

/* ---- Writing ---- */

typedef enum zzsonwriteflag {
  ZZSON_WRITE_PRETTY = 0x1,
  ZZSON_WRITE_ESCAPE_SLASH = 0x2,
  ZZSON_WRITE_ESCAPE_HTML = 0x4,
  ZZSON_WRITE_ESCAPE_NON_ASCII = 0x8
} zzsonwriteflag;

/* What becomes of pointers and handles. */
typedef enum zzsonunsupported {
  ZZSON_UNSUPPORTED_REJECT = 0, /* unless Encode takes them */
  ZZSON_UNSUPPORTED_SKIP = 1    /* left out of their container, Encode or not; alone they fail */
} zzsonunsupported;

typedef enum zzsoncoderesult {
  ZZSON_CODE_ERROR = -1,
  ZZSON_CODE_UNSUPPORTED = 0,
  ZZSON_CODE_OK = 1
} zzsoncoderesult;

/* Gives the tag for a pointer or handle. `pValue` is a copy that lasts for the call only; the two
 * texts must last until the next call or the end of the writing. */
typedef zzsoncoderesult (*zzsonencodeproc)(const zvalue* pValue, zstrview* pTag, zstrview* pPayload,
                                           ptr pUserData);

typedef struct zzsonwriteconfig {
  uint32 Flags; /* zzsonwriteflag */
  zzsonunsupported Unsupported;
  uint32 MaxDepth;
  uint32 Indent;
  size_t MaxOutputBytes;
  zzsonencodeproc Encode;
  ptr EncodeData;
  uint32 Reserved[4];
} zzsonwriteconfig;

typedef bool (*zzsonwriteproc)(zbytesview tData, ptr pUserData);

ZRT_API void zrtZsonWriteConfigInit(zzsonwriteconfig* pConfig);

/* The text reads back as an equal value, but a UINT that fits an INT as that. */
ZRT_API str zrtZsonStringify(const zvalue* pValue, bool bPretty, size_t* pSize);
ZRT_API bool zrtZsonWrite(const zvalue* pValue, const zzsonwriteconfig* pConfig,
                          zzsonwriteproc procWrite, ptr pUserData);
ZRT_API bool zrtZsonStringifyFile(cstr sPath, const zvalue* pValue, bool bPretty);
ZRT_API bool zrtZsonWriteFile(cstr sPath, const zvalue* pValue, const zzsonwriteconfig* pConfig);

typedef struct zzsonwriter zzsonwriter;

ZRT_API zzsonwriter* zrtZsonWriterCreate(const zzsonwriteconfig* pConfig);
ZRT_API zzsonwriter* zrtZsonWriterCreateSink(const zzsonwriteconfig* pConfig,
                                             zzsonwriteproc procWrite, ptr pUserData);
ZRT_API bool zrtZsonWriterFree(zzsonwriter* pWriter);

ZRT_API bool zrtZsonWriterObject(zzsonwriter* pWriter);
ZRT_API bool zrtZsonWriterArray(zzsonwriter* pWriter);
ZRT_API bool zrtZsonWriterIntMap(zzsonwriter* pWriter);
ZRT_API bool zrtZsonWriterSet(zzsonwriter* pWriter);
ZRT_API bool zrtZsonWriterEnd(zzsonwriter* pWriter);
/* Name comes before each value in an object, and Key in an integer map. */
ZRT_API bool zrtZsonWriterName(zzsonwriter* pWriter, zstrview tName);
ZRT_API bool zrtZsonWriterKey(zzsonwriter* pWriter, int64 iKey);

ZRT_API bool zrtZsonWriterNull(zzsonwriter* pWriter);
ZRT_API bool zrtZsonWriterBool(zzsonwriter* pWriter, bool bValue);
ZRT_API bool zrtZsonWriterInt(zzsonwriter* pWriter, int64 iValue);
ZRT_API bool zrtZsonWriterUInt(zzsonwriter* pWriter, uint64 iValue);
ZRT_API bool zrtZsonWriterFloat(zzsonwriter* pWriter, double fValue);
ZRT_API bool zrtZsonWriterString(zzsonwriter* pWriter, zstrview tText);
ZRT_API bool zrtZsonWriterBytes(zzsonwriter* pWriter, zbytesview tData);
/* For the years that RFC 3339 has, 0 to 9999. */
ZRT_API bool zrtZsonWriterTime(zzsonwriter* pWriter, ztime iTime);
/* Not under the names bytes, time, float, set, intmap, null, true and false. */
ZRT_API bool zrtZsonWriterTag(zzsonwriter* pWriter, zstrview tTag, zstrview tPayload);
ZRT_API bool zrtZsonWriterValue(zzsonwriter* pWriter, const zvalue* pValue);

ZRT_API bool zrtZsonWriterFinish(zzsonwriter* pWriter);
ZRT_API str zrtZsonWriterTake(zzsonwriter* pWriter, size_t* pSize);

#endif
