/* Directory trees: walking, counting, copying, moving and removing them.
 *
 * Everything below the given path is reached through open directories, never by its path. So a
 * link that somebody swaps in meanwhile is not followed, unless links are to be followed. Each
 * level of depth takes a descriptor, and up to three in a copy. An entry that is removed meanwhile
 * is passed over. Statistics may be NULL unless they are the purpose, and are written on success.
 */
#ifndef ZRT_FILE_TREE_H
#define ZRT_FILE_TREE_H

#include "zrt/file.h"

/* ---- Walks: depth first, in the order in which the system lists a directory ---- */

/* The codes of the error domain "zrt.walk". */
typedef enum zwalkerror {
  ZWALK_ERROR_OPTIONS = 1,
  ZWALK_ERROR_CALLBACK = 2,
  ZWALK_ERROR_IDENTITY = 3,
  ZWALK_ERROR_OVERFLOW = 4
} zwalkerror;

typedef enum zwalkflag { ZWALK_FOLLOW_LINKS = 0x01, ZWALK_ONE_FILESYSTEM = 0x02 } zwalkflag;

/* A directory has an ENTER before its contents and a LEAVE after them; all else is one ITEM. */
typedef enum zwalkevent { ZWALK_ENTER = 1, ZWALK_ITEM = 2, ZWALK_LEAVE = 3 } zwalkevent;

typedef enum zwalkentryflag {
  ZWALK_ENTRY_UTF8 = 0x01,            /* the name is valid UTF-8 */
  ZWALK_ENTRY_LINK = 0x02,            /* followed or not */
  ZWALK_ENTRY_CYCLE = 0x04,           /* one of its own ancestors; not opened */
  ZWALK_ENTRY_CROSS_FILESYSTEM = 0x08 /* only with ONE_FILESYSTEM; not opened */
} zwalkentryflag;

/* Borrowed for one call. */
typedef struct zwalkentry {
  cstr Path; /* the walk's path as it was given, and the names below it */
  zstrview Parent;
  zstrview Name;
  zfileinfo Info; /* of its target, for a link that is followed */
  zwalkevent Event;
  uint32 Flags; /* zwalkentryflag */
  size_t Depth; /* 0 for the root */
} zwalkentry;

typedef enum zwalkcontrol {
  ZWALK_CONTINUE = 0,
  ZWALK_SKIP = 1, /* only for ENTER: go straight to its LEAVE */
  ZWALK_STOP = 2, /* end the walk as a success */
  ZWALK_ERROR = 3 /* fail with the current error */
} zwalkcontrol;

typedef enum zwalkerroraction {
  ZWALK_ERROR_ABORT = 0, /* fail with the procedure's own error, or else the one it was given */
  ZWALK_ERROR_SKIP = 1,
  ZWALK_ERROR_STOP = 2
} zwalkerroraction;

typedef zwalkcontrol (*zwalkproc)(const zwalkentry* pEntry, ptr pUserData);
/* Decides about a path that can't be examined or listed. It isn't asked about a lack of memory. */
typedef zwalkerroraction (*zwalkerrorproc)(cstr sPath, const zerror* pError, ptr pUserData);

typedef struct zwalkoptions {
  uint32 Flags;           /* zwalkflag (default none) */
  size_t MaxDepth;        /* a directory this deep is reported but not opened (default SIZE_MAX) */
  zwalkerrorproc OnError; /* (default NULL, with which every error fails the walk) */
} zwalkoptions;

/* The root counts too. A link that is followed counts as a link and as what it leads to. */
typedef struct zwalkstats {
  uint64 Items;
  uint64 Files;
  uint64 Directories;
  uint64 Links;
  uint64 Others;
  uint64 Bytes; /* of the regular files */
  bool Stopped;
} zwalkstats;

