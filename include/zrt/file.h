/* Files, directories, links, and roots that confine paths to a directory.
 *
 * Paths go to the system as they are given; they may not be NULL or empty. A `str` or `bytes`
 * result is new and freed with zrtFree. A mode is up to 07777, and when something is created the
 * umask is taken from it. A failure of the system carries errno as its system code. */
#ifndef ZRT_FILE_H
#define ZRT_FILE_H

#include "zrt/charset.h"
#include "zrt/io.h"
#include "zrt/path.h"
#include "zrt/time.h"

/* The codes of the error domain "zrt.file". */
typedef enum zfileerror {
  ZFILE_ERROR_OPEN = 1,
  ZFILE_ERROR_READ = 2,
  ZFILE_ERROR_WRITE = 3,
  ZFILE_ERROR_SEEK = 4,
  ZFILE_ERROR_STAT = 5,
  ZFILE_ERROR_RESIZE = 6,
  ZFILE_ERROR_SYNC = 7,
  ZFILE_ERROR_CLOSE = 8,
  ZFILE_ERROR_EOF = 9,
  ZFILE_ERROR_COPY = 10,
  ZFILE_ERROR_MOVE = 11,
  ZFILE_ERROR_DELETE = 12,
  ZFILE_ERROR_TEMP = 13,
  ZFILE_ERROR_METADATA = 14,
  ZFILE_ERROR_TOUCH = 15,
  ZFILE_ERROR_TEXT = 16,
  ZFILE_ERROR_LIMIT = 17,
  ZFILE_ERROR_LOCK = 18,
  ZFILE_ERROR_MAP = 19
} zfileerror;

/* ---- Metadata ---- */

typedef enum zfiletype {
  ZFILE_TYPE_NONE = 0,
  ZFILE_TYPE_FILE = 1,
  ZFILE_TYPE_DIRECTORY = 2,
  ZFILE_TYPE_LINK = 3,
  ZFILE_TYPE_FIFO = 4,
  ZFILE_TYPE_SOCKET = 5,
  ZFILE_TYPE_DEVICE = 6,
  ZFILE_TYPE_OTHER = 7
} zfiletype;

typedef enum zfileinfoflag {
  ZFILE_INFO_SIZE = 0x0001,
  ZFILE_INFO_MODE = 0x0002,
  ZFILE_INFO_ACCESS_TIME = 0x0004,
  ZFILE_INFO_MODIFY_TIME = 0x0008,
  ZFILE_INFO_CREATE_TIME = 0x0010, /* only on file systems that record it */
  ZFILE_INFO_CHANGE_TIME = 0x0020,
  ZFILE_INFO_IDENTITY = 0x0040, /* Device and Identity */
  ZFILE_INFO_LINK_COUNT = 0x0080
} zfileinfoflag;

typedef struct zfileinfo {
  zfiletype Type;
  uint32 Available;  /* zfileinfoflag: the fields below that are known */
  uint32 Mode;       /* the twelve permission bits */
  uint32 Attributes; /* always 0 on Linux */
  uint64 Size;
  uint64 Device;
  uint64 Identity; /* the inode */
  uint64 LinkCount;
  ztime Accessed;
  ztime Modified;
  ztime Created;
  ztime Changed;
} zfileinfo;

/* `bFollow` says whether a link at the end of the path stands for its target. */
ZRT_API bool zrtPathStat(cstr sPath, bool bFollow, zfileinfo* pInfo);
/* Without `bReport` a failure sets no error. */
ZRT_API bool zrtPathStatEx(cstr sPath, bool bFollow, zfileinfo* pInfo, bool bReport);
/* A missing path is a success with `*pExists` false. */
ZRT_API bool zrtPathStatOrMissing(cstr sPath, bool bFollow, bool* pExists, zfileinfo* pInfo);

