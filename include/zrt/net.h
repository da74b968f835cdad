/* The network layer, whole. */
#ifndef ZRT_NET_H
#define ZRT_NET_H

#include "zrt/net_addr.h"
#include "zrt/net_buffer.h"
#include "zrt/net_dgram.h"
#include "zrt/net_engine.h"
#include "zrt/net_error.h"
#include "zrt/net_frame.h"
#include "zrt/net_future.h"
#include "zrt/net_port.h"
#include "zrt/net_resolver.h"
#include "zrt/net_socket.h"

#endif
