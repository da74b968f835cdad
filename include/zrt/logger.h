/* Structured logging.
 *
 * A logger hands each record that reaches its level to all of its sinks, in their order and on the
 * caller's thread. A sink has a level of its own, and may belong to several loggers. Both are
 * reference counted, and any thread may use any function. A built-in sink that is called from
 * inside itself, by a formatter, a target or the error handler, drops that record.
 *
 * A script that gives a sink its own callbacks frees that sink before it is unloaded. Start every
 * configuration from its Init function; it is copied when the sink is created. */
#ifndef ZRT_LOGGER_H
#define ZRT_LOGGER_H

#include <stdarg.h>

#include "zrt/error.h"
#include "zrt/time.h"

/* The codes of the error domain "zrt.log". */
typedef enum zlogerror {
  ZLOG_ERROR_CALLBACK = 1,
  ZLOG_ERROR_TEXT_OUTPUT = 2,
  ZLOG_ERROR_JSON_OUTPUT = 3,
  ZLOG_ERROR_JSON_CONFIG = 4,
  ZLOG_ERROR_JSON_VALUE = 5,
  ZLOG_ERROR_JSON_DEPTH = 6,
  ZLOG_ERROR_CONSOLE_CONFIG = 7,
  ZLOG_ERROR_CONSOLE_WRITE = 8,
  ZLOG_ERROR_CONSOLE_FLUSH = 9,
  ZLOG_ERROR_FILE_CONFIG = 10,
  ZLOG_ERROR_FILE_OPEN = 11,
  ZLOG_ERROR_FILE_FORMAT = 12,
  ZLOG_ERROR_FILE_LIMIT = 13,
  ZLOG_ERROR_FILE_WRITE = 14,
  ZLOG_ERROR_FILE_SYNC = 15,
  ZLOG_ERROR_FILE_ROTATE = 16,
  ZLOG_ERROR_FILE_CLOSE = 17,
  ZLOG_ERROR_ASYNC_CONFIG = 18,
  ZLOG_ERROR_ASYNC_RECORD = 19,
  ZLOG_ERROR_ASYNC_QUEUE = 20,
  ZLOG_ERROR_ASYNC_CLOSED = 21,
  ZLOG_ERROR_ASYNC_TARGET = 22,
  ZLOG_ERROR_ASYNC_FLUSH = 23,
  ZLOG_ERROR_ASYNC_THREAD = 24,
  ZLOG_ERROR_RING_CONFIG = 25,
  ZLOG_ERROR_RING_QUEUE = 26,
  ZLOG_ERROR_RING_CLOSED = 27,
  ZLOG_ERROR_RING_TARGET = 28,
  ZLOG_ERROR_RING_FLUSH = 29,
  ZLOG_ERROR_RING_THREAD = 30
} zlogerror;

/* ---- Records ---- */

typedef enum zloglevel {
  ZLOG_TRACE = 0,
  ZLOG_DEBUG = 1,
  ZLOG_INFO = 2,
  ZLOG_WARN = 3,
  ZLOG_ERROR = 4,
  ZLOG_FATAL = 5,
  ZLOG_OFF = 6 /* only for a logger or a sink, which then passes nothing */
} zloglevel;

typedef enum zlogresult {
  ZLOG_RESULT_ERROR = -1,
  ZLOG_RESULT_SKIPPED = 0, /* below a level, or there is no sink */
  ZLOG_RESULT_WRITTEN = 1,
  ZLOG_RESULT_DROPPED = 2 /* no room, or a sink was called from inside itself */
} zlogresult;

typedef enum zlogfieldtype {
  ZLOG_FIELD_NULL = 0,
  ZLOG_FIELD_BOOL = 1,
  ZLOG_FIELD_INT = 2,
  ZLOG_FIELD_UINT = 3,
  ZLOG_FIELD_FLOAT = 4,
  ZLOG_FIELD_STRING = 5,
  ZLOG_FIELD_TIME = 6,
  ZLOG_FIELD_ERROR = 7
} zlogfieldtype;