/* These set no error. A dangling link exists as a path; DirExists and FileExists follow links. */
ZRT_API bool zrtPathExists(cstr sPath);
ZRT_API bool zrtDirExists(cstr sPath);
ZRT_API bool zrtFileExists(cstr sPath);

/* One of the times may be NULL and then stays as it is. */
ZRT_API bool zrtPathSetTimes(cstr sPath, bool bFollow, const ztime* pAccessed,
                             const ztime* pModified);
/* A link has no mode of its own: without `bFollow` it fails as unsupported. */
ZRT_API bool zrtPathSetMode(cstr sPath, bool bFollow, uint32 iMode);
/* Fails as unsupported: Linux has no attribute word. */
ZRT_API bool zrtPathSetAttributes(cstr sPath, uint32 iAttributes);
/* Renames a file, link or directory within one file system, and commits the new name to disk. Two
 * hard links to one file both stay. */
ZRT_API bool zrtPathRename(cstr sSource, cstr sTarget, bool bReplace);

/* ---- Open files ----
 *
 * Nothing is buffered. Threads may share a file and with it its cursor; only closing must not
 * overlap another call. */

typedef struct zfile zfile;

/* READ or WRITE is required. CREATE, TRUNCATE, APPEND, EXCLUSIVE and SYNC need WRITE. */
typedef enum zfileflag {
  ZFILE_READ = 0x0001,
  ZFILE_WRITE = 0x0002,
  ZFILE_CREATE = 0x0004,
  ZFILE_TRUNCATE = 0x0008,
  ZFILE_APPEND = 0x0010,    /* every write goes to the end; not with ASYNC */
  ZFILE_EXCLUSIVE = 0x0020, /* with CREATE: fail when the path exists */
  ZFILE_NOFOLLOW = 0x0040,  /* fail when the path is a link */
  ZFILE_SYNC = 0x0080,      /* a write returns once it is on disk */
  ZFILE_ASYNC = 0x0100      /* for asynchronous I/O; refuses the transfers, resize and flush here */
} zfileflag;

/* Accepted and without effect: on Linux an open file locks nobody out. */
typedef enum zfileshare {
  ZFILE_SHARE_READ = 0x01,
  ZFILE_SHARE_WRITE = 0x02,
  ZFILE_SHARE_DELETE = 0x04,
  ZFILE_SHARE_ALL = 0x07
} zfileshare;

typedef struct zfileoptions {
  uint32 Flags; /* zfileflag (default READ) */
  uint32 Mode;  /* of a file that is created (default 0666) */
  uint32 Share; /* zfileshare (default ALL) */
} zfileoptions;

/* Fills in the defaults named above, which NULL options mean as well. */
ZRT_API void zrtFileOptionsInit(zfileoptions* pOptions);
/* Directories are refused. */
ZRT_API zfile* zrtFileOpen(cstr sPath, const zfileoptions* pOptions);
ZRT_API zfile* zrtOpen(cstr sPath, uint32 iFlags);
/* The file is gone even when this fails. */
ZRT_API bool zrtClose(zfile* pFile);

/* One transfer, which may be short; reading 0 bytes means the end. The counts may be NULL. */
ZRT_API bool zrtRead(zfile* pFile, ptr pBuffer, size_t iSize, size_t* pRead);
ZRT_API bool zrtWrite(zfile* pFile, const void* pData, size_t iSize, size_t* pWritten);
/* All of it or a failure, after which the count tells how much was transferred. */
ZRT_API bool zrtReadFull(zfile* pFile, ptr pBuffer, size_t iSize, size_t* pRead);
ZRT_API bool zrtWriteFull(zfile* pFile, const void* pData, size_t iSize, size_t* pWritten);
/* The same at an offset, leaving the cursor alone. An APPEND file can't be written this way. */
ZRT_API bool zrtReadAt(zfile* pFile, uint64 iOffset, ptr pBuffer, size_t iSize, size_t* pRead);
ZRT_API bool zrtWriteAt(zfile* pFile, uint64 iOffset, const void* pData, size_t iSize,
                        size_t* pWritten);
