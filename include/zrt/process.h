/* Child processes: starting, talking to, awaiting and stopping them, or all of it in one call.
 *
 * A child gets descriptors 0, 1 and 2 and no others, default signal handling and an empty signal
 * mask. It may open as many files as the server, which is the most that the system allows; for a
 * program that minds, run `ulimit -n 1024; exec program` by the shell. Texts are bytes and reach it
 * unchanged. Any thread may use a process that it holds a reference to. Whatever waits here blocks
 * its thread, so on a network worker use zrtProcessWaitAsync or hand the call to a task pool. */
#ifndef ZRT_PROCESS_H
#define ZRT_PROCESS_H

#include "zrt/file.h"
#include "zrt/future.h"

/* The codes of the error domain "zrt.process". */
typedef enum zprocesserror {
  ZPROCESS_ERROR_ARGUMENT = 1,
  ZPROCESS_ERROR_CONFIG = 2,
  ZPROCESS_ERROR_COMMAND = 3,
  ZPROCESS_ERROR_ENVIRONMENT = 4,
  ZPROCESS_ERROR_PIPE = 5,
  ZPROCESS_ERROR_SPAWN = 6,
  ZPROCESS_ERROR_OPEN = 7,
  ZPROCESS_ERROR_WAIT = 8,
  ZPROCESS_ERROR_READ = 9,
  ZPROCESS_ERROR_WRITE = 10,
  ZPROCESS_ERROR_CLOSE = 11,
  ZPROCESS_ERROR_SIGNAL = 12,
  ZPROCESS_ERROR_CALLBACK = 13,
  ZPROCESS_ERROR_TERMINAL = 14,
  ZPROCESS_ERROR_THREAD = 15,
  ZPROCESS_ERROR_LIMIT = 16
} zprocesserror;

/* ---- What to start. All that a configuration points to is borrowed until the child runs. ---- */

typedef enum zprocesstarget {
  ZPROCESS_EXEC = 0, /* Program with Args, never through an interpreter */
  ZPROCESS_SHELL = 1 /* Command, by /bin/sh */
} zprocesstarget;

typedef enum zprocessstream {
  ZPROCESS_STDIN = 0,
  ZPROCESS_STDOUT = 1,
  ZPROCESS_STDERR = 2
} zprocessstream;

typedef enum zprocessiomode {
  ZPROCESS_IO_INHERIT = 0, /* the parent's own, or /dev/null if it has none */
  ZPROCESS_IO_PIPE = 1,
  ZPROCESS_IO_NULL = 2,
  ZPROCESS_IO_HANDLE = 3, /* a copy of the descriptor in Handle */
  ZPROCESS_IO_MERGE = 4   /* only for Stderr: wherever Stdout goes */
} zprocessiomode;

typedef struct zprocessio {
  zprocessiomode Mode;
  intptr_t Handle;
} zprocessio;

/* A NULL value removes the variable. Of several entries with one name the last counts. */
typedef struct zprocessenv {
  cstr Name;
  cstr Value;
} zprocessenv;

typedef struct zprocessconfig {
  zprocesstarget Target;
  /* A name without a slash is looked up in the absolute directories of the parent's PATH. A
   * relative path starts at the parent's working directory, not at WorkDir. */
  cstr Program;
  cstr Arg0; /* NULL for the text of Program */
  const cstr* Args;
  size_t ArgCount;
  cstr Command;
  cstr WorkDir;
  const zprocessenv* Env;
  size_t EnvCount;
  bool InheritEnv; /* true: Env changes the environment of zrt/environment.h, not an empty one */
  /* true: a session of its own, so that stopping reaches its descendants and Ctrl+C doesn't reach
   * it. Such a child can't open /dev/tty. */
  bool NewGroup;
  bool NewConsole; /* this and HideWindow exclude each other and Terminal, and have no effect */
  bool HideWindow;
  /* A new pseudo-terminal in place of the three streams below. The parent writes to it as STDIN and
   * reads it as STDOUT. */
  bool Terminal;
  uint32 Columns; /* 1 to 32767 (default 120) */
  uint32 Rows;    /* 1 to 32767 (default 30) */
  zprocessio Stdin;
  zprocessio Stdout;
  zprocessio Stderr;
} zprocessconfig;

/* Fill in the defaults named above, and zeros. */
ZRT_API bool zrtProcessConfigInit(zprocessconfig* pConfig);
ZRT_API bool zrtProcessShellConfigInit(zprocessconfig* pConfig, cstr sCommand);
/* Lends an open file as a stream. NULL gives a setting that spawning refuses. */
ZRT_API zprocessio zrtProcessFile(zfile* pFile);
ZRT_API bool zrtProcessTerminalSupported(void);

/* ---- A running child ---- */

typedef struct zprocess zprocess;

typedef enum zprocessstate { ZPROCESS_RUNNING = 0, ZPROCESS_EXITED = 1 } zprocessstate;