typedef struct zlogfield {
  zstrview Name;
  zlogfieldtype Type;
  union {
    bool Boolean;
    int64 Integer;
    uint64 Unsigned;
    double Float;
    zstrview String;
    ztime Time;
    const zerror* Error; /* may be NULL */
  } Value;
} zlogfield;

/* All that it points to is borrowed for the call, so a sink copies what it keeps. */
typedef struct zlogrecord {
  ztime Time;
  zloglevel Level;
  zstrview Logger;
  zstrview Message;
  const zlogfield* Fields;
  size_t FieldCount;
  zstrview File;
  zstrview Function;
  uint32 Line;     /* 0: none */
  uint64 ThreadId; /* 0: none */
} zlogrecord;

/* "TRACE" to "OFF", or "" with the ARGUMENT error. */
ZRT_API cstr zrtLogLevelName(zloglevel eLevel);
/* Refuses ZLOG_OFF, an unknown field type, and a size or count without its data. */
ZRT_API ZRT_NODISCARD bool zrtLogRecordValidate(const zlogrecord* pRecord);

/* These copy and retain nothing. An array of them needs its size in a script, because the script
 * compiler can't count them: `zlogfield fields[2] = {zrtLogFieldInt(...), ...};`. */
ZRT_API zlogfield zrtLogFieldNull(zstrview tName);
ZRT_API zlogfield zrtLogFieldBool(zstrview tName, bool bValue);
ZRT_API zlogfield zrtLogFieldInt(zstrview tName, int64 iValue);
ZRT_API zlogfield zrtLogFieldUInt(zstrview tName, uint64 iValue);
ZRT_API zlogfield zrtLogFieldFloat(zstrview tName, double fValue);
ZRT_API zlogfield zrtLogFieldString(zstrview tName, zstrview tValue);
ZRT_API zlogfield zrtLogFieldTime(zstrview tName, ztime iValue);
ZRT_API zlogfield zrtLogFieldError(zstrview tName, const zerror* pError);

/* Every valid record counts as submitted, and then as one of the others. While records are under
 * way the five need not add up. */
typedef struct zlogstats {
  uint64 Submitted;
  uint64 Written;
  uint64 Skipped;
  uint64 Dropped;
  uint64 Failed;
} zlogstats;

/* ---- Sinks ---- */

typedef struct zlogsink zlogsink;

/* They start without a current error, and should set one when they fail. Write and Flush may be
 * called by several threads at once. */
typedef zlogresult (*zlogsinkwriteproc)(const zlogrecord* pRecord, ptr pUserData);
typedef bool (*zlogsinkflushproc)(ptr pUserData);
typedef void (*zlogsinkdropproc)(ptr pUserData);

typedef struct zlogsinkconfig {
  zstrview Name;
  zloglevel Level;
  zlogsinkwriteproc Write;
  zlogsinkflushproc Flush; /* optional */
  zlogsinkdropproc Drop;   /* optional; after the last reference, and not if creating fails */
  ptr UserData;
} zlogsinkconfig;

ZRT_API zlogsink* zrtLogSinkCreate(const zlogsinkconfig* pConfig);
/* Add and drop a reference. The second accepts NULL. */
ZRT_API zlogsink* zrtLogSinkRef(zlogsink* pSink);
ZRT_API void zrtLogSinkFree(zlogsink* pSink);
/* Lasts as long as the sink, and a zero byte follows it. */
ZRT_API zstrview zrtLogSinkName(const zlogsink* pSink);
ZRT_API zloglevel zrtLogSinkLevel(const zlogsink* pSink);
ZRT_API bool zrtLogSinkSetLevel(zlogsink* pSink, zloglevel eLevel);
ZRT_API bool zrtLogSinkStats(const zlogsink* pSink, zlogstats* pStats);
/* A NULL sink gives ZLOG_RESULT_ERROR and sets no error. */
ZRT_API zlogresult zrtLogSinkSubmit(zlogsink* pSink, const zlogrecord* pRecord);
ZRT_API bool zrtLogSinkFlush(zlogsink* pSink);

/* ---- Loggers ---- */

typedef struct zlogger zlogger;

