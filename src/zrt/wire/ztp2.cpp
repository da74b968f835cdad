// The runtime's copy of the single-header codec, which scripts are linked against.
#define ZTP2_IMPLEMENTATION
#include "ztp2.h"
