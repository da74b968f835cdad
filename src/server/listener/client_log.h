// What clients can set off, on the console. Anybody can do so as often as they like, so only a few
// lines of each kind are printed in ten seconds.
#pragma once

#include <string_view>

#include "zrt/error.h"

namespace cvn {

// From any thread.
void logAcceptFailure(const zerror* error);
// The error may be null.
void logHandshakeFailure(const zerror* error);

// The system doesn't let the server read a file of a site.
void logForbiddenFile(cstr site, std::string_view path);

// An app answers only its own user and pages, and this is neither.
void logStranger(cstr app, std::string_view who);

// A script has sent something, and then left the answer to the files. The path comes without its
// query, which may hold a secret.
void logAnswerAndFallback(cstr script, zstrview path);
// It says that it has sent an answer, and hasn't sent anything.
void logNoAnswer(cstr script, zstrview path);
// Its EventData has left as much as the server buffers, so no more comes until it takes some.
void logFullBuffer(cstr script, size_t size);

}  // namespace cvn
