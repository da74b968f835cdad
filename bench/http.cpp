// Parses request heads beside http-parser, which is given callbacks that keep the same views.
#include <http_parser.h>

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "measure.h"
#include "zrt/core/view.h"
#include "zrt/http1.h"

namespace {

constexpr int kRepeats = 200000;

constexpr std::string_view kBrowser =
    "GET /articles/2026/12/index.html?ref=front&page=2 HTTP/1.1\r\n"
    "Host: www.example.com\r\n"
    "Connection: keep-alive\r\n"
    "sec-ch-ua: \"Chromium\";v=\"140\", \"Not=A?Brand\";v=\"24\"\r\n"
    "sec-ch-ua-mobile: ?0\r\n"
    "sec-ch-ua-platform: \"Linux\"\r\n"
    "Upgrade-Insecure-Requests: 1\r\n"
    "User-Agent: Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) "
    "Chrome/140.0.0.0 Safari/537.36\r\n"
    "Accept: text/html,application/xhtml+xml,application/xml;q=0.9,image/avif,image/webp,"
    "image/apng,*/*;q=0.8\r\n"
    "Sec-Fetch-Site: same-origin\r\n"
    "Sec-Fetch-Mode: navigate\r\n"
    "Sec-Fetch-Dest: document\r\n"
    "Referer: https://www.example.com/articles/\r\n"
    "Accept-Encoding: gzip, deflate, br, zstd\r\n"
    "Accept-Language: en-GB,en;q=0.9\r\n"
    "Cookie: session=8f14e45fceea167a5a36dedd4bea2543; theme=dark; consent=1\r\n\r\n";

constexpr std::string_view kApi =
    "POST /v1/orders HTTP/1.1\r\n"
    "Host: api.example.com\r\n"
    "Authorization: Bearer c9f0f895fb98ab9159f51fd0297e236d\r\n"
    "Content-Type: application/json\r\n"
    "Content-Length: 0\r\n\r\n";

struct Views {
  zstrview items[100];
  size_t count;
};

void ours(std::string_view request) {
  zhttpfield fields[48];
  zhttp1head head;
  zrtHttp1HeadInit(&head, fields, std::size(fields));
  for (int i = 0; i < kRepeats; ++i) {
    if (zrtHttp1RequestParse(zrt::bytesView(request), &head, nullptr, nullptr) != ZHTTP1_READY) {
      std::abort();
    }
  }
}

void theirs(std::string_view request) {
  http_parser_settings settings{};
  settings.on_url = settings.on_header_field =
      settings.on_header_value = [](http_parser* parser, const char* text, size_t size) {
        auto& views = *static_cast<Views*>(parser->data);
        views.items[views.count++] = {text, size};
        return 0;
      };
  Views views;
  http_parser parser{.data = &views};
  for (int i = 0; i < kRepeats; ++i) {
    views.count = 0;
    http_parser_init(&parser, HTTP_REQUEST);
    if (http_parser_execute(&parser, &settings, request.data(), request.size()) != request.size()) {
      std::abort();
    }
  }
}

}  // namespace

int main() {
  std::printf("%-8s %10s %14s %7s\n", "head", "zrt ns", "http-parser ns", "ratio");
  for (auto [name, request] : {std::pair("browser", kBrowser), std::pair("API", kApi)}) {
    double own = bench::bestSeconds([&] { ours(request); }, 9) * 1e9 / kRepeats;
    double peer = bench::bestSeconds([&] { theirs(request); }, 9) * 1e9 / kRepeats;
    std::printf("%-8s %10.0f %14.0f %6.1fx\n", name, own, peer, peer / own);
  }
}