ZRT_API bool zrtReadAtFull(zfile* pFile, uint64 iOffset, ptr pBuffer, size_t iSize, size_t* pRead);
ZRT_API bool zrtWriteAtFull(zfile* pFile, uint64 iOffset, const void* pData, size_t iSize,
                            size_t* pWritten);

/* `pPosition` may be NULL when seeking. */
ZRT_API bool zrtSeek(zfile* pFile, int64 iOffset, zseek eOrigin, uint64* pPosition);
ZRT_API bool zrtTell(zfile* pFile, uint64* pPosition);
ZRT_API bool zrtFileSize(zfile* pFile, uint64* pSize);
/* Cuts the file or extends it with zeros. The cursor stays, even beyond the end. */
ZRT_API bool zrtFileResize(zfile* pFile, uint64 iSize);
/* Returns once what was written is on disk. */
ZRT_API bool zrtFlush(zfile* pFile);
ZRT_API bool zrtFileStat(zfile* pFile, zfileinfo* pInfo);
ZRT_API uint32 zrtFileFlags(const zfile* pFile);
/* The descriptor, which stays the file's; -1 for NULL. */
ZRT_API intptr_t zrtFileNative(const zfile* pFile);

/* ---- Locks ----
 *
 * They are advisory: they keep out other locks, not reads or writes. A lock belongs to the open
 * file and ends with it at the latest. Only shared locks may overlap, also on one open file, so
 * whoever waits for a range that he holds himself waits for ever. */

/* SHARED needs a file that is open for reading, EXCLUSIVE one for writing. */
typedef enum zfilelock { ZFILE_LOCK_SHARED = 1, ZFILE_LOCK_EXCLUSIVE = 2 } zfilelock;

/* A size of 0 reaches as far as the file may ever grow. Without `bWait`, ZERR_AGAIN when the range
 * is taken. */
ZRT_API ZRT_NODISCARD bool zrtFileLockRange(zfile* pFile, zfilelock eMode, uint64 iOffset,
                                            uint64 iSize, bool bWait);
/* Exactly a range that was locked. */
ZRT_API bool zrtFileUnlockRange(zfile* pFile, uint64 iOffset, uint64 iSize);
/* The same for the offset 0 and the size 0. */
ZRT_API ZRT_NODISCARD bool zrtFileLock(zfile* pFile, zfilelock eMode, bool bWait);
ZRT_API bool zrtFileUnlock(zfile* pFile);

/* ---- Maps ----
 *
 * Touching a part of a map that somebody has since cut off the file raises SIGBUS, which ends the
 * server. Map only files that nobody shortens. */

typedef struct zfilemap zfilemap;

/* READ is required, and may come with one of the others. */
typedef enum zfilemapflag {
  ZFILE_MAP_READ = 0x01,
  ZFILE_MAP_WRITE = 0x02, /* changes reach the file, which is open for writing but not APPEND */
  ZFILE_MAP_COPY = 0x04   /* changes stay in this map */
} zfilemapflag;

/* Any range within the file; a size of 0 reaches to its end. The map may outlive the open file. */
ZRT_API zfilemap* zrtFileMap(zfile* pFile, uint64 iOffset, size_t iSize, uint32 iFlags);
/* NULL without an error for an empty map. */
ZRT_API ptr zrtFileMapData(const zfilemap* pMap);
ZRT_API size_t zrtFileMapSize(const zfilemap* pMap);
/* Returns once that part of a WRITE map is on disk. A size of 0 reaches to its end. */
ZRT_API bool zrtFileMapFlush(zfilemap* pMap, size_t iOffset, size_t iSize);
/* The map is gone even when this fails. */
ZRT_API bool zrtFileUnmap(zfilemap* pMap);

/* ---- Files as readers and writers (zrt/io.h). Flushing a writer is zrtFlush. ---- */

