/*
 * Supplies the library's version text and the default resource limits.
 */
#include "zrt/core.h"

const char* zrtVersion() { return ZRT_VERSION_TEXT; }

// Replaces the whole record, so call it before changing single limits. 256 << 20 bytes are 256
// MiB.
void zrtResourceLimitsInit(zrtresourcelimits* limits) {
  if (!limits) return;
  *limits = {.iSize = sizeof *limits,
             .iVersion = ZRT_RESOURCE_LIMITS_VERSION,
             .iMaxInputBytes = 256 << 20,
             .iMaxOutputBytes = 512 << 20,
             .iMaxItemBytes = 256 << 20,
             .iMaxEntries = 100000,
             .iMaxNodes = 1000000,
             .iMaxDepth = 128,
             .iMaxCompressionRatio = 1000};
}
