/* JSONL: one JSON text a line, read into and written from an array of these records.
 *
 * A line ends at LF or CR LF; the last needs no ending. Errors belong to the domain "zrt.jsonl",
 * and have the record's or the file's own error as their cause. A configuration starts from its
 * Init function. */
#ifndef ZRT_JSONL_H
#define ZRT_JSONL_H

#include "zrt/json.h"

typedef enum zjsonlerror {
  ZJSONL_ERROR_CONFIG = 1701,
  ZJSONL_ERROR_SYNTAX = 1702,
  ZJSONL_ERROR_LIMIT = 1703,
  ZJSONL_ERROR_RECORD = 1704,
  ZJSONL_ERROR_TYPE = 1705,
  ZJSONL_ERROR_OUTPUT = 1706,
  ZJSONL_ERROR_IO = 1707,
  ZJSONL_ERROR_STATE = 1708
} zjsonlerror;

typedef struct zjsonllocation {
  size_t Offset;      /* in the whole text, from 0 */
  size_t Line;        /* from 1; blank lines count */
  size_t Column;      /* from 1, in bytes */
  size_t RecordIndex; /* from 0; blank lines don't count */
} zjsonllocation;

/* False, and nothing written, for an error of another domain or one without a location. */
ZRT_API bool zrtJsonlErrorLocation(const zerror* pError, zjsonllocation* pLocation);

/* Without it, empty and blank lines are skipped. */
typedef enum zjsonlreadflag { ZJSONL_READ_REJECT_EMPTY_LINES = 0x1 } zjsonlreadflag;

typedef struct zjsonlreadconfig {
  zjsonreadconfig Record; /* its MaxInputBytes is the longest line */
  uint32 Flags;           /* zjsonlreadflag */
  size_t MaxInputBytes;   /* (default 64 MiB) */
  size_t MaxRecords;      /* (default 1,000,000) */
  size_t MaxTotalValues;  /* of all records together (default 1,000,000) */
  uint32 Reserved[4];     /* must be 0 */
} zjsonlreadconfig;

ZRT_API void zrtJsonlReadConfigInit(zjsonlreadconfig* pConfig);

/* A new array of all records, or NULL: never a part of them. */
ZRT_API zvalue* zrtJsonlParse(zstrview tText);
ZRT_API zvalue* zrtJsonlRead(zstrview tText, const zjsonlreadconfig* pConfig);
ZRT_API zvalue* zrtJsonlParseFile(cstr sPath);
ZRT_API zvalue* zrtJsonlReadFile(cstr sPath, const zjsonlreadconfig* pConfig);
ZRT_API ZRT_NODISCARD bool zrtJsonlValid(zstrview tText);

typedef struct zjsonlwriteconfig {
  zjsonwriteconfig Record; /* not PRETTY */
  size_t MaxOutputBytes;   /* with the line feeds (default 64 MiB) */
  size_t MaxRecords;       /* (default 1,000,000) */
  uint32 Reserved[4];      /* must be 0 */
} zjsonlwriteconfig;

ZRT_API void zrtJsonlWriteConfigInit(zjsonlwriteconfig* pConfig);

/* Each record is followed by one LF. Otherwise like their namesakes in zrt/json.h. */
ZRT_API str zrtJsonlStringify(const zvalue* pRecords, size_t* pSize);
ZRT_API bool zrtJsonlWrite(const zvalue* pRecords, const zjsonlwriteconfig* pConfig,
                           zjsonwriteproc procWrite, ptr pUserData);
ZRT_API bool zrtJsonlStringifyFile(cstr sPath, const zvalue* pRecords);
ZRT_API bool zrtJsonlWriteFile(cstr sPath, const zvalue* pRecords,
                               const zjsonlwriteconfig* pConfig);

#endif