/* The name is copied, and may be empty. The others are as for sinks. */
ZRT_API zlogger* zrtLogCreate(zstrview tName, zloglevel eLevel);
ZRT_API zlogger* zrtLogRef(zlogger* pLogger);
ZRT_API void zrtLogFree(zlogger* pLogger);
ZRT_API zstrview zrtLogName(const zlogger* pLogger);
ZRT_API zloglevel zrtLogLevel(const zlogger* pLogger);
ZRT_API bool zrtLogSetLevel(zlogger* pLogger, zloglevel eLevel);
ZRT_API bool zrtLogStats(const zlogger* pLogger, zlogstats* pStats);

/* The logger takes a reference of its own. A sink that it has already is the EXISTS error. */
ZRT_API bool zrtLogAttach(zlogger* pLogger, zlogsink* pSink);
/* False without an error if it wasn't attached. Records that are under way still reach it. */
ZRT_API bool zrtLogDetach(zlogger* pLogger, zlogsink* pSink);
/* Returns how many there were. */
ZRT_API size_t zrtLogDetachAll(zlogger* pLogger);
ZRT_API size_t zrtLogSinkCount(zlogger* pLogger);

/* The sinks see the record under this logger's name. The result is the first of ERROR, WRITTEN,
 * DROPPED and SKIPPED that any of them gave. A sink that fails doesn't keep the record, or a flush,
 * from the others, and the first error is the one reported. A NULL logger gives ZLOG_RESULT_ERROR
 * and sets no error. */
ZRT_API zlogresult zrtLogSubmit(zlogger* pLogger, const zlogrecord* pRecord);
ZRT_API bool zrtLogFlush(zlogger* pLogger);

/* These submit a record with the present time. None fills in a source or a thread by itself. */
ZRT_API zlogresult zrtLog(zlogger* pLogger, zloglevel eLevel, zstrview tMessage);
ZRT_API zlogresult zrtLogFields(zlogger* pLogger, zloglevel eLevel, zstrview tMessage,
                                const zlogfield* pFields, size_t iFieldCount);
ZRT_API zlogresult zrtLogSource(zlogger* pLogger, zloglevel eLevel, zstrview tMessage,
                                const zlogfield* pFields, size_t iFieldCount, zstrview tFile,
                                zstrview tFunction, uint32 iLine, uint64 iThreadId);

/* The same with a message as zrtFormat makes it, which is done whatever the level. */
ZRT_API zlogresult zrtLogPrintf(zlogger* pLogger, zloglevel eLevel, cstr sFormat, ...);
ZRT_API zlogresult zrtLogPrintfV(zlogger* pLogger, zloglevel eLevel, cstr sFormat,
                                 va_list tArguments);
ZRT_API zlogresult zrtLogFieldsPrintf(zlogger* pLogger, zloglevel eLevel, const zlogfield* pFields,
                                      size_t iFieldCount, cstr sFormat, ...);
ZRT_API zlogresult zrtLogFieldsPrintfV(zlogger* pLogger, zloglevel eLevel, const zlogfield* pFields,
                                       size_t iFieldCount, cstr sFormat, va_list tArguments);
ZRT_API zlogresult zrtLogSourcePrintf(zlogger* pLogger, zloglevel eLevel, const zlogfield* pFields,
                                      size_t iFieldCount, zstrview tFile, zstrview tFunction,
                                      uint32 iLine, uint64 iThreadId, cstr sFormat, ...);
ZRT_API zlogresult zrtLogSourcePrintfV(zlogger* pLogger, zloglevel eLevel, const zlogfield* pFields,
                                       size_t iFieldCount, zstrview tFile, zstrview tFunction,
                                       uint32 iLine, uint64 iThreadId, cstr sFormat,
                                       va_list tArguments);

/* The process's one default logger: a new reference, or NULL without an error if none is set. */
ZRT_API zlogger* zrtLogDefault(void);
/* Keeps a reference. NULL clears. */
ZRT_API bool zrtLogSetDefault(zlogger* pLogger);

/* ---- The text format ----
 *
 *   2025-03-01T12:00:00.000123Z INFO app src/main.c:42 handle thread=12 - done id=7 user="bob"
 *
 * What a record lacks is left out. Control characters and backslashes are escaped, so a record is
 * one line. Names are quoted unless they consist of ASCII letters, digits and "-./\_".
 *
 * An error comes without its system code and causes: for a full disk it says just "failed to write
 * the file". The JSON format has them. */

