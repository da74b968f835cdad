#include "fetch/exchange.h"

#include <charconv>

#include "fetch/connection.h"
#include "zrt/core/ascii.h"
#include "zrt/http1.h"

namespace zrt::fetch {
namespace {

using Step = Connection::Step;

constexpr size_t kMaxFields = 100;  // The parser's own limit.
constexpr int kMaxInterimResponses = 8;

bool writeRequest(const Dialect& dialect, const Request& request, const Url& url,
                  Vector<char>& wire) {
  Vector<zhttpfield> fields;
  auto add = [&](std::string_view name, std::string_view value) {
    return fields.push({strView(name), strView(value)});
  };
  std::string_view body = request.body.value_or("");
  char length[20];
  char* lengthEnd = std::to_chars(length, std::end(length), body.size()).ptr;
  size_t size;
  auto writeHead = [&] {
    return zrtHttp1RequestWrite(strView(request.method), strView(url.target), ZHTTP_VERSION_1_1,
                                fields.data(), fields.size(), wire.data(), wire.size(), &size);
  };
  return add("Host", url.hostField) && add("User-Agent", dialect.userAgent) &&
         add("Accept", dialect.accept) && add("Connection", "close") &&
         fields.append(request.fields) &&
         (request.contentType.empty() || add("Content-Type", request.contentType)) &&
         (!request.body || add("Content-Length", {length, lengthEnd})) &&
         // Into the empty buffer it only measures.
         writeHead() && wire.resize(size) && writeHead() && wire.append(body);
}

zbytesview bytesOf(const Vector<char>& text) { return bytesView({text.data(), text.size()}); }

void dropFront(Vector<char>& input, size_t count) {
  input.truncate(std::shift_left(input.begin(), input.end(), count) - input.begin());
}

// Goes on from what `response.head` holds, and may leave more than a head there.
Outcome readHead(Connection& connection, Response& response, zhttp1head& head) {
  if (!response.fields.resize(kMaxFields)) return Outcome::kLocalFailure;
  for (;;) {
    zrtHttp1HeadInit(&head, response.fields.data(), response.fields.size());
    zhttp1status status = zrtHttp1ResponseParse(bytesOf(response.head), &head, nullptr, nullptr);
    if (status == ZHTTP1_READY) return Outcome::kOk;
    if (status != ZHTTP1_MORE) return Outcome::kHeadInvalid;
    Step step = connection.receive(response.head);
    if (step == Step::kTimeout) return Outcome::kHeadTimeout;
    if (step != Step::kDone) {
      return response.head.empty() ? Outcome::kNoResponse : Outcome::kHeadTruncated;
    }
  }
}

// Passes over "100 Continue" and its like, which any server may send unasked.
Outcome readFinalHead(Connection& connection, Response& response, zhttp1head& head) {
  for (int interim = 0; interim <= kMaxInterimResponses; interim++) {
    Outcome outcome = readHead(connection, response, head);
    if (outcome != Outcome::kOk || head.Status >= 200 || head.Status == 101) return outcome;
    dropFront(response.head, head.Bytes);
  }
  return Outcome::kHeadInvalid;
}

Outcome readBody(Connection& connection, zhttp1body& reader, Vector<char>& input,
                 text::StringBuilder& body) {
  bool ended = false;
  for (size_t used = 0;;) {
    size_t consumed = 0;
    zbytesview data;
    zhttp1errorinfo fault{};
    zbytesview rest = bytesView(asSpan(bytesOf(input)).subspan(used));
    zhttp1bodystatus status = zrtHttp1BodyRead(&reader, rest, ended, &consumed, &data, &fault);
    used += consumed;
    // Trailers come behind all the data, and nobody wants them.
    if (status == ZHTTP1_BODY_DONE || status == ZHTTP1_BODY_FIELDS) return Outcome::kOk;
    if (status == ZHTTP1_BODY_DATA) {
      if (!body.append(asText(data))) return Outcome::kLocalFailure;
      continue;
    }
    if (ended) return Outcome::kBodyTruncated;
    if (status == ZHTTP1_BODY_ERROR) return Outcome::kBodyInvalid;
    dropFront(input, std::exchange(used, 0));
    Step step = connection.receive(input);
    if (step == Step::kTimeout) return Outcome::kBodyTimeout;
    if (step == Step::kFailed) return Outcome::kBodyTruncated;
    ended = step == Step::kEnded;
  }
}

Outcome readResponse(Connection& connection, const Dialect& dialect, std::string_view method,
                     Response& response) {
  zhttp1head head;
  Outcome outcome = readFinalHead(connection, response, head);
  response.fields.truncate(outcome == Outcome::kOk ? head.FieldCount : 0);
  if (outcome != Outcome::kOk) return outcome;
  response.status = head.Status;

  zhttp1bodyplan plan;
  if (!zrtHttp1ResponseBodyPlan(&head, strView(method), &plan)) return Outcome::kBodyPlanFailed;
  zhttp1bodylimits limits;
  zrtHttp1BodyLimitsInit(&limits);
  limits.MaxBody = dialect.maxBody;
  zhttp1body reader;
  if (!zrtHttp1BodyInit(&reader, &plan, nullptr, 0, &limits)) return Outcome::kBodyInvalid;
  Vector<char> input;  // Not the head's buffer, which must stay where the fields point.
  if (!input.append(std::span(response.head).subspan(head.Bytes))) return Outcome::kLocalFailure;
  return readBody(connection, reader, input, response.body);
}

}  // namespace

std::string_view Response::field(std::string_view name) const {
  for (const zhttpfield& field : fields) {
    if (ascii::equalFold(asText(field.Name), name)) return asText(field.Value);
  }
  return {};
}

Outcome exchange(const Transport& transport, const Dialect& dialect, const Request& request,
                 Response& response) {
  response = {};
  Url url;
  if (!parseUrl(request.url, dialect.ipv6Literals, url)) return Outcome::kBadUrl;
  Vector<char> wire;
  Defer wipeCredentials([&] { zrtSecureZero(wire.data(), wire.size()); });
  if (!writeRequest(dialect, request, url, wire)) return Outcome::kLocalFailure;

  Connection connection(transport, request.cancel, request.deadline);
  if (Step step = connection.dial(url); step != Step::kDone) {
    return step == Step::kTimeout ? Outcome::kConnectTimeout : Outcome::kConnectFailed;
  }
  if (!connection.send({wire.data(), wire.size()})) return Outcome::kSendFailed;
  return readResponse(connection, dialect, request.method, response);
}

}  // namespace zrt::fetch
