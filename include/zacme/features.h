/* The library is always built whole, so all of its switches are on, also for a C compiler other
 * than the server's. */
#ifndef ZACME_FEATURES_H
#define ZACME_FEATURES_H

#ifndef ZACME_MODULE_ALL
#define ZACME_MODULE_ALL 1
#define ZACME_MODULE_ACME_CORE 1
#define ZACME_MODULE_ACME_FLOW 1
#define ZACME_MODULE_ACME_STORE 1
#define ZACME_MODULE_DNS_TXT 1
#endif

#endif