/* Takes all the bytes before it returns, or fails. */
typedef bool (*zlogwriteproc)(zbytesview tData, ptr pUserData);

typedef enum zlogtextflag {
  ZLOG_TEXT_TIME = 0x01,
  ZLOG_TEXT_LEVEL = 0x02,
  ZLOG_TEXT_LOGGER = 0x04,
  ZLOG_TEXT_SOURCE = 0x08,
  ZLOG_TEXT_THREAD = 0x10,
  ZLOG_TEXT_FIELDS = 0x20,
  ZLOG_TEXT_NEWLINE = 0x40,
  ZLOG_TEXT_RAW_MESSAGE = 0x80 /* not escaped */
} zlogtextflag;

typedef enum zlogtextstyle {
  ZLOG_TEXT_FULL = 0,   /* all but RAW_MESSAGE */
  ZLOG_TEXT_SIMPLE = 1, /* LEVEL, LOGGER, FIELDS and NEWLINE */
  ZLOG_TEXT_MESSAGE = 2 /* FIELDS and NEWLINE */
} zlogtextstyle;

typedef struct zlogtextconfig {
  uint32 Flags;  /* zlogtextflag */
  int UtcOffset; /* seconds east of UTC, less than a day either way (default 0) */
} zlogtextconfig;

ZRT_API bool zrtLogTextConfigInit(zlogtextconfig* pConfig, zlogtextstyle eStyle);
ZRT_API ZRT_NODISCARD bool zrtLogTextConfigValidate(const zlogtextconfig* pConfig);
/* Writes in small pieces. `pWritten` is optional, and counts what was taken even after a failure.
 */
ZRT_API bool zrtLogTextWrite(const zlogrecord* pRecord, const zlogtextconfig* pConfig,
                             zlogwriteproc procWrite, ptr pUserData, size_t* pWritten);
/* Free the text with zrtFree. `pSize` is optional. */
ZRT_API str zrtLogText(const zlogrecord* pRecord, const zlogtextconfig* pConfig, size_t* pSize);

/* ---- The JSON format ----
 *
 *   {"time":1740830400000123,"level":"INFO","logger":"app","message":"done",
 *    "source":{"file":"src/main.c","function":"handle","line":42},"thread":12,"fields":{"id":7}}
 *
 * Times are microseconds since 1970. Invalid UTF-8 is replaced by U+FFFD. An error is an object of
 * "kind", "domain", "code" and "message", and where it has them "system_code", "operation", "data"
 * and "cause". */

#define ZLOG_JSON_ERROR_DEPTH_DEFAULT 16

typedef enum zlogjsonflag {
  ZLOG_JSON_TIME = 0x01,
  ZLOG_JSON_LEVEL = 0x02,
  ZLOG_JSON_LOGGER = 0x04,
  ZLOG_JSON_MESSAGE = 0x08,
  ZLOG_JSON_SOURCE = 0x10,
  ZLOG_JSON_THREAD = 0x20,
  ZLOG_JSON_FIELDS = 0x40,
  ZLOG_JSON_NEWLINE = 0x80
} zlogjsonflag;

typedef enum zlogjsonfieldstyle {
  ZLOG_JSON_FIELDS_OBJECT = 0,
  ZLOG_JSON_FIELDS_ARRAY = 1 /* [{"name":"id","type":"int","value":7}] */
} zlogjsonfieldstyle;

typedef enum zlogjsonnonfinite {
  ZLOG_JSON_NONFINITE_REJECT = 0, /* the record fails before its first byte */
  ZLOG_JSON_NONFINITE_NULL = 1,
  ZLOG_JSON_NONFINITE_STRING = 2 /* "NaN", "Infinity", "-Infinity" */
} zlogjsonnonfinite;

