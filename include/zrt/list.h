/* A doubly linked list of nodes that the caller embeds in its own records. It never allocates.
 *
 * Every node knows its list, so a node that is linked twice or handed to the wrong list is refused,
 * and a failed call changes nothing. Only Validate and Clear walk the list; all else takes constant
 * time. Nodes point to the list, so it must not be moved. Lists are not synchronised. */
#ifndef ZRT_LIST_H
#define ZRT_LIST_H

#include "zrt/error.h"

/* The codes of the domain "zrt.list". */
typedef enum zlisterror {
  ZLIST_ERROR_ARGUMENT = 1,
  ZLIST_ERROR_STATE = 2,
  ZLIST_ERROR_RANGE = 3,
  ZLIST_ERROR_MODIFIED = 4
} zlisterror;

/* The fields of nodes and lists may be read. */
typedef struct zlistnode {
  struct zlistnode* Prev;
  struct zlistnode* Next;
  struct zlist* Owner;
} zlistnode;

typedef struct zlist {
  zlistnode* First;
  zlistnode* Last;
  size_t Count;
  uint64 Version;
  uint32 State;
} zlist;

typedef struct zlistiter {
  zlist* List; /* NULL once it has ended */
  zlistnode* Next;
  zlistnode* Current;
  uint64 Version;
  bool Reverse;
} zlistiter;

/* clang-format off */
#define ZRT_LIST_NODE_INIT {NULL, NULL, NULL}
#define ZRT_LIST_INIT {NULL, NULL, 0, 0, 1}
/* clang-format on */

/* The record of which `pMember` is the field `Member`. */
#define ZRT_CONTAINER_OF(pMember, Type, Member) ((Type*)((char*)(pMember)-offsetof(Type, Member)))

/* For a list without nodes and a node in no list. A node that leaves its list is ready again. */
ZRT_API bool zrtListInit(zlist* pList);
ZRT_API bool zrtListNodeInit(zlistnode* pNode);
/* Whether the list is initialised. Sets no error. */
ZRT_API bool zrtListReady(const zlist* pList);
/* Checks every link. */
ZRT_API ZRT_NODISCARD bool zrtListValidate(const zlist* pList);

/* A list that is refused counts as empty. */
ZRT_API bool zrtListEmpty(const zlist* pList);
ZRT_API size_t zrtListCount(const zlist* pList);
ZRT_API zlistnode* zrtListFirst(const zlist* pList);
ZRT_API zlistnode* zrtListLast(const zlist* pList);
ZRT_API bool zrtListContains(const zlist* pList, const zlistnode* pNode);

ZRT_API zlistnode* zrtListPrev(const zlistnode* pNode);
ZRT_API zlistnode* zrtListNext(const zlistnode* pNode);
ZRT_API zlist* zrtListOwner(const zlistnode* pNode);
ZRT_API bool zrtListLinked(const zlistnode* pNode);

ZRT_API bool zrtListPushFront(zlist* pList, zlistnode* pNode);
ZRT_API bool zrtListPushBack(zlist* pList, zlistnode* pNode);
ZRT_API bool zrtListInsertBefore(zlist* pList, zlistnode* pPosition, zlistnode* pNode);
ZRT_API bool zrtListInsertAfter(zlist* pList, zlistnode* pPosition, zlistnode* pNode);
ZRT_API bool zrtListMoveFront(zlist* pList, zlistnode* pNode);
ZRT_API bool zrtListMoveBack(zlist* pList, zlistnode* pNode);

ZRT_API bool zrtListRemove(zlist* pList, zlistnode* pNode);
/* NULL without an error when the list is empty. */
ZRT_API zlistnode* zrtListPopFront(zlist* pList);
ZRT_API zlistnode* zrtListPopBack(zlist* pList);
ZRT_API bool zrtListClear(zlist* pList);

/* Next returns NULL at the end. IterRemove unlinks the node that it returned last; after any other
 * change to the list it ends with ZLIST_ERROR_MODIFIED. End is optional. */
ZRT_API bool zrtListIterBegin(zlist* pList, zlistiter* pIterator);
ZRT_API bool zrtListIterRBegin(zlist* pList, zlistiter* pIterator);
ZRT_API zlistnode* zrtListIterNext(zlistiter* pIterator);
ZRT_API bool zrtListIterRemove(zlistiter* pIterator);
ZRT_API void zrtListIterEnd(zlistiter* pIterator);

#endif
