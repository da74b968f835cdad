/* JSON (RFC 8259): reading into values or events, and writing from values or step by step.
 *
 * Errors belong to the domain "zrt.json". Those about a place in the input carry its location. A
 * configuration is required where it is a parameter, and starts from its Init function: an all-zero
 * one is not valid. */
#ifndef ZRT_JSON_H
#define ZRT_JSON_H

#include "zrt/value.h"

typedef enum zjsonerror {
  ZJSON_ERROR_CONFIG = 1301,
  ZJSON_ERROR_SYNTAX = 1302,
  ZJSON_ERROR_LIMIT = 1303,
  ZJSON_ERROR_DUPLICATE = 1304,
  ZJSON_ERROR_NUMBER = 1305,
  ZJSON_ERROR_STATE = 1306,
  ZJSON_ERROR_UNSUPPORTED = 1307,
  ZJSON_ERROR_OUTPUT = 1308,
  ZJSON_ERROR_IO = 1309
} zjsonerror;

/* The offset counts from 0, line and column from 1. Columns count bytes. */
typedef struct zjsonlocation {
  size_t Offset;
  size_t Line;
  size_t Column;
} zjsonlocation;

/* False, and nothing written, for an error of another domain or one without a location. */
ZRT_API bool zrtJsonErrorLocation(const zerror* pError, zjsonlocation* pLocation);

/* ---- Reading ---- */

#define ZJSON_DEPTH_DEFAULT 256u
#define ZJSON_INPUT_DEFAULT (64u * 1024u * 1024u)
#define ZJSON_STRING_DEFAULT (16u * 1024u * 1024u)
#define ZJSON_VALUES_DEFAULT 1000000u
#define ZJSON_CONTAINER_DEFAULT 1000000u

typedef enum zjsonreadflag {
  ZJSON_READ_COMMENTS = 0x1, /* both kinds of C */
  ZJSON_READ_TRAILING_COMMA = 0x2
} zjsonreadflag;

/* What becomes of a name that an object has already. */
typedef enum zjsonduplicate {
  ZJSON_DUPLICATE_REJECT = 0,
  ZJSON_DUPLICATE_KEEP = 1,   /* the first value */
  ZJSON_DUPLICATE_REPLACE = 2 /* the last value, in the place of the first */
} zjsonduplicate;

/* What becomes of an integer that fits neither int64 nor uint64. */
typedef enum zjsonbigint { ZJSON_BIGINT_REJECT = 0, ZJSON_BIGINT_FLOAT = 1 } zjsonbigint;

/* No limit may be 0. */
typedef struct zjsonreadconfig {
  uint32 Flags; /* zjsonreadflag */
  zjsonduplicate Duplicate;
  zjsonbigint BigInteger;
  uint32 MaxDepth; /* at most 256 */
  size_t MaxInputBytes;
  size_t MaxStringBytes;    /* of a string or a name, without its escapes */
  size_t MaxValues;         /* scalars and containers together */
  size_t MaxContainerItems; /* of one array or object */
  uint32 Reserved[4];       /* must be 0 */
} zjsonreadconfig;

ZRT_API void zrtJsonReadConfigInit(zjsonreadconfig* pConfig);

/* Each reads one complete text into a new value. An integer becomes an INT, or a UINT when only
 * that can hold it. The Parse forms use the default configuration. */
ZRT_API zvalue* zrtJsonParse(zstrview tText);
ZRT_API zvalue* zrtJsonRead(zstrview tText, const zjsonreadconfig* pConfig);
ZRT_API zvalue* zrtJsonParseFile(cstr sPath);
ZRT_API zvalue* zrtJsonReadFile(cstr sPath, const zjsonreadconfig* pConfig);

/* Checks syntax and default limits without building anything. Doesn't look for repeated names. */
ZRT_API ZRT_NODISCARD bool zrtJsonValid(zstrview tText);

typedef enum zjsoneventtype {
  ZJSON_EVENT_NULL = 0,
  ZJSON_EVENT_BOOL = 1,
  ZJSON_EVENT_INT = 2,
  ZJSON_EVENT_FLOAT = 3,
  ZJSON_EVENT_STRING = 4,
  ZJSON_EVENT_ARRAY_BEGIN = 5,
  ZJSON_EVENT_ARRAY_END = 6,
  ZJSON_EVENT_OBJECT_BEGIN = 7,
  ZJSON_EVENT_OBJECT_END = 8,
  ZJSON_EVENT_UINT = 9
} zjsoneventtype;

/* The event and its views are valid only while the visitor runs. */
typedef struct zjsonevent {
  zjsoneventtype Type;
  zjsonlocation Location; /* of the value's first byte, or of the closing bracket */
  size_t Depth;           /* 0 for the root */
  bool HasName;           /* for an object's member, but not for its END event */
  zstrview Name;
  size_t Index; /* of an array's item */
  zstrview Raw; /* a number as it was written */
  union {
    bool Boolean;
    int64 Integer;
    uint64 Unsigned;
    double Float;
    zstrview String;
  } Value;
} zjsonevent;

typedef enum zjsonvisitaction {
  ZJSON_VISIT_NEXT = 0,
  ZJSON_VISIT_STOP = 1,
  ZJSON_VISIT_FAIL = 2 /* an error that the visitor set stays current */
} zjsonvisitaction;

typedef enum zjsonvisitresult {
  ZJSON_VISIT_ERROR = -1,
  ZJSON_VISIT_DONE = 0,
  ZJSON_VISIT_STOPPED = 1
} zjsonvisitresult;

