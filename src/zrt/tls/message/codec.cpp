/*
 * Reports the faults that parsers and encoders find. A parser records its first fault and then
 * falls silent, while an encoder puts its subject in front of each complaint.
 */
#include "zrt/tls/message/codec.h"

#include <cstdio>

#include "zrt/tls/registry.h"

namespace zrt::tls {
namespace {

Failed complain(const Encoder& encoder, zerrkind kind, cstr complaint) {
  char message[128];
  std::snprintf(message, sizeof message, "%s %s", encoder.subject, complaint);
  // Misuse by the caller gets the general argument code; other complaints keep the code of the
  // format.
  ztlserror code = kind == ZERR_ARGUMENT ? ZTLS_ERROR_ARGUMENT : encoder.code;
  return encoder.call.fail(kind, code, message);
}

}  // namespace

bool Syntax::checkVersion(ztlsversion version) const {
  return isVersion(version) ||
         call.fail(ZERR_VALUE, ZTLS_ERROR_VERSION, "TLS message version is not supported");
}

void Parser::report(cstr message, size_t offset) {
  // Later rules still end up here, because the spoiled reader breaks them all, but they add no
  // second error.
  if (!reported_) syntax_.failAt(message, offset);
  giveUp();
}

bool parseNumber(const Syntax& syntax, zbytesview data, uint16* number, cstr message) {
  Parser in(syntax, data);
  uint16 value = in.u16();
  in.require(in.empty(), message);
  return in.publish(value, number);
}

bool Encoder::checkRoom(const void* output, size_t capacity, size_t size) const {
  // The Size function has already reported why, so no new error replaces its own.
  if (size == 0) return false;
  if (!output) return complain(*this, ZERR_ARGUMENT, "output is invalid");
  return size <= capacity || complain(*this, ZERR_RANGE, "output buffer is too small");
}

Failed Encoder::failOverlap() const {
  return complain(*this, ZERR_ARGUMENT, "input overlaps its output");
}

}  // namespace zrt::tls
