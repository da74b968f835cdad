/* Two echoes in one script. Each class of server calls the entry point that is its own. */
#include <cvnbase.h>

/* "tcp": whole lines. The start of an unfinished one stays in the buffer for the next call. Over
 * TLS connection->tls is set instead, which is written to with zrtTlsStreamSend. */
void EventData(CVN_HostInfo* host, CVN_StreamConn* connection, znetbuf* input) {
  znetspan line;
  for (size_t end; (end = zrtNetBufFind(input, '\n', 0)) != ZRT_NPOS;) {
    if (!zrtNetBufPullup(input, end + 1, &line) ||
        zrtNetStreamSend(connection->tcp, line.Data, end + 1) != ZNET_RESULT_OK) {
      zrtNetStreamAbort(connection->tcp); /* it has left a megabyte unread */
      return;
    }
    zrtNetBufConsume(input, end + 1);
  }
  if (input->Size > 65536) zrtNetStreamClose(connection->tcp); /* No line is that long. */
}

/* "udp": a reply that finds no room is lost, as any datagram may be. */
void EventDgram(CVN_HostInfo* host, znetudp* socket, const znetudpmessage* message) {
  zrtNetUdpSendTo(socket, &message->Remote, message->Data, message->Size);
}
