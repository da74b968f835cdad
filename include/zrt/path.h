/* Paths as text, and the directories that the system knows by name.
 *
 * Path text is bytes and is never decoded. Functions without a style work in the native one, which
 * is POSIX. A `str` result is new and freed with zrtFree. A view must hold no zero byte.
 *
 * Cleaning treats ".." as text, while the system resolves it after following links: where `link`
 * is a symbolic link, "link/../x" and its cleaned form "x" may name different files. */
#ifndef ZRT_PATH_H
#define ZRT_PATH_H

#include "zrt/error.h"

/* The codes of the error domain "zrt.path". */
typedef enum zpatherror {
  ZPATH_ERROR_FORMAT = 1,
  ZPATH_ERROR_OVERFLOW = 2,
  ZPATH_ERROR_ROOT = 3,
  ZPATH_ERROR_SYSTEM = 4
} zpatherror;

/* The Windows style reads both slashes as separators and writes backslashes. */
typedef enum zpathstyle { ZPATH_NATIVE = 0, ZPATH_POSIX = 1, ZPATH_WINDOWS = 2 } zpathstyle;

typedef enum zpathroot {
  ZPATH_ROOT_NONE = 0,
  ZPATH_ROOT_POSIX = 1,          /* /dir */
  ZPATH_ROOT_WINDOWS = 2,        /* \dir, rooted but not absolute */
  ZPATH_ROOT_DRIVE_RELATIVE = 3, /* D:dir, rooted but not absolute */
  ZPATH_ROOT_DRIVE = 4,          /* D:\dir */
  ZPATH_ROOT_UNC = 5,            /* \\server\share\dir */
  ZPATH_ROOT_DEVICE = 6          /* \\?\D:\dir and \\.\pipe */
} zpathroot;

typedef enum zpathflag {
  ZPATH_FLAG_ROOTED = 0x01,
  ZPATH_FLAG_ABSOLUTE = 0x02,
  ZPATH_FLAG_TRAILING_SEPARATOR = 0x04
} zpathflag;

/* ---- Taking paths apart ---- */

/* The views borrow the parsed text; a part that is missing is empty. */
typedef struct zpathparts {
  zstrview Root;
  zstrview Parent;
  zstrview Name; /* the last component */
  zstrview Stem; /* the name without Ext */
  zstrview Ext;  /* from the name's last dot on, unless that dot is its first byte */
  zpathroot RootKind;
  uint32 Flags; /* zpathflag */
} zpathparts;

ZRT_API bool zrtPathParse(zstrview tPath, zpathstyle eStyle, zpathparts* pParts);

/* Copies of one part each; an empty text where the path has none. */
ZRT_API str zrtPathName(cstr sPath);
ZRT_API str zrtPathStem(cstr sPath);
ZRT_API str zrtPathExt(cstr sPath);
ZRT_API str zrtPathParent(cstr sPath);

typedef enum zpathcomponentkind {
  ZPATH_COMPONENT_ROOT = 1,
  ZPATH_COMPONENT_CURRENT = 2,
  ZPATH_COMPONENT_PARENT = 3,
  ZPATH_COMPONENT_NORMAL = 4
} zpathcomponentkind;

typedef struct zpathcomponent {
  zstrview Text;
  zpathcomponentkind Kind;
} zpathcomponent;

/* Borrows the path and needs no clean-up. Only the two functions below write its fields. */
typedef struct zpathiter {
  zstrview Path;
  size_t Position;
  size_t RootSize;
  zpathstyle Style;
  uint32 State;
} zpathiter;

ZRT_API bool zrtPathIterInit(zpathiter* pIter, zstrview tPath, zpathstyle eStyle);
/* The root, then each component that is not empty. False without an error at the end. */
ZRT_API bool zrtPathNext(zpathiter* pIter, zpathcomponent* pComponent);

/* '/' between components, and ':' between the paths of a list. */
ZRT_API char zrtPathSep(void);
ZRT_API char zrtPathListSep(void);

