/* QR codes as PNG images, on top of the qrcodegen library.
 *
 * That library's own functions check their arguments with assertions: misuse ends the process. In
 * particular, after an encode that returned false, don't ask for the symbol's size or modules. */
#ifndef QRPNG_H
#define QRPNG_H

#include "zrt/memory.h"

#ifdef CVN_USE_QRCODEGEN /* Scripts get the library's declarations too. */
#include "qrcodegen.h"
#endif

/* A black and white image of a symbol that one of qrcodegen's encode functions has filled in, to be
 * freed with zrtFree. A module is `scale` pixels wide, 1 to 256, and `border` modules of white, 0
 * to 256, surround the symbol; scanners like 4. NULL for other numbers, for a symbol whose encode
 * failed, and when memory is short, which alone sets an error. */
ZRT_API uint8_t* qrcodegen_png(const uint8_t* qrcode, int scale, int border, size_t* size);

#endif
