// The NewSessionTicket message of TLS 1.2 (RFC 5077, 3.3) and of TLS 1.3 (RFC 8446, 4.6.1).
#include "zrt/tls/message/messages.h"

namespace zrt::tls {
namespace {

// A Syntax without a third value keeps the default error kind, and the fuzz target expects
// ZERR_PROTOCOL from a refused body. kSize sets ZERR_VALUE instead, because there the fault lies
// in the caller's fields.
constexpr Syntax kParse{{kErrors, "parse-session-ticket"}, ZTLS_ERROR_RESUME};
constexpr Syntax kSize{{kErrors, "size-session-ticket"}, ZTLS_ERROR_RESUME, ZERR_VALUE};

// The limit is a 32-bit number, so any other data size is refused. Parsing and sizing both apply
// this table.
constexpr ExtensionRule kRules[] = {
    {ZTLS_EXTENSION_EARLY_DATA, [](zbytesview data) { return data.Size == 4; },
     "TLS ticket early-data limit must contain four bytes"},
};

void readTicket12(Parser& in, ztlssessionticket& ticket) {
  // Four bytes of lifetime and two of ticket length. A body of exactly 6 bytes thus carries an
  // empty ticket, which TLS 1.2 permits.
  in.requireSize(6, "TLS 1.2 NewSessionTicket body is truncated");
  ticket.Lifetime = in.u32();
  ticket.Ticket = in.finalVector<2>("TLS 1.2 ticket length is inconsistent");
}

void readTicket13(Parser& in, ztlssessionticket& ticket) {
  // The fixed fields alone: 4 (lifetime) + 4 (age add) + 1 (nonce length) + 2 (ticket length) + 2
  // (extensions length) = 13. Since the ticket must not be empty, the shortest body accepted has
  // 14.
  in.requireSize(13, "TLS 1.3 NewSessionTicket body is truncated");
  ticket.Lifetime = in.u32();
  in.require(ticket.Lifetime <= ZTLS13_TICKET_LIFETIME_MAX,
             "TLS 1.3 ticket lifetime exceeds seven days");
  ticket.AgeAdd = in.u32();
  ticket.Nonce = in.vector<1>();
  in.require(in.ok(), "TLS 1.3 ticket nonce is truncated");
  in.requireMore(2, "TLS 1.3 ticket length is truncated");
  ticket.Ticket = in.filledVector<2>("TLS 1.3 ticket is empty or truncated");
  in.requireMore(2, "TLS 1.3 ticket extensions length is truncated");
  ticket.Extensions = in.finalVector<2>("TLS 1.3 ticket extensions length is inconsistent");
}

bool checkEncodable(const ztlssessionticket* ticket) {
  if (!ticket || !isValid(ticket->Nonce) || !isValid(ticket->Ticket) ||
      !isValid(ticket->Extensions)) {
    return kSize.call.fail(ZERR_VALUE, ZTLS_ERROR_ARGUMENT, "TLS NewSessionTicket view is invalid");
  }
  if (!kSize.checkVersion(ticket->Version)) return false;
  if (ticket->Version == ZTLS_VERSION_12) {
    // The TLS 1.2 message has no place for these fields, so a value in one of them is refused
    // rather than silently dropped.
    bool plain = !ticket->AgeAdd && !ticket->Nonce.Size && !ticket->Extensions.Size;
    return (plain && ticket->Ticket.Size <= kMax16) ||
           kSize.fail("TLS 1.2 NewSessionTicket fields are not encodable");
  }
  // Here the ticket must be filled, while the TLS 1.2 branch accepts an empty one and puts no
  // limit on the lifetime.
  if (ticket->Nonce.Size > kMax8 || ticket->Lifetime > ZTLS13_TICKET_LIFETIME_MAX ||
      ticket->Extensions.Size > kMax16 || !isFilled(ticket->Ticket, kMax16)) {
    return kSize.fail("TLS 1.3 NewSessionTicket fields are not encodable");
  }
  return checkExtensions(kParse.call, ticket->Extensions, kRules);
}

}  // namespace

// Puts the fields in the order in which the readers above take them. It checks nothing itself, so
// checkEncodable must have passed first. It runs once to measure and once more to write.
void writeSessionTicket(ByteWriter& out, const ztlssessionticket& ticket) {
  out.u32(ticket.Lifetime);
  if (ticket.Version == ZTLS_VERSION_12) return out.putPrefixed<2>(ticket.Ticket);
  out.u32(ticket.AgeAdd);
  out.putPrefixed<1>(ticket.Nonce);
  out.putPrefixed<2>(ticket.Ticket);
  out.putPrefixed<2>(ticket.Extensions);
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsSessionTicketParse(ztlsversion version, zbytesview body, ztlssessionticket* output) {
  if (!kParse.checkCall(body, output, "TLS NewSessionTicket input or output is invalid") ||
      !kParse.checkVersion(version)) {
    return false;
  }
  Parser in(kParse, body);
  // The fields not named here start out empty, and readTicket12 leaves them so. The result is
  // built in this local and reaches publish only after the extensions have passed.
  ztlssessionticket ticket{version};
  version == ZTLS_VERSION_12 ? readTicket12(in, ticket) : readTicket13(in, ticket);
  return in.ok() && checkExtensions(kParse.call, ticket.Extensions, kRules) &&
         in.publish(ticket, output);
}

// Zero means refusal and cannot be mistaken for a size, as even an empty TLS 1.2 ticket takes 6
// bytes. In TLS 1.3, an 8-byte nonce, a 32-byte ticket and one early-data extension of 8 bytes
// give 4 + 4 + 1 + 8 + 2 + 32 + 2 + 8 = 61.
size_t zrtTlsSessionTicketSize(const ztlssessionticket* ticket) {
  if (!checkEncodable(ticket)) return 0;
  return measure([&](ByteWriter& out) { writeSessionTicket(out, *ticket); });
}

bool zrtTlsSessionTicketEncode(const ztlssessionticket* ticket, void* output, size_t capacity) {
  constexpr Encoder kEncoder{
      {kErrors, "write-session-ticket"}, ZTLS_ERROR_RESUME, "TLS NewSessionTicket"};
  size_t size = zrtTlsSessionTicketSize(ticket);
  // A size of zero stops here, before a null ticket could be dereferenced. The lambda holds a copy
  // of the struct, so its views and numbers stay fixed while output is written; the bytes behind
  // the views are not copied.
  return size && kEncoder.encode(
                     output, capacity, size, {ticket->Nonce, ticket->Ticket, ticket->Extensions},
                     [copy = *ticket](ByteWriter& out) { writeSessionTicket(out, copy); });
}