typedef struct zlogjsonconfig {
  uint32 Flags;                  /* zlogjsonflag (default all) */
  uint32 EscapeFlags;            /* the ZJSON_WRITE_ESCAPE_ flags (default none) */
  zlogjsonfieldstyle FieldStyle; /* (default OBJECT) */
  zlogjsonnonfinite NonFinite;   /* (default REJECT) */
  size_t MaxErrorDepth;          /* 1 to 256; a longer chain of errors fails the record */
} zlogjsonconfig;

/* As for the text format. */
ZRT_API bool zrtLogJsonConfigInit(zlogjsonconfig* pConfig);
ZRT_API ZRT_NODISCARD bool zrtLogJsonConfigValidate(const zlogjsonconfig* pConfig);
ZRT_API bool zrtLogJsonWrite(const zlogrecord* pRecord, const zlogjsonconfig* pConfig,
                             zlogwriteproc procWrite, ptr pUserData, size_t* pWritten);
ZRT_API str zrtLogJson(const zlogrecord* pRecord, const zlogjsonconfig* pConfig, size_t* pSize);

/* ---- The console sink ----
 *
 * Text lines, each in one piece. On a terminal U+FFFD takes the place of invalid UTF-8 and of the
 * control characters beyond ASCII. */

typedef enum zlogconsoletarget {
  ZLOG_CONSOLE_STDOUT = 0,
  ZLOG_CONSOLE_STDERR = 1,
  ZLOG_CONSOLE_SPLIT = 2 /* standard error from ErrorLevel on */
} zlogconsoletarget;

typedef enum zlogconsolecolor {
  ZLOG_CONSOLE_COLOR_AUTO = 0, /* on a terminal, unless NO_COLOR is in the environment */
  ZLOG_CONSOLE_COLOR_NEVER = 1,
  ZLOG_CONSOLE_COLOR_ALWAYS = 2
} zlogconsolecolor;

typedef struct zlogconsoleconfig {
  zloglevel Level;          /* (default INFO) */
  zlogconsoletarget Target; /* (default SPLIT) */
  zlogconsolecolor Color;   /* (default AUTO) */
  zloglevel ErrorLevel;     /* (default ERROR) */
  bool Flush;               /* zrtConsoleFlush after each record (default true) */
  zlogtextconfig Text;      /* (default FULL) */
} zlogconsoleconfig;

ZRT_API bool zrtLogConsoleConfigInit(zlogconsoleconfig* pConfig);
/* NULL means the defaults. Here and below, an Add function leaves the new sink to the logger. */
ZRT_API zlogsink* zrtLogConsole(const zlogconsoleconfig* pConfig);
ZRT_API bool zrtLogAddConsole(zlogger* pLogger, const zlogconsoleconfig* pConfig);

/* ---- File sinks ----
 *
 * A record is formatted whole and appended in one write. If the disk takes only some of it, it
 * fails, and the next record starts on a new line. A flush commits the current file to disk.
 *
 * A rotation renames "path.1" to "path.2" and so on, then "path" to "path.1", and starts an empty
 * file. While it fails, records go on into the open file and count as written; the error handler
 * and zrtLogFileRotate tell why. Only a regular file is rotated, and not, say, a /dev/stdout that
 * leads to a pipe. */

#define ZLOG_FILE_RECORD_LIMIT_DEFAULT (16 * 1024 * 1024)
#define ZLOG_FILE_BUFFER_LIMIT_DEFAULT (64 * 1024)

/* For the first opening only. */
typedef enum zlogfilemode { ZLOG_FILE_APPEND = 0, ZLOG_FILE_TRUNCATE = 1 } zlogfilemode;

/* When the sink flushes by itself. If that fails, so does the record, though it is in the file. */
typedef enum zlogfilesync {
  ZLOG_FILE_SYNC_MANUAL = 0,
  ZLOG_FILE_SYNC_RECORD = 1,
  ZLOG_FILE_SYNC_INTERVAL = 2 /* after a record, once SyncInterval has passed */
} zlogfilesync;

typedef struct zlogfileoptions {
  cstr Path;
  zloglevel Level;     /* (default INFO) */
  zlogfilemode Mode;   /* (default APPEND) */
  zlogfilesync Sync;   /* (default MANUAL) */
  uint64 MaxBytes;     /* rotate before the file grows beyond this; 0 for never (default 0) */
  uint32 BackupCount;  /* 0: a rotation only empties the file */
  size_t RecordLimit;  /* a record that is formatted to more bytes fails */
  size_t BufferLimit;  /* the most memory that is kept between records */
  uint64 SyncInterval; /* microseconds (default one second) */
} zlogfileoptions;

