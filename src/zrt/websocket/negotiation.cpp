// The offers and responses of permessage-deflate (RFC 7692, section 7.1).
#include "zrt/compress/raw.h"
#include "zrt/core/ascii.h"
#include "zrt/websocket/errors.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

// The two differ in client_max_window_bits: an offer may give it without a value, while a response
// must give one.
enum class Side { kOffer, kResponse };

// An absent window parameter is stored as the largest window, so a reader of the field needn't
// look at the flag.
constexpr zwsdeflate kPlain = {0, ZWS_DEFLATE_WINDOW_MAX, ZWS_DEFLATE_WINDOW_MAX};

// A row serves reading, checking and writing alike. `badValue` is the error for a value that is
// forbidden, missing or out of range.
struct Parameter {
  std::string_view name;
  zwsdeflateflag flag;
  uint8 zwsdeflate::*window;  // Null for a parameter without a value.
  cstr badValue;
};

// In the order in which they are written.
constexpr Parameter kParameters[] = {
    {"server_no_context_takeover", ZWS_DEFLATE_SERVER_NO_CONTEXT, nullptr,
     "server_no_context_takeover must not have a value"},
    {"client_no_context_takeover", ZWS_DEFLATE_CLIENT_NO_CONTEXT, nullptr,
     "client_no_context_takeover must not have a value"},
    {"server_max_window_bits", ZWS_DEFLATE_SERVER_MAX_WINDOW, &zwsdeflate::ServerMaxWindowBits,
     "invalid server_max_window_bits value"},
    {"client_max_window_bits", ZWS_DEFLATE_CLIENT_MAX_WINDOW, &zwsdeflate::ClientMaxWindowBits,
     "invalid client_max_window_bits value"}};

// The index is the window less ZWS_DEFLATE_WINDOW_MIN. Matching whole texts refuses forms such as
// "08" or "+9".
constexpr std::string_view kWindowTexts[] = {"8", "9", "10", "11", "12", "13", "14", "15"};

// ANY marks a client_max_window_bits that came without a value. Its own flag is set, yet there is
// no number to write.
bool hasValue(const zwsdeflate& deflate, const Parameter& parameter) {
  bool bare = parameter.flag == ZWS_DEFLATE_CLIENT_MAX_WINDOW &&
              (deflate.Flags & ZWS_DEFLATE_CLIENT_MAX_WINDOW_ANY);
  return parameter.window && (deflate.Flags & parameter.flag) && !bare;
}

bool isValid(const zwsdeflate& deflate, Side side) {
  uint32 allowed = 0;
  for (const Parameter& parameter : kParameters) {
    allowed |= parameter.flag;
    if (!parameter.window) continue;
    uint8 bits = deflate.*parameter.window;
    // Without a value the field must hold the maximum, as in kPlain. A record with no flags and a
    // window of 10 is refused, since writing it would lose the 10.
    bool fitting = hasValue(deflate, parameter) || bits == ZWS_DEFLATE_WINDOW_MAX;
    if (!fitting || !compress::isWindow(bits)) return false;
  }
  // ANY is accepted just beside the parameter's own flag, and not in a response.
  if (side == Side::kOffer && (deflate.Flags & ZWS_DEFLATE_CLIENT_MAX_WINDOW)) {
    allowed |= ZWS_DEFLATE_CLIENT_MAX_WINDOW_ANY;
  }
  return !(deflate.Flags & ~allowed);
}

bool readWindow(const zhttpparam& given, uint8& bits) {
  if (!(given.Flags & ZHTTP_PARAM_HAS_VALUE)) return false;
  // Counts up along the texts: "10" misses twice and leaves 8 + 2 = 10. No match leaves `bits`
  // past the range, but parse() then drops the whole record.
  bits = ZWS_DEFLATE_WINDOW_MIN;
  for (std::string_view text : kWindowTexts) {
    if (zrtHttpParamTokenEqual(&given, strView(text))) return true;
    bits++;
  }
  return false;
}