typedef enum zprocessexitkind {
  ZPROCESS_EXIT_NONE = 0,
  ZPROCESS_EXIT_CODE = 1,
  ZPROCESS_EXIT_SIGNAL = 2,
  ZPROCESS_EXIT_LOST = 3 /* other code collected the child, or SIGCHLD was set to be ignored */
} zprocessexitkind;

typedef enum zprocessstop {
  ZPROCESS_STOP_NONE = 0,
  ZPROCESS_STOP_INTERRUPT = 1,
  ZPROCESS_STOP_TERMINATE = 2,
  ZPROCESS_STOP_KILL = 3,
  ZPROCESS_STOP_KILL_TREE = 4
} zprocessstop;

typedef struct zprocessstatus {
  zprocessexitkind Kind;
  int32 Code;        /* -1 unless the kind is CODE */
  int32 Signal;      /* 0 unless the kind is SIGNAL */
  zprocessstop Stop; /* the strongest request that was sent before the exit */
  bool CoreDumped;
} zprocessstatus;

/* The caller owns one reference. A failure leaves no child behind. */
ZRT_API zprocess* zrtProcessSpawn(const zprocessconfig* pConfig);
ZRT_API zprocess* zrtProcessRef(zprocess* pProcess);
/* Drops a reference; NULL is ignored. The last one closes the parent's ends, which hangs up a
 * terminal. It neither stops the child nor waits for it, and no zombie stays. */
ZRT_API void zrtProcessDestroy(zprocess* pProcess);

/* These set no error. For NULL they give EXITED, 0, -1, -1 and NULL. */
ZRT_API zprocessstate zrtProcessState(const zprocess* pProcess);
ZRT_API uint64 zrtProcessId(const zprocess* pProcess);
/* A pidfd, borrowed; -1 on a kernel without them. */
ZRT_API intptr_t zrtProcessNative(const zprocess* pProcess);
/* The parent's end, borrowed; -1 when there is none or it is closed. A pipe's is a blocking
 * descriptor and may be lent to another child; a terminal's is non-blocking. */
ZRT_API intptr_t zrtProcessStreamNative(const zprocess* pProcess, zprocessstream eStream);
/* A new reference to the reason for a LOST exit. */
ZRT_API zerror* zrtProcessError(const zprocess* pProcess);
/* ZERR_STATE while the child runs. */
ZRT_API bool zrtProcessStatus(const zprocess* pProcess, zprocessstatus* pStatus);

/* One reader for each output and one writer at a time. Both return the count, or -1. Reading gives
 * what is there, 0 at the end, and goes on after the exit. Writing waits for room, and is short
 * when the input ends meanwhile. The exit closes the input. */
ZRT_API int64 zrtProcessRead(zprocess* pProcess, zprocessstream eStream, ptr pData, size_t iSize);
ZRT_API int64 zrtProcessWrite(zprocess* pProcess, const void* pData, size_t iSize);
/* May be repeated. A read or write that is waiting on another thread ends with ZERR_CLOSED. */
ZRT_API bool zrtProcessClose(zprocess* pProcess, zprocessstream eStream);
ZRT_API bool zrtProcessResize(zprocess* pProcess, uint32 iColumns, uint32 iRows);

