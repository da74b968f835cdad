/* The parts that TLS is made of. Connections are in zrt/tls_session.h and zrt/tls_stream.h. */
#ifndef ZRT_TLS_H
#define ZRT_TLS_H

#include "zrt/tls_certificate.h"
#include "zrt/tls_context.h"
#include "zrt/tls_extension.h"
#include "zrt/tls_message.h"
#include "zrt/tls_negotiate.h"
#include "zrt/tls_registry.h"

#endif
