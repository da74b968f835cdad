// Eight threads log the lines of the input, given in hexadecimal, to the rotating JSON file that
// the argument names. Each is a message, and the name and value of a field.
#include <iostream>
#include <string>
#include <thread>
#include <vector>

#include "zrt/logger.h"

int main(int, char** arguments) {
  std::vector<std::string> texts;
  for (std::string hex; std::getline(std::cin, hex);) {
    std::string& text = texts.emplace_back();
    for (size_t i = 0; i < hex.size(); i += 2)
      text += char(std::stoi(hex.substr(i, 2), nullptr, 16));
  }
  zlogfileoptions options;
  zrtLogFileOptionsInit(&options, arguments[1]);
  options.MaxBytes = 200'000;
  options.BackupCount = 20;
  zlogger* logger = zrtLogCreate({}, ZLOG_INFO);
  zrtLogAddJsonFile(logger, &options, nullptr);
  std::vector<std::jthread> threads;
  for (size_t first = 0; first < 8; first++) {
    threads.emplace_back([&, first] {
      for (size_t i = first; i < texts.size(); i += 8) {
        zstrview text{texts[i].data(), texts[i].size()};
        zlogfield field = zrtLogFieldString(text, text);
        zrtLogSource(logger, ZLOG_INFO, text, &field, 1, {}, {}, i + 1, 0);
      }
    });
  }
  threads.clear();
  zrtLogFree(logger);
}