/* ZWAIT_OK once the child has exited or died of a signal; ZWAIT_ERROR for a LOST exit. */
ZRT_API zwaitresult zrtProcessWait(zprocess* pProcess);
ZRT_API zwaitresult zrtProcessWaitFor(zprocess* pProcess, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtProcessWaitUntil(zprocess* pProcess, zdeadline iDeadline);
ZRT_API zwaitresult zrtProcessWaitUntilCancel(zprocess* pProcess, zdeadline iDeadline,
                                              zcancel* pCancel);
/* A new reference to the process's one future, whose value is a zprocessstatus. */
ZRT_API zfuture* zrtProcessWaitAsync(zprocess* pProcess);

/* None of these waits, and after the exit they succeed without sending anything. */

/* SIGINT, to the child's group if it has NewGroup. */
ZRT_API bool zrtProcessInterrupt(zprocess* pProcess);
/* Closes the input, and sends SIGTERM in the same way. */
ZRT_API bool zrtProcessTerminate(zprocess* pProcess);
/* SIGKILL to the child alone. */
ZRT_API bool zrtProcessKill(zprocess* pProcess);
/* SIGKILL to its whole session, which only descendants that start their own have left. Needs
 * NewGroup. */
ZRT_API bool zrtProcessKillTree(zprocess* pProcess);

/* Hands a URI or the path of an existing file to xdg-open. True says only that this was started. */
ZRT_API bool zrtProcessOpen(cstr sTarget);

/* ---- Running to the end ----
 *
 * A run feeds the child, captures its outputs, and waits until it has exited and the outputs have
 * ended. At the deadline, on cancellation or after a failure, a child that still runs is
 * interrupted, terminated and killed, with StopGrace in between, and what is left of its session is
 * killed too. The descendants of a child that ended by itself live on; while they hold its outputs
 * the run waits for them, but not beyond the deadline or the cancellation.
 *
 * False means that the run itself failed, not the child: neither an exit code nor a time-out is a
 * failure. Release the result in either case. */

#define ZPROCESS_CAPTURE_LIMIT_DEFAULT (16u * 1024u * 1024u)

typedef enum zprocessoverflow {
  ZPROCESS_OVERFLOW_ERROR = 0, /* output beyond a limit fails the run */
  ZPROCESS_OVERFLOW_KEEP_FIRST = 1,
  ZPROCESS_OVERFLOW_KEEP_LAST = 2
} zprocessoverflow;

/* Sees every chunk before it is captured; false fails the run. Each stream has a thread of its own,
 * so calls may overlap. */
typedef bool (*zprocessoutputproc)(zprocessstream eStream, zbytesview tData, ptr pUserData);

typedef struct zprocessrunoptions {
  zbytesview Input;   /* with Data, takes the place of Stdin; a terminal gets Ctrl+D after it */
  zdeadline Deadline; /* (default never) */
  zcancel* Cancel;
  uint64 StopGrace;   /* (default 250000 microseconds) */
  size_t StdoutLimit; /* (default ZPROCESS_CAPTURE_LIMIT_DEFAULT) */
  size_t StderrLimit; /* (default ZPROCESS_CAPTURE_LIMIT_DEFAULT) */
  zprocessoverflow Overflow;
  zprocessoutputproc Output;
  ptr UserData;
} zprocessrunoptions;

/* A capture is NULL when it is empty, and is not zero-terminated. */
typedef struct zprocessresult {
  zprocessstatus Status;
  zwaitresult Wait;
  size_t InputWritten;
  bytes Stdout;
  size_t StdoutSize;
  bytes Stderr;
  size_t StderrSize;
  bool StdoutTruncated;
  bool StderrTruncated;
  uint64 Duration; /* microseconds */
} zprocessresult;

/* Fills in the defaults named above, which NULL options mean as well. */
ZRT_API bool zrtProcessRunOptionsInit(zprocessrunoptions* pOptions);
/* Stdout is captured whatever the configuration says, and so is Stderr unless it is merged. */
ZRT_API bool zrtProcessRun(const zprocessconfig* pConfig, const zprocessrunoptions* pOptions,
                           zprocessresult* pResult);
/* A run with the defaults and no input. */
ZRT_API bool zrtProcessCapture(cstr sProgram, const cstr* pArgs, size_t iArgCount,
                               zprocessresult* pResult);
ZRT_API bool zrtProcessShell(cstr sCommand, zprocessresult* pResult);
/* Whether the child exited in time with the code 0. */
ZRT_API bool zrtProcessResultSuccess(const zprocessresult* pResult);
/* Frees the captures and empties the result. NULL is ignored. */
ZRT_API void zrtProcessResultUnit(zprocessresult* pResult);

/* ---- Pipelines: a run of several children, each reading the output of the one before ---- */

typedef bool (*zprocesspipelineoutputproc)(size_t iStage, zprocessstream eStream, zbytesview tData,
                                           ptr pUserData);

/* As for a run. Input feeds the first stage, StdoutLimit bounds the last, StderrLimit each. */
typedef struct zprocesspipelineoptions {
  zbytesview Input;
  zdeadline Deadline;
  zcancel* Cancel;
  uint64 StopGrace;
  size_t StdoutLimit;
  size_t StderrLimit;
  zprocessoverflow Overflow;
  zprocesspipelineoutputproc Output;
  ptr UserData;
} zprocesspipelineoptions;

typedef struct zprocessstageresult {
  zprocessstatus Status;
  bytes Stderr;
  size_t StderrSize;
  bool StderrTruncated;
} zprocessstageresult;

typedef struct zprocesspipelineresult {
  zprocessstageresult* Stages;
  size_t StageCount;
  size_t InputWritten;
  bytes Stdout;
  size_t StdoutSize;
  bool StdoutTruncated;
  zwaitresult Wait;
  uint64 Duration;
} zprocesspipelineresult;

ZRT_API bool zrtProcessPipelineOptionsInit(zprocesspipelineoptions* pOptions);
/* No stage may be a terminal. A merged Stderr flows on with the stage's output. */
ZRT_API bool zrtProcessPipeline(const zprocessconfig* pStages, size_t iStageCount,
                                const zprocesspipelineoptions* pOptions,
                                zprocesspipelineresult* pResult);
/* Whether every stage exited in time with the code 0. */
ZRT_API bool zrtProcessPipelineSuccess(const zprocesspipelineresult* pResult);
ZRT_API void zrtProcessPipelineResultUnit(zprocesspipelineresult* pResult);

#endif