/* Called for one record at a time. */
typedef bool (*zlogformatproc)(const zlogrecord* pRecord, zlogwriteproc procWrite, ptr pWriteData,
                               ptr pUserData);
typedef void (*zlogformatdropproc)(ptr pUserData);

typedef struct zlogfileconfig {
  zlogfileoptions Options;
  zlogformatproc Format;
  zlogformatdropproc Drop; /* optional; at the sink's end, and not if creating fails */
  ptr UserData;
} zlogfileconfig;

typedef struct zlogfilestats {
  uint64 CurrentBytes; /* the file's size when it was opened, and what this sink has added */
  uint64 WrittenBytes;
  uint64 Records; /* that were written whole */
  uint64 Rotations;
  uint64 Reopens;
  uint64 Syncs;
} zlogfilestats;

/* The path is borrowed until a sink is created. */
ZRT_API bool zrtLogFileOptionsInit(zlogfileoptions* pOptions, cstr sPath);
ZRT_API zlogsink* zrtLogFile(const zlogfileconfig* pConfig);
/* A NULL format means ZLOG_TEXT_FULL, or the JSON defaults. */
ZRT_API zlogsink* zrtLogTextFile(const zlogfileoptions* pOptions, const zlogtextconfig* pText);
ZRT_API zlogsink* zrtLogJsonFile(const zlogfileoptions* pOptions, const zlogjsonconfig* pJson);
ZRT_API bool zrtLogAddTextFile(zlogger* pLogger, const zlogfileoptions* pOptions,
                               const zlogtextconfig* pText);
ZRT_API bool zrtLogAddJsonFile(zlogger* pLogger, const zlogfileoptions* pOptions,
                               const zlogjsonconfig* pJson);

/* Here and below, a sink of another kind is the ARGUMENT error. */
ZRT_API cstr zrtLogFilePath(const zlogsink* pSink);
/* From inside the sink's formatter these fail with STATE. */
ZRT_API bool zrtLogFileStats(zlogsink* pSink, zlogfilestats* pStats);
ZRT_API bool zrtLogFileRotate(zlogsink* pSink);
/* Appends to whatever file has the name now, as after logrotate. If that can't be opened, the old
 * one stays in use. */
ZRT_API bool zrtLogFileReopen(zlogsink* pSink);

/* ---- The asynchronous sink ----
 *
 * Copies records into a bounded queue, from which a thread of its own passes them to a target sink
 * in order. WRITTEN means queued. A flush waits until the target has had all earlier records and
 * has flushed; the target itself can't ask for one. Freeing the last reference waits for the
 * thread, which ends by flushing the target.
 *
 * A copy counts as 136 bytes, 40 for each field, and all its texts. */

#define ZLOG_ASYNC_CAPACITY_DEFAULT 1024
#define ZLOG_ASYNC_RECORD_LIMIT_DEFAULT (1024 * 1024)
#define ZLOG_ASYNC_BYTE_LIMIT_DEFAULT (8 * 1024 * 1024)

typedef enum zlogasyncfull {
  ZLOG_ASYNC_BLOCK = 0,
  ZLOG_ASYNC_DROP_NEWEST = 1,
  ZLOG_ASYNC_DROP_OLDEST = 2 /* but the newest while a flush is first in the queue */
} zlogasyncfull;

/* What becomes of queued records when the last reference goes. */
typedef enum zlogasyncshutdown { ZLOG_ASYNC_DRAIN = 0, ZLOG_ASYNC_DISCARD = 1 } zlogasyncshutdown;

typedef struct zlogasyncconfig {
  zstrview Name;              /* empty: the target's */
  zloglevel Level;            /* (default TRACE) */
  zlogasyncfull Full;         /* (default DROP_NEWEST) */
  zlogasyncshutdown Shutdown; /* (default DRAIN) */
  size_t Capacity;            /* in records and flushes */
  size_t RecordLimit;         /* at least 136; a larger record fails */
  size_t ByteLimit;           /* for the whole queue; at least RecordLimit */
  size_t StackSize;           /* as for zrtThreadCreate (default 0) */
} zlogasyncconfig;

