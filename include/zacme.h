/* Certificates from an ACME certificate authority (RFC 8555), proved by DNS records.
 *
 * Most hosts need only a DNS provider and zrtAcmeObtain. Every call blocks its thread, an issuance
 * for minutes, so make none from a network callback. A client or a provider serves one thread at a
 * time. With the environment variable ZACME_DEBUG set, the steps are traced on standard output.
 * A TXT record that can't be removed is always named there. */
#ifndef ZACME_H
#define ZACME_H

#include "zacme/features.h"
#include "zacme/zacme_client.h"
#include "zacme/zacme_dns.h"
#include "zacme/zacme_dnstxt.h"
#include "zacme/zacme_http.h"
#include "zacme/zacme_store.h"

#endif