/* These borrow the file, which must outlive them. */
ZRT_API zreader* zrtReaderFromFile(zfile* pFile);
ZRT_API zwriter* zrtWriterFromFile(zfile* pFile);
/* These will close the file. On success `*ppFile` becomes NULL. */
ZRT_API zreader* zrtReaderTakeFile(zfile** ppFile);
ZRT_API zwriter* zrtWriterTakeFile(zfile** ppFile);
ZRT_API zreader* zrtReaderOpen(cstr sPath);
/* Both create a missing file. The first empties an existing one. */
ZRT_API zwriter* zrtWriterOpen(cstr sPath);
ZRT_API zwriter* zrtWriterOpenAppend(cstr sPath);

/* ---- Whole files ---- */

/* The content, followed by a zero byte that `*pSize` doesn't count. `pSize` may be NULL. */
ZRT_API bytes zrtFileReadAll(cstr sPath, size_t* pSize);
ZRT_API bytes zrtFileReadAllLimit(cstr sPath, size_t iLimit, size_t* pSize);

/* Both create a missing file. Concurrent appenders don't overwrite each other. */
ZRT_API bool zrtFileWriteAll(cstr sPath, zbytesview tData);
ZRT_API bool zrtFileAppend(cstr sPath, zbytesview tData);
ZRT_API bool zrtFileWriteAllFlags(cstr sPath, zbytesview tData, uint32 iFlags);
/* Replaces or creates a regular file so that it holds the old or the new content whenever the
 * process or the machine stops. A replaced file keeps its mode and, where permitted, its owner. The
 * data goes through ".zrt-write-<16 digits>.tmp" beside it, which only a crash leaves behind. */
ZRT_API bool zrtFileWriteAtomic(cstr sPath, zbytesview tData);

/* The content as UTF-8 without a byte-order mark. ZENCODING_UNKNOWN goes by the mark or guesses;
 * a mark that contradicts a given encoding is an error. The limit counts the file's bytes. */
ZRT_API str zrtFileReadText(cstr sPath, zencoding eEncoding, zutfpolicy ePolicy, size_t* pSize);
ZRT_API str zrtFileReadTextLimit(cstr sPath, zencoding eEncoding, zutfpolicy ePolicy, size_t iLimit,
                                 size_t* pSize);
/* zrtFileWriteAll and zrtFileWriteAtomic of UTF-8 text, stored in the given encoding. */
ZRT_API bool zrtFileWriteText(cstr sPath, zstrview tText, zencoding eEncoding, zutfpolicy ePolicy,
                              bool bWriteBom);
ZRT_API bool zrtFileWriteTextAtomic(cstr sPath, zstrview tText, zencoding eEncoding,
                                    zutfpolicy ePolicy, bool bWriteBom);

/* Source and target must be regular files, not links. The target appears whole or not at all. A
 * copy has the source's mode less the umask, and new times; a move keeps both, and works across
 * file systems too. */
ZRT_API bool zrtFileCopy(cstr sSource, cstr sTarget, bool bReplace);
ZRT_API bool zrtFileMove(cstr sSource, cstr sTarget, bool bReplace);
/* Deletes anything but a directory. */
ZRT_API bool zrtFileDelete(cstr sPath);
/* Creates an empty file, or sets the times of an existing one to now. */
ZRT_API bool zrtFileTouch(cstr sPath);
/* zrtFileResize of an existing file. */
ZRT_API bool zrtFileSetSize(cstr sPath, uint64 iSize);

/* Creates a file of mode 0600 named prefix, 16 random digits, suffix, and opens it for reading and
 * writing. NULL stands for zrtPathTemp, ".zrt-" and ".tmp". The caller deletes the file and frees
 * `*psPath`. Prefix and suffix hold no control character and none of "*:/<>?\| and the suffix
 * doesn't end in a dot or a space. */
ZRT_API zfile* zrtFileTemp(cstr sDirectory, cstr sPrefix, cstr sSuffix, str* psPath);

