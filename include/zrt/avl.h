/* Balanced search trees with unique keys: one of nodes that the caller embeds in its own records,
 * and one that stores items itself.
 *
 * A missing key is a result (NULL or false) and no error, and a failed call changes nothing.
 * LowerBound finds the first entry that is not before the key, UpperBound the first after it. Visit
 * ascends and returns the number of calls. IterFrom ascends from the lower bound, and IterRFrom
 * descends from the last entry that is not after the key. IterNext returns NULL at the end; once an
 * entry has been added or removed it ends with a STATE error. An iterator owns nothing, so IterEnd
 * is optional. Trees are not synchronised, but lookups and iterators write nothing to them. */
#ifndef ZRT_AVL_H
#define ZRT_AVL_H

#include "zrt/pool.h"

#define ZRT_AVL_HEIGHT_MAX 96u

/* ---- Trees of the caller's nodes, which never allocate ---- */

/* All zeros while it is in no tree. */
typedef struct zavlnode {
  struct zavlnode* Left;
  struct zavlnode* Right;
  uint8 Height;
} zavlnode;

typedef struct zavl {
  zavlnode* Root;
  size_t Count;
  uint64 Version;
} zavl;

typedef struct zavliter {
  const zavl* Tree;
  zavlnode* Path[ZRT_AVL_HEIGHT_MAX];
  size_t Depth;
  uint64 Version;
  bool Reverse;
  bool Active;
} zavliter;

/* Negative when the key comes before the node, 0 when it is the node's, else positive. */
typedef int (*zavlcompare)(const void* pKey, const zavlnode* pNode, ptr pUserData);
/* False stops the visit. */
typedef bool (*zavlvisitor)(zavlnode* pNode, ptr pUserData);

ZRT_API void zrtAVLNodeInit(zavlnode* pNode);
ZRT_API bool zrtAVLInit(zavl* pTree);
/* Forgets the nodes without touching them, so they need zrtAVLNodeInit before their next use. */
ZRT_API void zrtAVLClear(zavl* pTree);

/* Returns `pNode`, or the node that has the key already. `pNew` may be NULL. */
ZRT_API zavlnode* zrtAVLInsert(zavl* pTree, zavlnode* pNode, const void* pKey, zavlcompare pCompare,
                               ptr pUserData, bool* pNew);
/* Returns the node, zeroed. */
ZRT_API zavlnode* zrtAVLRemove(zavl* pTree, const void* pKey, zavlcompare pCompare, ptr pUserData);

ZRT_API zavlnode* zrtAVLFind(const zavl* pTree, const void* pKey, zavlcompare pCompare,
                             ptr pUserData);
ZRT_API zavlnode* zrtAVLLowerBound(const zavl* pTree, const void* pKey, zavlcompare pCompare,
                                   ptr pUserData);
ZRT_API zavlnode* zrtAVLUpperBound(const zavl* pTree, const void* pKey, zavlcompare pCompare,
                                   ptr pUserData);
ZRT_API zavlnode* zrtAVLFirst(const zavl* pTree);
ZRT_API zavlnode* zrtAVLLast(const zavl* pTree);

/* A visitor that changes the tree ends the visit with a STATE error. */
ZRT_API size_t zrtAVLVisit(const zavl* pTree, zavlvisitor pVisitor, ptr pUserData);

ZRT_API bool zrtAVLIterBegin(const zavl* pTree, zavliter* pIterator);
ZRT_API bool zrtAVLIterRBegin(const zavl* pTree, zavliter* pIterator);
ZRT_API bool zrtAVLIterFrom(const zavl* pTree, const void* pKey, zavlcompare pCompare,
                            ptr pUserData, zavliter* pIterator);
ZRT_API bool zrtAVLIterRFrom(const zavl* pTree, const void* pKey, zavlcompare pCompare,
                             ptr pUserData, zavliter* pIterator);
ZRT_API zavlnode* zrtAVLIterNext(zavliter* pIterator);
ZRT_API void zrtAVLIterEnd(zavliter* pIterator);

/* ---- Trees that store items of one size ----
 *
 * An item stays where it is until it is removed, and the record must not be moved. Inside the drop
 * callback every use of the tree is a STATE error; a visitor may query it. */

