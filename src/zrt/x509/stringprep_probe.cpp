// Reads pairs of distinguished names as lines of hexadecimal, and prints how each pair compares.
#include <iostream>

#include "zrt/x509.h"

int main() {
  for (std::string left, right; std::cin >> left >> right;) {
    auto decode = [](std::string& text) {
      size_t size = 0;
      zrtHexDecode({text.data(), text.size()}, text.data(), text.size(), &size, 0);
      return zbytesview{reinterpret_cast<cbytes>(text.data()), size};
    };
    std::cout << zrtX509NameEqual(decode(left), decode(right)) << '\n';
  }
  zrtClearError();
}
