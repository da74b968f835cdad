// How a message's body is delimited (RFC 9112 section 6.3).
#include "zrt/http/fault.h"
#include "zrt/http/semantics.h"

using namespace zrt;
using namespace zrt::http;

namespace {

// The test of Bytes turns away a head that was merely zeroed.
bool isParsed(const zhttp1head* head, zhttpkind kind) {
  return head && head->Kind == kind && head->Bytes != 0 &&
         (head->Version == ZHTTP_VERSION_1_0 || head->Version == ZHTTP_VERSION_1_1);
}

bool hasBothLengths(const zhttp1head& head) {
  return (head.Flags & ZHTTP1_TRANSFER_ENCODING) && (head.Flags & ZHTTP1_CONTENT_LENGTH);
}

// Callers that care have ruled out both length fields by now. `otherwise` is where the kinds
// differ: without a length a request has no body, while a response runs until the connection
// closes.
zhttp1bodyplan planByFields(const zhttp1head& head, zhttp1bodymode otherwise) {
  if (head.Flags & ZHTTP1_CHUNKED) return {ZHTTP1_BODY_CHUNKED};
  if (head.Flags & ZHTTP1_CONTENT_LENGTH) return {ZHTTP1_BODY_FIXED, head.ContentLength};
  return {otherwise};
}

}  // namespace

bool zrtHttp1RequestBodyPlan(const zhttp1head* head, zhttp1bodyplan* plan) {
  auto fail = [](const Fault& fault) { return report(fault, "plan-http1-request-body"); };
  // Cleared before the checks, so a failure leaves an empty plan behind.
  if (plan) *plan = {};
  if (!plan || !isParsed(head, ZHTTP_REQUEST)) {
    return fail(refuse("request Header or Body Plan is invalid"));
  }
  if (hasBothLengths(*head)) {
    return fail(malformed(ZHTTP1_ERROR_TRANSFER_LENGTH,
                          "request contains both Transfer-Encoding and Content-Length"));
  }
  // The end of such a request can't be found, because a client that closes could not receive the
  // answer. A response with the same field is read until close instead.
  if ((head->Flags & ZHTTP1_TRANSFER_ENCODING) && !(head->Flags & ZHTTP1_CHUNKED)) {
    return fail(malformed(ZHTTP1_ERROR_REQUEST_TRANSFER_ENCODING,
                          "request transfer coding is not terminated by chunked"));
  }
  *plan = planByFields(*head, ZHTTP1_BODY_NONE);
  return true;
}

bool zrtHttp1ResponseBodyPlan(const zhttp1head* head, zstrview requestMethod,
                              zhttp1bodyplan* plan) {
  auto fail = [](const Fault& fault) { return report(fault, "plan-http1-response-body"); };
  zhttpmethod method = zrtHttpMethodParse(requestMethod);
  if (plan) *plan = {};
  if (!plan || method == ZHTTP_METHOD_INVALID || !isParsed(head, ZHTTP_RESPONSE)) {
    return fail(refuse("response Header, method or Body Plan is invalid"));
  }
  uint16 status = head->Status;
  if (status == 101 && !(head->Flags & ZHTTP1_UPGRADE)) {
    return fail(
        malformed(ZHTTP1_ERROR_UPGRADE, "101 response does not contain a valid Upgrade handshake"));
  }
  // Must come before the HEAD and status rules below: a 101 to HEAD or a 204 to CONNECT is a
  // tunnel. A 407 to CONNECT falls through and is planned by its fields.
  if (status == 101 || (method == ZHTTP_METHOD_CONNECT && status / 100 == 2)) {
    plan->Mode = ZHTTP1_BODY_TUNNEL;
    return true;
  }
  // The cleared plan already stands for no body. Returning ahead of the field checks means that a
  // 304 with Content-Length has none, and that a HEAD response with both length fields isn't
  // refused.
  if (method == ZHTTP_METHOD_HEAD || status < 200 || status == 204 || status == 304) return true;
  if (hasBothLengths(*head)) {
    return fail(malformed(ZHTTP1_ERROR_TRANSFER_LENGTH,
                          "response contains both Transfer-Encoding and Content-Length"));
  }
  *plan = planByFields(*head, ZHTTP1_BODY_CLOSE);
  return true;
}