/* ---- Directories ---- */

/* The codes of the error domain "zrt.dir". */
typedef enum zdirerror {
  ZDIR_ERROR_OPEN = 1,
  ZDIR_ERROR_NEXT = 2,
  ZDIR_ERROR_CLOSE = 3,
  ZDIR_ERROR_CREATE = 4,
  ZDIR_ERROR_REMOVE = 5,
  ZDIR_ERROR_ROOTS = 6,
  ZDIR_ERROR_ENTRY = 7,
  ZDIR_ERROR_TEMP = 8
} zdirerror;

/* A listing, for one thread at a time. */
typedef struct zdir zdir;

typedef enum zdirflag {
  ZDIR_STAT = 0x01,         /* all metadata, not only type, size and three times */
  ZDIR_FOLLOW_LINKS = 0x02, /* with STAT: that of a link's target */
  ZDIR_INCLUDE_DOTS = 0x04  /* also "." and ".." */
} zdirflag;

typedef enum zdirnext { ZDIR_NEXT_ERROR = -1, ZDIR_NEXT_END = 0, ZDIR_NEXT_ITEM = 1 } zdirnext;

typedef enum zdirentryflag { ZDIR_ENTRY_UTF8 = 0x01 /* the name is valid UTF-8 */ } zdirentryflag;

typedef struct zdirentry {
  zstrview Name; /* zero-terminated; borrowed until the next call on the listing */
  zfileinfo Info;
  uint32 Flags; /* zdirentryflag */
} zdirentry;

ZRT_API zdir* zrtDirOpen(cstr sPath, uint32 iFlags);
/* Entries come unsorted; one that is removed meanwhile is skipped. After an error the listing can
 * only be closed. */
ZRT_API zdirnext zrtDirNext(zdir* pDir, zdirentry* pEntry);
/* The listing is gone even when this fails. */
ZRT_API bool zrtDirClose(zdir* pDir);
/* The path that was opened, borrowed. */
ZRT_API cstr zrtDirPath(const zdir* pDir);
ZRT_API str zrtDirEntryPath(const zdir* pDir, const zdirentry* pEntry);

/* One directory, of mode 0777 unless one is given. */
ZRT_API bool zrtDirCreate(cstr sPath);
ZRT_API bool zrtDirCreateMode(cstr sPath, uint32 iMode);
ZRT_API bool zrtDirCreateEx(cstr sPath, bool bExistingIsSuccess);
/* Every missing directory of the path. A failure leaves those already made. */
ZRT_API bool zrtDirCreateAll(cstr sPath);
ZRT_API bool zrtDirCreateAllMode(cstr sPath, uint32 iMode);
/* Only an empty one. */
ZRT_API bool zrtDirRemove(cstr sPath);
ZRT_API bool zrtDirEmpty(cstr sPath, bool* pEmpty);
/* Like zrtFileTemp: mode 0700, and ".zrt-dir-" and no suffix by default. Returns the path. */
ZRT_API str zrtDirTemp(cstr sDirectory, cstr sPrefix, cstr sSuffix);

typedef struct zdirroots {
  str* Items;
  size_t Count;
} zdirroots;

/* The tops of the system's directory trees: on Linux only "/". */
ZRT_API bool zrtDirRoots(zdirroots* pRoots);
ZRT_API void zrtDirRootsFree(zdirroots* pRoots);

/* ---- Links and FIFOs ---- */

/* The codes of the error domains "zrt.link" and "zrt.fifo". */
typedef enum zlinkerror {
  ZLINK_ERROR_CREATE = 1,
  ZLINK_ERROR_READ = 2,
  ZLINK_ERROR_DELETE = 3,
  ZLINK_ERROR_FORMAT = 4
} zlinkerror;
typedef enum zfifoerror { ZFIFO_ERROR_CREATE = 1 } zfifoerror;

