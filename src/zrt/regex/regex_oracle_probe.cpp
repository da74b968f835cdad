// For regex_oracle_test.py. Answers each line "pattern text" with a line of: the spans of all
// captures of all matches; whether the whole text matches; the text replaced; and its fields.
#include <iostream>

#include "zrt/regex/regex.h"

using namespace zrt;

int main() {
  for (std::string line; std::getline(std::cin, line);) {
    const size_t gap = line.find(' ');
    regex::RegexPtr regex(zrtRegexCompile({line.data(), gap}));
    if (!regex) return 1;
    const zstrview text = strView(std::string_view(line).substr(gap + 1));
    Handle<zregexmatcher, zrtRegexMatcherFree> matcher(zrtRegexMatcherCreate(regex.get()));
    for (int found = zrtRegexMatcherFind(matcher.get(), text, 0); found == ZREGEX_MATCH;
         found = zrtRegexMatcherNext(matcher.get())) {
      zregexcapture each;
      for (size_t i = 0; zrtRegexMatcherCapture(matcher.get(), i, &each); ++i) {
        each.Matched ? std::cout << each.Span.Begin << '-' << each.Span.End << ','
                     : std::cout << ',';
      }
    }
    Owned<char> replaced(zrtRegexReplace(regex.get(), text, strView("<$0>")));
    std::cout << ';' << zrtRegexFullTest(regex.get(), text) << ';' << replaced.get() << ';';
    Handle<zstrlist, zrtStrListFree> fields(zrtRegexSplit(regex.get(), text));
    for (zstrview field : std::span(fields->Items, fields->Count)) std::cout << field.Data << ',';
    std::cout << '\n';
  }
}
