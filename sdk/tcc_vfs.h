/* The files that the script compiler sees. A name is looked for among the memory mounts, then on
 * disk, then in the app pack, then in the archive of headers that is built into the server.
 *
 * Mounts and the archive ignore a leading separator, take both slashes as separators and resolve
 * "." and "..". A name that differs only in the case of ASCII letters matches when none is equal.
 * Mounts belong to the whole process. Any thread may call these functions; failures set errno. */
#ifndef TCC_VFS_H
#define TCC_VFS_H

#include <stdio.h>

#include "zrt.h"

/* Adds a file, or replaces its content, from copies of the name and the data. 1 or 0. */
ZRT_API int tcc_vfs_mount_memory(const char* sPath, const void* pData, size_t iSize);
ZRT_API int tcc_vfs_unmount(const char* sPath);

/* Like the C library's functions of these names. Opening for writing goes straight to the disk. An
 * open file keeps its content when its mount is replaced or removed. */
ZRT_API int tcc_vfs_open(const char* sPath, int iFlags, ...);
ZRT_API int64 tcc_vfs_read(int iFile, void* pBuffer, size_t iSize);
ZRT_API int64 tcc_vfs_lseek(int iFile, int64 iOffset, int iWhence);
ZRT_API int tcc_vfs_close(int iFile);
ZRT_API FILE* tcc_vfs_fopen(const char* sPath, const char* sMode);
ZRT_API int tcc_vfs_fclose(FILE* pStream);

#endif