bool readParameter(const zhttpparam& given, Side side, const Call& call, zwsdeflate& deflate) {
  const Parameter* known = std::ranges::find_if(kParameters, [&](const Parameter& each) {
    return ascii::equalFold(each.name, asText(given.Name));
  });
  if (known == std::end(kParameters)) {
    return call.failPeer(ZWS_DEFLATE_ERROR_PARAMETER, "unknown permessage-deflate parameter");
  }
  bool valued = given.Flags & ZHTTP_PARAM_HAS_VALUE;
  if (valued && !known->window) {
    return call.failPeer(ZWS_DEFLATE_ERROR_PARAMETER, known->badValue);
  }
  // The flag doubles as the mark that the parameter was seen, so a second one is refused even if
  // its value is the same.
  if (deflate.Flags & known->flag) {
    return Call{kDeflateErrors, "parse"}.failPeer(ZWS_DEFLATE_ERROR_DUPLICATE,
                                                  "duplicate permessage-deflate parameter");
  }
  deflate.Flags |= known->flag;
  // The bare form keeps the maximum window that parse() started with. A bare
  // server_max_window_bits is not allowed, and fails in readWindow() below.
  if (!valued && known->flag == ZWS_DEFLATE_CLIENT_MAX_WINDOW) {
    deflate.Flags |= ZWS_DEFLATE_CLIENT_MAX_WINDOW_ANY;
    return side == Side::kOffer ||
           call.failPeer(ZWS_DEFLATE_ERROR_WINDOW,
                         "client_max_window_bits response requires a value");
  }
  return !known->window || readWindow(given, deflate.*known->window) ||
         call.failPeer(ZWS_DEFLATE_ERROR_WINDOW, known->badValue);
}

bool parse(const zwsextension* extension, zwsdeflate* result, Side side, cstr name) {
  Call call{kDeflateErrors, name};
  if (!areUsable({extension}, {result})) {
    return call.refuse("invalid permessage-deflate parse arguments");
  }
  // The views inside the record can be checked once the record itself is known to be readable.
  if (!areUsable({Argument::views(extension, 1)}, {result})) {
    return call.refuse("invalid permessage-deflate borrowed ranges");
  }
  if (!zrtWsDeflateIs(extension)) {
    return call.failPeer(ZWS_DEFLATE_ERROR_EXTENSION, "extension is not permessage-deflate");
  }
  zwsdeflate deflate = kPlain;
  zhttpparam parameter;
  size_t offset = 0;
  // `result` is written after the loop, so an extension with one bad parameter leaves it as it
  // was.
  while (zhttpnext next = zrtWsExtensionParamNext(extension, &offset, &parameter)) {
    if (next == ZHTTP_NEXT_ERROR) {
      return call.wrap(ZWS_DEFLATE_ERROR_PARAMETER, "invalid permessage-deflate parameter");
    }
    if (!readParameter(parameter, side, call, deflate)) return false;
  }
  storeUnaligned(result, deflate);
  return true;
}

bool write(const zwsdeflate* source, Side side, cstr name, void* output, size_t capacity,
           size_t* size) {
  Call call{kDeflateErrors, name};
  if (!areUsable({source}, {size}) || !areUsable({{output, capacity}})) {
    return call.refuse("invalid permessage-deflate write arguments");
  }
  zwsdeflate deflate = loadUnaligned(source);
  if (!isValid(deflate, side)) return call.refuse("invalid permessage-deflate configuration");
  if (!areUsable({source, size}, {{output, capacity}})) {
    return call.refuse("permessage-deflate output overlaps its inputs");
  }
  // The text is put together here first, so deliver() knows its full length when it meets the
  // caller's capacity.
  uint8 text[ZWS_DEFLATE_MAX_SIZE];
  ByteWriter writer(text);
  writer.put(std::string_view(ZWS_DEFLATE_NAME));
  for (const Parameter& parameter : kParameters) {
    // A server window of 10 and a bare client parameter give "permessage-deflate;
    // server_max_window_bits=10; client_max_window_bits".
    if (!(deflate.Flags & parameter.flag)) continue;
    writer.put(std::string_view("; "));
    writer.put(parameter.name);
    if (!hasValue(deflate, parameter)) continue;
    writer.put('=');
    writer.put(kWindowTexts[deflate.*parameter.window - ZWS_DEFLATE_WINDOW_MIN]);
  }
  return deliver(call, writer.written(), output, capacity, size, ZWS_DEFLATE_ERROR_OUTPUT,
                 "permessage-deflate output is too small");
}

}  // namespace

void zrtWsDeflateInit(zwsdeflate* deflate) {
  initRecord(Call{kDeflateErrors, "config-init"}, deflate, kPlain,
             "invalid permessage-deflate configuration range");
}

bool zrtWsDeflateIs(const zwsextension* extension) {
  if (!areUsable({extension})) return false;
  zstrview name = loadUnaligned(extension).Name;
  return isValid(name) && ascii::equalFold(asText(name), ZWS_DEFLATE_NAME);
}