typedef int (*zavltreecompare)(const void* pKey, const void* pItem, ptr pUserData);
/* Releases what an item owns. */
typedef void (*zavltreedrop)(ptr pItem, ptr pUserData);
/* May change the item except for its key. False stops the visit. */
typedef bool (*zavltreevisitor)(ptr pItem, ptr pUserData);

typedef struct zavltree {
  zavl Base;
  zpool Pool;
  size_t ItemSize;
  size_t ItemOffset;
  size_t Alignment;
  zavltreecompare Compare;
  zavltreedrop Drop;
  ptr UserData; /* for both callbacks */
  uint32 Flags;
} zavltree;

typedef struct zavltreeiter {
  zavltree* Tree;
  zavliter Base;
} zavltreeiter;

/* Init allocates nothing. Unless given, the alignment of the items (a power of two) is 16. */
ZRT_API bool zrtAVLTreeInit(zavltree* pTree, size_t iItemSize, zavltreecompare pCompare,
                            ptr pUserData);
ZRT_API bool zrtAVLTreeInitAligned(zavltree* pTree, size_t iItemSize, size_t iAlignment,
                                   zavltreecompare pCompare, ptr pUserData);
ZRT_API zavltree* zrtAVLTreeCreate(size_t iItemSize, zavltreecompare pCompare, ptr pUserData);
ZRT_API zavltree* zrtAVLTreeCreateAligned(size_t iItemSize, size_t iAlignment,
                                          zavltreecompare pCompare, ptr pUserData);
/* Only for an empty tree. */
ZRT_API bool zrtAVLTreeSetDrop(zavltree* pTree, zavltreedrop pDrop);
/* Unit, Destroy and Clear drop all items, in no order of keys. Unit and Destroy accept NULL. */
ZRT_API void zrtAVLTreeUnit(zavltree* pTree);
ZRT_API void zrtAVLTreeDestroy(zavltree* pTree);
ZRT_API void zrtAVLTreeClear(zavltree* pTree);
ZRT_API size_t zrtAVLTreeCount(const zavltree* pTree);

/* Copies in an item that has this key, unless one is stored already, and returns the stored one.
 * The source, like the output of Take, must lie outside the tree's memory. `pNew` may be NULL. */
ZRT_API ptr zrtAVLTreeAdd(zavltree* pTree, const void* pKey, const void* pItem, bool* pNew);
ZRT_API bool zrtAVLTreeRemove(zavltree* pTree, const void* pKey);
/* Moves the item out instead of dropping it. */
ZRT_API bool zrtAVLTreeTake(zavltree* pTree, const void* pKey, ptr pItem);

ZRT_API ptr zrtAVLTreeFind(zavltree* pTree, const void* pKey);
ZRT_API const void* zrtAVLTreeConstFind(const zavltree* pTree, const void* pKey);
ZRT_API bool zrtAVLTreeHas(const zavltree* pTree, const void* pKey);
ZRT_API ptr zrtAVLTreeLowerBound(zavltree* pTree, const void* pKey);
ZRT_API ptr zrtAVLTreeUpperBound(zavltree* pTree, const void* pKey);
ZRT_API ptr zrtAVLTreeFirst(zavltree* pTree);
ZRT_API ptr zrtAVLTreeLast(zavltree* pTree);

ZRT_API size_t zrtAVLTreeVisit(zavltree* pTree, zavltreevisitor pVisitor, ptr pUserData);

ZRT_API bool zrtAVLTreeIterBegin(zavltree* pTree, zavltreeiter* pIterator);
ZRT_API bool zrtAVLTreeIterRBegin(zavltree* pTree, zavltreeiter* pIterator);
ZRT_API bool zrtAVLTreeIterFrom(zavltree* pTree, const void* pKey, zavltreeiter* pIterator);
ZRT_API bool zrtAVLTreeIterRFrom(zavltree* pTree, const void* pKey, zavltreeiter* pIterator);
ZRT_API ptr zrtAVLTreeIterNext(zavltreeiter* pIterator);
ZRT_API void zrtAVLTreeIterEnd(zavltreeiter* pIterator);

#endif
