/* The windows of `app` servers. They only display: a script serves their pages as any others. */
#ifndef CVN_WEBVIEW_H
#define CVN_WEBVIEW_H

#include "zrt/core.h"

/* 1: this server can open windows, on a machine that has a display and a web view. */
ZRT_API int cvnWebviewAvailable(void);
/* The version of the window front end, 1200. */
ZRT_API int cvnWebviewVersion(void);

#endif