/* A symbolic link that stores `sTarget` as it is. `bDirectory` makes no difference on Linux. */
ZRT_API bool zrtLinkCreate(cstr sTarget, cstr sLink, bool bDirectory);
ZRT_API bool zrtLinkHard(cstr sExisting, cstr sLink);
/* The stored target of a symbolic link. */
ZRT_API str zrtLinkRead(cstr sLink);
/* The same for a descriptor of the link itself. `bSubstitute` makes no difference on Linux. */
ZRT_API str zrtLinkReadHandle(intptr_t iHandle, bool bSubstitute);
/* Deletes a symbolic link, never its target, and refuses anything else. */
ZRT_API bool zrtLinkDelete(cstr sLink);
ZRT_API bool zrtFifoCreate(cstr sPath, uint32 iMode);

/* ---- Roots ----
 *
 * A root holds a directory open and resolves relative paths inside it. Neither "..", nor an
 * absolute path, nor a symbolic link leads out: each fails with ZERR_PERMISSION and
 * ZROOT_ERROR_ESCAPE. A path may pass through 8 links and take 255 steps. Threads may share a root;
 * only closing must not overlap another call. */

/* The codes of the error domain "zrt.root". */
typedef enum zrooterror {
  ZROOT_ERROR_OPEN = 1,
  ZROOT_ERROR_CLOSE = 2,
  ZROOT_ERROR_RESOLVE = 3,
  ZROOT_ERROR_ESCAPE = 4,
  ZROOT_ERROR_LIMIT = 5,
  ZROOT_ERROR_FILE = 6,
  ZROOT_ERROR_STAT = 7,
  ZROOT_ERROR_CREATE = 8,
  ZROOT_ERROR_REMOVE = 9,
  ZROOT_ERROR_LINK = 10
} zrooterror;

typedef struct zroot zroot;

/* This path itself is trusted and may hold links. */
ZRT_API zroot* zrtRootOpen(cstr sPath);
/* A root for a directory inside another, which it may outlive. */
ZRT_API zroot* zrtRootOpenIn(zroot* pRoot, cstr sPath);
/* The root is gone even when this fails. */
ZRT_API bool zrtRootClose(zroot* pRoot);
/* The path that it was opened by, borrowed; good for messages only. */
ZRT_API cstr zrtRootPath(const zroot* pRoot);
/* The directory's descriptor, which stays the root's; -1 for NULL. */
ZRT_API intptr_t zrtRootNative(const zroot* pRoot);

ZRT_API zfile* zrtRootFileOpen(zroot* pRoot, cstr sPath, const zfileoptions* pOptions);
/* Opens a regular file for reading and never waits on a FIFO. A FIFO, a device, and a NULL or empty
 * root or path give NULL without an error. */
ZRT_API zfile* zrtRootFileOpenRegular(zroot* pRoot, cstr sPath, zfileinfo* pInfo);
ZRT_API bool zrtRootStat(zroot* pRoot, cstr sPath, bool bFollow, zfileinfo* pInfo);
ZRT_API bool zrtRootSetMode(zroot* pRoot, cstr sPath, bool bFollow, uint32 iMode);
ZRT_API bool zrtRootDirCreate(zroot* pRoot, cstr sPath, uint32 iMode);
/* Removes a file, a link itself, or an empty directory. */
ZRT_API bool zrtRootRemove(zroot* pRoot, cstr sPath);
ZRT_API str zrtRootLinkRead(zroot* pRoot, cstr sPath);
/* The target is stored as it is and checked only when a root follows the link. */
ZRT_API bool zrtRootLinkCreate(zroot* pRoot, cstr sTarget, cstr sLink, bool bDirectory);
/* A second name for a regular file. */
ZRT_API bool zrtRootLinkHard(zroot* pRoot, cstr sExisting, cstr sLink);
ZRT_API bool zrtRootFifoCreate(zroot* pRoot, cstr sPath, uint32 iMode);

#endif