bool zrtWsDeflateOfferParse(const zwsextension* extension, zwsdeflate* offer) {
  return parse(extension, offer, Side::kOffer, "offer-parse");
}

bool zrtWsDeflateResponseParse(const zwsextension* extension, zwsdeflate* response) {
  return parse(extension, response, Side::kResponse, "response-parse");
}

bool zrtWsDeflateOfferWrite(const zwsdeflate* offer, void* output, size_t capacity, size_t* size) {
  return write(offer, Side::kOffer, "offer-write", output, capacity, size);
}

bool zrtWsDeflateResponseWrite(const zwsdeflate* response, void* output, size_t capacity,
                               size_t* size) {
  return write(response, Side::kResponse, "response-write", output, capacity, size);
}

bool zrtWsDeflateAccept(const zwsdeflate* source, zwsdeflate* response) {
  constexpr Call kAccept{kDeflateErrors, "accept"};
  // The two may be the same record, as the offer is copied before the response is stored. A
  // partial overlap is refused.
  if (!areUsable({source, response}) || Region::of(source).overlapsPartly(Region::of(response))) {
    return kAccept.refuse("invalid permessage-deflate offer or response output");
  }
  zwsdeflate offer = loadUnaligned(source);
  if (!isValid(offer, Side::kOffer)) return kAccept.refuse("invalid permessage-deflate offer");
  // What the offer asks of the server is granted by repeating it. The client parameters are left
  // out, which a response may do, and the client window goes back to the maximum, as isValid()
  // wants for a window without a value.
  uint32 kept = offer.Flags & (ZWS_DEFLATE_SERVER_NO_CONTEXT | ZWS_DEFLATE_SERVER_MAX_WINDOW);
  storeUnaligned(response, {kept, offer.ServerMaxWindowBits, ZWS_DEFLATE_WINDOW_MAX});
  return true;
}

bool zrtWsDeflateResponseCheck(const zwsdeflate* givenOffer, const zwsdeflate* givenResponse) {
  constexpr Call kCheck{kDeflateErrors, "response-check"};
  zwsdeflate offer, response;
  // The records are read after their ranges are checked, and compared once both are valid.
  if (!areUsable({givenOffer, givenResponse}) ||
      !isValid(offer = loadUnaligned(givenOffer), Side::kOffer) ||
      !isValid(response = loadUnaligned(givenResponse), Side::kResponse)) {
    return kCheck.refuse("invalid permessage-deflate offer or response");
  }
  auto fail = [&](cstr message) { return kCheck.failPeer(ZWS_DEFLATE_ERROR_RESPONSE, message); };
  uint32 omitted = offer.Flags & ~response.Flags, added = response.Flags & ~offer.Flags;
  if (omitted & ZWS_DEFLATE_SERVER_NO_CONTEXT) {
    return fail("response omitted required server_no_context_takeover");
  }
  // With an offer of 10 a response of 9 passes and 12 fails. If the offer named no window its
  // field is the maximum, so a server may still volunteer a smaller one.
  if ((omitted & ZWS_DEFLATE_SERVER_MAX_WINDOW) ||
      response.ServerMaxWindowBits > offer.ServerMaxWindowBits) {
    return fail("response violates server_max_window_bits");
  }
  // An added client_no_context_takeover passes, since a server may ask for it unoffered. A client
  // window needs an offer that shows the client understands the parameter.
  return !(added & ZWS_DEFLATE_CLIENT_MAX_WINDOW) ||
         fail("response used unoffered client_max_window_bits");
}

bool zrtWsDeflateDirection(const zwsdeflate* source, zwsrole role, bool send,
                           zwsdeflatedirection* direction) {
  constexpr Call kDirection{kDeflateErrors, "direction"};
  if (!areUsable({source}, {direction}) || !isRole(role)) {
    return kDirection.refuse("invalid permessage-deflate direction arguments");
  }
  zwsdeflate response = loadUnaligned(source);
  if (!isValid(response, Side::kResponse)) {
    return kDirection.refuse("invalid permessage-deflate response");
  }
  // True for a server that sends and for a client that receives, so both ends of a direction pick
  // the same parameters.
  bool fromServer = send == (role == ZWS_ROLE_SERVER);
  uint32 forgets = fromServer ? ZWS_DEFLATE_SERVER_NO_CONTEXT : ZWS_DEFLATE_CLIENT_NO_CONTEXT;
  *direction = {fromServer ? response.ServerMaxWindowBits : response.ClientMaxWindowBits,
                (response.Flags & forgets) != 0};
  return true;
}
