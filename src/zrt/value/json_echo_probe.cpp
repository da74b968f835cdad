// For each "size\ntext" on its input, prints one line: the text read and written again, or "!".
#include <iostream>
#include <string>

#include "zrt/json.h"

int main() {
  for (size_t size; std::cin >> size && std::cin.get();) {
    std::string text(size, '\0');
    std::cin.read(text.data(), size);
    zvalue* value = zrtJsonParse({text.data(), size});
    str echo = value ? zrtJsonStringify(value, false, nullptr) : nullptr;
    std::cout << (echo ? echo : "!") << '\n';
    zrtFree(echo);
    zrtValueRelease(value);
  }
}