ZRT_API bool zrtPathIsAbs(cstr sPath);
ZRT_API bool zrtPathIsRooted(cstr sPath);
/* Absolute, and nothing but the root. */
ZRT_API bool zrtPathIsRoot(cstr sPath);
/* Whether the text stays below whatever directory it is joined to: not empty, no root, no ".." that
 * leads out and, in the Windows style, no colon and no device name. Links are not looked at; a
 * zroot (zrt/file.h) confines those too. */
ZRT_API bool zrtPathIsLocal(zstrview tPath, zpathstyle eStyle);
/* For paths from requests: local, and free of control characters and backslashes. */
ZRT_API bool zrtPathIsLocalStrict(zstrview tPath);

/* ---- Names from outside, such as an archive's, that are harmless on every system ----
 *
 * A safe segment is not empty, has no control character and none of "*:/<>?\| in it, doesn't end in
 * a dot or a space, and is no Windows device such as "nul" or "COM1.txt". An unsafe name is an
 * answer, not an error. */

/* Valid UTF-8, and safe segments between single slashes. A directory's may end in a slash. */
ZRT_API ZRT_NODISCARD bool zrtPathIsSafeEntry(zstrview tPath, bool bDirectory);

#define ZPATH_SAFE_SEGMENT_STORAGE_SIZE 40

/* Checks one segment as its bytes arrive. It needs no clean-up. */
typedef union zpathsafesegment {
  uint64 Alignment;
  uint8 Storage[ZPATH_SAFE_SEGMENT_STORAGE_SIZE];
} zpathsafesegment;

ZRT_API void zrtPathSafeSegmentInit(zpathsafesegment* pSegment);
/* False from the first byte on that no safe segment holds. */
ZRT_API bool zrtPathSafeSegmentFeed(zpathsafesegment* pSegment, uint8 iByte);
ZRT_API ZRT_NODISCARD bool zrtPathSafeSegmentFinish(const zpathsafesegment* pSegment);

/* ---- Making paths ---- */

/* Drops ".", repeated and trailing separators, and each ".." with the component before it. What
 * comes to nothing is ".". Device paths are left as they are. */
ZRT_API str zrtPathClean(zstrview tPath, zpathstyle eStyle);
/* Joins and cleans. A rooted part starts over, though \dir keeps the volume before it. */
ZRT_API str zrtPathBuild(const zstrview* pParts, size_t iCount, zpathstyle eStyle);
ZRT_API str zrtPathJoin(cstr sLeft, cstr sRight);
/* The path's parent joined with `sName`. */
ZRT_API str zrtPathWithName(cstr sPath, cstr sName);
/* Replaces the extension, which may come with or without its dot; an empty one removes it. */
ZRT_API str zrtPathWithExt(cstr sPath, cstr sExt);
/* The way from the directory `tBase` to `tTarget`. Both must have the same root. */
ZRT_API str zrtPathRelative(zstrview tBase, zstrview tTarget, zpathstyle eStyle);

/* ---- Asking the system ---- */

/* The working directory, which all threads share. */
ZRT_API str zrtPathCwd(void);
ZRT_API bool zrtPathSetCwd(cstr sPath);
/* The path joined to the working directory, and cleaned. */
ZRT_API str zrtPathAbs(cstr sPath);
/* The absolute path of an existing object, with every link resolved. */
ZRT_API str zrtPathReal(cstr sPath);
/* zrtPathRelative after zrtPathAbs of both. */
ZRT_API str zrtPathRel(cstr sBase, cstr sTarget);
/* HOME or, when that is not set, the user's entry in the password database. */
ZRT_API str zrtPathHome(void);
/* TMPDIR, cleaned, or /tmp. */
ZRT_API str zrtPathTemp(void);
/* Where the executable was when the process started, and the directory that holds it. */
ZRT_API str zrtPathExecutable(void);
ZRT_API str zrtPathAppDir(void);

#endif
