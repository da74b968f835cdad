// The order of the peer's messages, as data.
//
// An order is a list of steps, and a session stands before one of them. A message is looked for
// from there up to the first step that can't be left out, and refused if it isn't found. So a
// handler runs only for its own message at its own place. It may send the session on to another
// order, as the hellos do; when an order runs out, the handshake is complete.
#pragma once

#include "zrt/core/view.h"
#include "zrt/tls.h"
#include "zrt/tls/error.h"

namespace zrt::tls {

class Session;

struct Message {
  zbytesview body;
  ByteSpan encoded;  // With its header, for the transcript.
  bool endsRecord;
};

// A PROTOCOL error; the code decides which alert is sent.
struct Refusal {
  cstr operation;
  cstr message;
  ztlserror code = ZTLS_ERROR_HANDSHAKE;

  Failed raise() const { return Call{kErrors, operation}.failPeer(code, message); }
};

// It is no handshake message, but in TLS 1.2 it has its place among them.
constexpr int kChangeCipherSpec = 256;

enum class Occurs : uint8 { kOnce, kOptionally, kRepeatedly };

// A message after which the keys change must end its record, or what follows it there would be
// taken to have come under the new keys (RFC 8446 section 5.1).
enum class Place : uint8 { kAnywhere, kEndsRecord, kFillsRecord };

struct Step {
  int message;  // A ztlshandshaketype, or kChangeCipherSpec.
  // False, with an error set, fails the session.
  bool (*handle)(Session& session, const Message& message);
  Occurs occurs = Occurs::kOnce;
  Place place = Place::kAnywhere;
  Refusal ifMisplaced = {};
  // For a message that is neither this one nor one of the optional ones before it. The last step
  // of an order needs it too.
  Refusal otherwise = {};
};

struct Order {
  std::span<const Step> steps;
  // A TLS 1.3 peer may send them at any time of the handshake, to look like TLS 1.2 to middleboxes.
  bool dropsChangeCipherSpec = false;
};

}  // namespace zrt::tls
