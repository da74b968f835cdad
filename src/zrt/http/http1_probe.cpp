// Reads requests, each a 32-bit length and that many bytes, and answers each with a line: "-" if it
// is refused or incomplete, else in hexadecimal its method, target, body and length.
#include <iostream>

#include "zrt/http/http_testing.h"

using namespace zrt;

int main() {
  for (uint32 length; std::cin.read(reinterpret_cast<char*>(&length), sizeof length);) {
    std::string wire(length, 0), body(length, 0);
    std::cin.read(wire.data(), length);
    zhttpfield fields[100], trailers[100];
    zhttp1message message;
    zrtHttp1MessageInit(&message, fields, 100, trailers, 100);
    size_t size;
    if (zrtHttp1RequestMessageParse(bytesView(wire), false, &message, nullptr, nullptr, nullptr) !=
            ZHTTP1_READY ||
        !zrtHttp1MessageBodyCopy(&message, body.data(), length, &size)) {
      std::cout << "-\n";
      continue;
    }
    const zhttp1head& head = message.Head;
    for (uint8 byte : test::copyOf(head.Method) + " " + test::copyOf(head.Target) + " " +
                          body.substr(0, size) + " " + std::to_string(message.Wire.Size)) {
      std::cout << "0123456789abcdef"[byte >> 4] << "0123456789abcdef"[byte & 15];
    }
    std::cout << '\n';
  }
}
