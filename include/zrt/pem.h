/* PEM (RFC 7468): Base64 between "-----BEGIN label-----" and "-----END label-----".
 *
 * Text around the blocks is ignored, and lines may end in LF, CR LF or CR. A label is printable
 * ASCII in which spaces and hyphens stand singly and not at either end. Cursors and blocks are
 * views of the caller's text. Errors have the domain "zrt.pem". */
#ifndef ZRT_PEM_H
#define ZRT_PEM_H

#include "zrt/error.h"
#include "zrt/memory.h"

typedef enum zpemerror {
  ZPEM_ERROR_BOUNDARY = 1,
  ZPEM_ERROR_LABEL = 2,
  ZPEM_ERROR_BODY = 3,
  ZPEM_ERROR_NOT_FOUND = 4
} zpemerror;

typedef enum zpemresult { ZPEM_ERROR = -1, ZPEM_DONE = 0, ZPEM_BLOCK = 1 } zpemresult;

typedef struct zpemcursor {
  zstrview Text;
  size_t Offset; /* where the next search starts */
} zpemcursor;

typedef struct zpemblock {
  zstrview Label;
  zstrview Body; /* between the boundary lines; not examined until it is decoded */
  zstrview Raw;  /* with both boundary lines */
} zpemblock;

ZRT_API bool zrtPemInit(zpemcursor* pCursor, cstr sText, size_t iSize);
/* A failure changes neither the cursor nor the block. */
ZRT_API zpemresult zrtPemRead(zpemcursor* pCursor, zpemblock* pBlock);
/* The first block with the label, else NOT_FOUND. A malformed block before it fails the search. */
ZRT_API bool zrtPemFind(cstr sText, size_t iSize, cstr sLabel, zpemblock* pBlock);

/* `*pSize` gets the size of the result, also when it doesn't fit, which is a RANGE error. NULL with
 * a capacity of 0 asks for the size alone. The encoder needs room for a terminator too, and writes
 * lines of 64 characters that end in LF. */
ZRT_API bool zrtPemDecode(const zpemblock* pBlock, void* pOutput, size_t iCapacity, size_t* pSize);
ZRT_API bool zrtPemEncode(cstr sLabel, const void* pData, size_t iSize, char* sOutput,
                          size_t iCapacity, size_t* pSize);

/* The results are followed by a zero byte and freed with zrtFree. */
ZRT_API bytes zrtPemDecodeNew(const zpemblock* pBlock, size_t* pSize);
ZRT_API str zrtPemEncodeNew(cstr sLabel, const void* pData, size_t iSize);

#endif
