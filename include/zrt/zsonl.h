/* ZSONL: one ZSON text a line. Errors belong to the domain "zrt.zsonl"; all else is as in
 * zrt/jsonl.h. */
#ifndef ZRT_ZSONL_H
#define ZRT_ZSONL_H

#include "zrt/zson.h"

/* Declares how a zvalue is read from and written as lines of ZSON, in memory or through a file.
   The short calls take only the data, while the configured ones also take a struct that nests the
   settings for one text in Record and adds limits across all records. Such a struct goes through
   its Init function first, and then single fields are changed. After a failure,
   zrtZsonlErrorLocation turns the zerror into a position. */
typedef enum zzsonlerror {
  ZZSONL_ERROR_CONFIG = 1801,
  ZZSONL_ERROR_SYNTAX = 1802,
  ZZSONL_ERROR_LIMIT = 1803,
  ZZSONL_ERROR_RECORD = 1804,
  ZZSONL_ERROR_TYPE = 1805,
  ZZSONL_ERROR_OUTPUT = 1806,
  ZZSONL_ERROR_IO = 1807,
  ZZSONL_ERROR_STATE = 1808
} zzsonlerror;

typedef struct zzsonllocation {
  size_t Offset;
  size_t Line;
  size_t Column;
  size_t RecordIndex;
} zzsonllocation;

ZRT_API bool zrtZsonlErrorLocation(const zerror* pError, zzsonllocation* pLocation);

typedef enum zzsonlreadflag { ZZSONL_READ_REJECT_EMPTY_LINES = 0x1 } zzsonlreadflag;

typedef struct zzsonlreadconfig {
  zzsonreadconfig Record;
  uint32 Flags;
  size_t MaxInputBytes;
  size_t MaxRecords;
  size_t MaxTotalValues;
  size_t MaxTotalDecodedBytes; /* of all bytes tags together (default 64 MiB) */
  uint32 Reserved[4];
} zzsonlreadconfig;

ZRT_API void zrtZsonlReadConfigInit(zzsonlreadconfig* pConfig);

ZRT_API zvalue* zrtZsonlParse(zstrview tText);
ZRT_API zvalue* zrtZsonlRead(zstrview tText, const zzsonlreadconfig* pConfig);
ZRT_API zvalue* zrtZsonlParseFile(cstr sPath);
ZRT_API zvalue* zrtZsonlReadFile(cstr sPath, const zzsonlreadconfig* pConfig);
ZRT_API ZRT_NODISCARD bool zrtZsonlValid(zstrview tText);

typedef struct zzsonlwriteconfig {
  zzsonwriteconfig Record;
  size_t MaxOutputBytes;
  size_t MaxRecords;
  uint32 Reserved[4];
} zzsonlwriteconfig;

ZRT_API void zrtZsonlWriteConfigInit(zzsonlwriteconfig* pConfig);

ZRT_API str zrtZsonlStringify(const zvalue* pRecords, size_t* pSize);
/* The output goes to procWrite, which comes with pUserData, instead of being returned as one
   string as in zrtZsonlStringify. */
ZRT_API bool zrtZsonlWrite(const zvalue* pRecords, const zzsonlwriteconfig* pConfig,
                           zzsonwriteproc procWrite, ptr pUserData);
ZRT_API bool zrtZsonlStringifyFile(cstr sPath, const zvalue* pRecords);
ZRT_API bool zrtZsonlWriteFile(cstr sPath, const zvalue* pRecords,
                               const zzsonlwriteconfig* pConfig);

#endif