/* Fills in the defaults named above, which NULL options mean as well. */
ZRT_API void zrtWalkOptionsInit(zwalkoptions* pOptions);
/* The path need not be a directory. Without a procedure the walk only counts. */
ZRT_API bool zrtFileWalk(cstr sPath, const zwalkoptions* pOptions, zwalkproc procVisit,
                         ptr pUserData, zwalkstats* pStats);

/* ---- Whole trees. The path is that of a directory, not of a link to one. ---- */

/* The codes of the error domain "zrt.tree". */
typedef enum ztreeerror {
  ZTREE_ERROR_OPTIONS = 1,
  ZTREE_ERROR_SOURCE = 2,
  ZTREE_ERROR_TARGET = 3,
  ZTREE_ERROR_DESCENDANT = 4,
  ZTREE_ERROR_LINK_CYCLE = 5,
  ZTREE_ERROR_SPECIAL = 6,
  ZTREE_ERROR_ROOT = 7
} ztreeerror;

/* Without `bRecursive`, the directory and its own entries. */
ZRT_API bool zrtDirStats(cstr sPath, bool bRecursive, zwalkstats* pStats);
ZRT_API bool zrtDirSize(cstr sPath, bool bRecursive, uint64* pBytes);

/* Without any, the target must be missing, links stay links, and a FIFO, socket or device fails the
 * copy. Copies have new times, and the mode of their source less the umask. */
typedef enum ztreecopyflag {
  ZTREE_COPY_MERGE = 0x01,          /* the target may be an existing directory */
  ZTREE_COPY_REPLACE = 0x02,        /* with MERGE: whatever is in the way is replaced */
  ZTREE_COPY_FOLLOW_LINKS = 0x04,   /* the source itself may be a link then */
  ZTREE_COPY_SKIP_LINKS = 0x08,     /* not with FOLLOW_LINKS */
  ZTREE_COPY_ONE_FILESYSTEM = 0x10, /* a mount point becomes an empty directory */
  ZTREE_COPY_SKIP_SPECIAL = 0x20,
  ZTREE_COPY_METADATA = 0x40 /* times and exact modes, but no file's set-user-ID or set-group-ID */
} ztreecopyflag;

typedef struct ztreecopyoptions {
  uint32 Flags; /* ztreecopyflag (default none) */
} ztreecopyoptions;

ZRT_API void zrtTreeCopyOptionsInit(ztreecopyoptions* pOptions);
/* A new target appears whole or not at all, by way of ".zrt-tree-<16 digits>.tmp" beside it. A
 * merge that fails keeps what it has copied. A copy that would write into its source, or replace
 * it, fails with ZTREE_ERROR_DESCENDANT. The statistics are the source's. */
ZRT_API bool zrtFileTreeCopy(cstr sSource, cstr sTarget, const ztreecopyoptions* pOptions,
                             zwalkstats* pStats);
/* `bReplace` stands for MERGE and REPLACE. */
ZRT_API bool zrtDirCopy(cstr sSource, cstr sTarget, bool bReplace);
/* A rename where the target is missing and on the same file system. Otherwise a copy that keeps
 * modes, times and, where permitted, owners; the source is removed once all of it is on disk. */
ZRT_API bool zrtDirMove(cstr sSource, cstr sTarget, bool bReplace);

/* Stops at the first failure, and refuses "/" under any name. Links are removed, not followed. */
ZRT_API bool zrtFileTreeRemove(cstr sPath, bool bKeepRoot, zwalkstats* pStats);
ZRT_API bool zrtDirRemoveAll(cstr sPath);
/* Keeps the directory itself. */
ZRT_API bool zrtDirClean(cstr sPath);
/* zrtDirClean, or zrtDirCreateAll if the path is missing. */
ZRT_API bool zrtDirEnsureEmpty(cstr sPath);
/* zrtDirRemoveAll, zrtLinkDelete or zrtFileDelete, as the type says. */
ZRT_API bool zrtPathRemoveAny(cstr sPath, zfiletype eType);

#endif