typedef zjsonvisitaction (*zjsonvisitproc)(const zjsonevent* pEvent, ptr pUserData);

/* Reports the text's values in their order, as far as the text is sound. Repeated names pass. */
ZRT_API zjsonvisitresult zrtJsonVisit(zstrview tText, const zjsonreadconfig* pConfig,
                                      zjsonvisitproc procVisit, ptr pUserData);

/* ---- Writing ---- */

typedef enum zjsonwriteflag {
  ZJSON_WRITE_PRETTY = 0x1,
  ZJSON_WRITE_ESCAPE_SLASH = 0x2,
  ZJSON_WRITE_ESCAPE_HTML = 0x4, /* <, > and & */
  ZJSON_WRITE_ESCAPE_NON_ASCII = 0x8,
  ZJSON_WRITE_CONTAINER_COMPAT = 0x10 /* integer maps as objects, sets as arrays */
} zjsonwriteflag;

typedef enum zjsonnonfinite {
  ZJSON_NONFINITE_REJECT = 0,
  ZJSON_NONFINITE_NULL = 1,
  ZJSON_NONFINITE_STRING = 2 /* "NaN", "Infinity", "-Infinity" */
} zjsonnonfinite;

/* What becomes of bytes, times, pointers and handles, and of containers that JSON lacks. */
typedef enum zjsonunsupported {
  ZJSON_UNSUPPORTED_REJECT = 0,
  ZJSON_UNSUPPORTED_NULL = 1,
  ZJSON_UNSUPPORTED_SKIP = 2 /* left out of their container; alone they fail */
} zjsonunsupported;

typedef struct zjsonwriteconfig {
  uint32 Flags; /* zjsonwriteflag */
  zjsonnonfinite NonFinite;
  zjsonunsupported Unsupported;
  uint32 MaxDepth;       /* 1 to 256 (default 256) */
  uint32 Indent;         /* spaces a level in pretty text, 0 to 16 (default 2) */
  size_t MaxOutputBytes; /* not 0 (default 64 MiB) */
  uint32 Reserved[4];    /* must be 0 */
} zjsonwriteconfig;

/* Consumes the bytes before it returns. When it fails, an error that it set stays current. */
typedef bool (*zjsonwriteproc)(zbytesview tData, ptr pUserData);

ZRT_API void zrtJsonWriteConfigInit(zjsonwriteconfig* pConfig);

/* A zero-terminated text for zrtFree. `pSize` may be NULL. Strings must be valid UTF-8. */
ZRT_API str zrtJsonStringify(const zvalue* pValue, bool bPretty, size_t* pSize);
/* What reached the sink before a failure stays there. */
ZRT_API bool zrtJsonWrite(const zvalue* pValue, const zjsonwriteconfig* pConfig,
                          zjsonwriteproc procWrite, ptr pUserData);
/* Replace the file as a whole or not at all. */
ZRT_API bool zrtJsonStringifyFile(cstr sPath, const zvalue* pValue, bool bPretty);
ZRT_API bool zrtJsonWriteFile(cstr sPath, const zvalue* pValue, const zjsonwriteconfig* pConfig);

/* Writes a text as one quoted string. Takes only the ESCAPE flags. `pWritten` may be NULL. */
ZRT_API bool zrtJsonQuoteWrite(zstrview tText, uint32 iFlags, zjsonwriteproc procWrite,
                               ptr pUserData, size_t* pWritten);

/* Writes exactly one value, step by step. After a failed step all others fail too. It belongs to
 * one thread at a time, and its sink must not call it. */
typedef struct zjsonwriter zjsonwriter;

/* The first collects the text for zrtJsonWriterTake, the second passes each piece on at once. */
ZRT_API zjsonwriter* zrtJsonWriterCreate(const zjsonwriteconfig* pConfig);
ZRT_API zjsonwriter* zrtJsonWriterCreateSink(const zjsonwriteconfig* pConfig,
                                             zjsonwriteproc procWrite, ptr pUserData);
/* NULL is ignored. */
ZRT_API bool zrtJsonWriterFree(zjsonwriter* pWriter);

/* Open a container, and close the innermost one. */
ZRT_API bool zrtJsonWriterObject(zjsonwriter* pWriter);
ZRT_API bool zrtJsonWriterArray(zjsonwriter* pWriter);
ZRT_API bool zrtJsonWriterEnd(zjsonwriter* pWriter);
/* Comes before each value in an object. */
ZRT_API bool zrtJsonWriterName(zjsonwriter* pWriter, zstrview tName);

ZRT_API bool zrtJsonWriterNull(zjsonwriter* pWriter);
ZRT_API bool zrtJsonWriterBool(zjsonwriter* pWriter, bool bValue);
ZRT_API bool zrtJsonWriterInt(zjsonwriter* pWriter, int64 iValue);
ZRT_API bool zrtJsonWriterUInt(zjsonwriter* pWriter, uint64 iValue);
ZRT_API bool zrtJsonWriterFloat(zjsonwriter* pWriter, double fValue);
ZRT_API bool zrtJsonWriterString(zjsonwriter* pWriter, zstrview tText);
ZRT_API bool zrtJsonWriterValue(zjsonwriter* pWriter, const zvalue* pValue);

/* Fails unless the value is complete. */
ZRT_API bool zrtJsonWriterFinish(zjsonwriter* pWriter);
/* Hands over a finished writer's zero-terminated text, once, for zrtFree. `pSize` may be NULL. */
ZRT_API str zrtJsonWriterTake(zjsonwriter* pWriter, size_t* pSize);

#endif