typedef struct zlogasyncstats {
  uint64 Enqueued;
  uint64 Processed; /* passed to the target */
  uint64 Written;
  uint64 Skipped;
  uint64 DroppedNewest;
  uint64 DroppedOldest;
  uint64 DroppedTarget;
  uint64 ReentrantDrops; /* came from the sink's own thread */
  uint64 Discarded;
  uint64 Failed; /* records and flushes, at the target */
  uint64 Flushes;
  size_t Queued;
  size_t QueueBytes;
  size_t PeakQueued;
  size_t PeakBytes;
} zlogasyncstats;

ZRT_API bool zrtLogAsyncConfigInit(zlogasyncconfig* pConfig);
/* Takes a reference of its own to the target. A NULL configuration means the defaults. */
ZRT_API zlogsink* zrtLogAsync(zlogsink* pTarget, const zlogasyncconfig* pConfig);
ZRT_API bool zrtLogAddAsync(zlogger* pLogger, zlogsink* pTarget, const zlogasyncconfig* pConfig);
/* Borrowed. */
ZRT_API zlogsink* zrtLogAsyncTarget(const zlogsink* pSink);
ZRT_API bool zrtLogAsyncStats(zlogsink* pSink, zlogasyncstats* pStats);
/* A new reference to the target's latest failure, or NULL without an error. */
ZRT_API zerror* zrtLogAsyncLastError(zlogsink* pSink);

/* ---- The ring sink ----
 *
 * Like the asynchronous sink, for threads that must not wait: its slots are allocated in advance,
 * and writing neither locks, allocates nor wakes anybody. A record is dropped when no slot is free
 * or it doesn't fit into one. Accepted records always reach the target.
 *
 * A copy counts as 112 bytes, 40 for each field, and all its texts. */

#define ZLOG_RING_CAPACITY_DEFAULT 1024
#define ZLOG_RING_RECORD_LIMIT_DEFAULT 4096
#define ZLOG_RING_BATCH_DEFAULT 64
#define ZLOG_RING_BATCH_MAX 256
#define ZLOG_RING_IDLE_WAIT_DEFAULT 100

typedef struct zlogringconfig {
  zstrview Name;      /* empty: the target's */
  zloglevel Level;    /* (default TRACE) */
  size_t Capacity;    /* 1 to 2^30 slots, rounded up to a power of two */
  size_t RecordLimit; /* the size of a slot; at least 112 */
  size_t Batch;       /* the most records that the thread takes in one pass; at least 1 */
  size_t StackSize;   /* as for zrtThreadCreate (default 0) */
  uint64 IdleWait;    /* how long the thread sleeps on an empty ring, as for zrtSleepUs */
} zlogringconfig;

/* The fields need not belong to one instant. */
typedef struct zlogringstats {
  uint64 Enqueued;
  uint64 Processed;
  uint64 Written;
  uint64 Skipped;
  uint64 TargetDropped;
  uint64 Dropped; /* no slot was free */
  uint64 Oversized;
  uint64 ReentrantDrops;
  uint64 Failed;
  uint64 Flushes;
  size_t Queued; /* with the record that the target is writing */
  size_t QueueBytes;
  size_t PeakQueued;
  size_t PeakBytes;
} zlogringstats;

ZRT_API bool zrtLogRingConfigInit(zlogringconfig* pConfig);
ZRT_API zlogsink* zrtLogRing(zlogsink* pTarget, const zlogringconfig* pConfig);
ZRT_API bool zrtLogAddRing(zlogger* pLogger, zlogsink* pTarget, const zlogringconfig* pConfig);
ZRT_API zlogsink* zrtLogRingTarget(const zlogsink* pSink);
ZRT_API bool zrtLogRingStats(zlogsink* pSink, zlogringstats* pStats);
ZRT_API zerror* zrtLogRingLastError(zlogsink* pSink);

#endif
