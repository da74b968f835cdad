// The cost of a line in a file, from one and from eight threads, beside spdlog. Both write the same
// line, hand each to the system at once, queue at most 1024 and lose none. The time ends when the
// last line has been written.
#define SPDLOG_NO_EXCEPTIONS
#include <spdlog/async.h>
#include <spdlog/sinks/basic_file_sink.h>
#include <unistd.h>

#include <cstdio>
#include <ctime>
#include <filesystem>
#include <thread>
#include <vector>

#include "measure.h"
#include "zrt/logger.h"

namespace {

constexpr int kLines = 160'000;
constexpr char kFormat[] = "request %d from %s is done";

enum Way { kDirect, kAsync, kRing };

void logFrom(int threadCount, auto logLine) {
  std::vector<std::jthread> threads;
  for (int i = 0; i < threadCount; i++) {
    threads.emplace_back([&] {
      for (int line = 0; line < kLines / threadCount; line++) logLine(line);
    });
  }
}

void runOurs(const char* path, Way way, int threads) {
  zlogfileoptions options;
  zrtLogFileOptionsInit(&options, path);
  zlogsink* file = zrtLogTextFile(&options, nullptr);
  zlogasyncconfig blocking;
  zrtLogAsyncConfigInit(&blocking);
  blocking.Full = ZLOG_ASYNC_BLOCK;

  // A queue ends by flushing its target, and the peer's flush doesn't wait for the disk.
  zlogsinkconfig unsynced{
      .Write = [](const zlogrecord* record,
                  ptr file) { return zrtLogSinkSubmit(static_cast<zlogsink*>(file), record); },
      .UserData = file};
  zlogsink* target = zrtLogSinkCreate(&unsynced);
  zlogger* logger = zrtLogCreate({"app", 3}, ZLOG_INFO);
  if (way == kDirect) zrtLogAttach(logger, file);
  if (way == kAsync) zrtLogAddAsync(logger, target, &blocking);
  if (way == kRing) zrtLogAddRing(logger, target, nullptr);
  logFrom(threads, [&](int line) {
    while (zrtLogPrintf(logger, ZLOG_INFO, kFormat, line, "bob") == ZLOG_RESULT_DROPPED) {
      std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
  });
  zrtLogFree(logger);
  zrtLogSinkFree(target);
  zrtLogSinkFree(file);
}

// It has no ring, so its blocking queue stands in for one.
void runPeer(const char* path, Way way, int threads) {
  auto file = std::make_shared<spdlog::sinks::basic_file_sink_mt>(path);
  auto pool = std::make_shared<spdlog::details::thread_pool>(1024, 1);
  std::shared_ptr<spdlog::logger> logger =
      way == kDirect ? std::make_shared<spdlog::logger>("app", file)
                     : std::make_shared<spdlog::async_logger>("app", file, pool);
  logger->set_pattern("%Y-%m-%dT%H:%M:%S.%fZ INFO %n - %v", spdlog::pattern_time_type::utc);
  logger->flush_on(spdlog::level::info);
  logFrom(threads, [&](int line) { logger->info("request {} from {} is done", line, "bob"); });
}

// The best nanoseconds a line.
struct Cost {
  double wall = 1e9, processor = 1e9;
  uintmax_t bytes = 0;

  void measure(auto run, const std::string& path, Way way, int threads) {
    std::clock_t start = std::clock();
    wall = std::min(wall, bench::seconds([&] { run(path.c_str(), way, threads); }) * 1e9 / kLines);
    processor = std::min(processor, (std::clock() - start) * 1e9 / CLOCKS_PER_SEC / kLines);
    bytes = std::filesystem::file_size(path);
    std::filesystem::remove(path);
  }
};

}  // namespace

int main() {
  std::string folder = std::filesystem::temp_directory_path() / "bench-log-XXXXXX";
  if (!mkdtemp(folder.data())) return 1;
  std::printf("ns a line (spdlog's, and its over ours)\n");
  for (auto [way, name] : {std::pair(kDirect, "direct"), {kAsync, "async"}, {kRing, "ring"}}) {
    for (int threads : {1, 8}) {
      Cost ours, peer;
      for (int round = 0; round < 3; round++) {
        ours.measure(runOurs, folder + "/log", way, threads);
        peer.measure(runPeer, folder + "/log", way, threads);
      }
      std::printf("%-6s %d threads   wall %5.0f (%5.0f, %.2f)   processor %5.0f (%5.0f, %.2f)%s\n",
                  name, threads, ours.wall, peer.wall, peer.wall / ours.wall, ours.processor,
                  peer.processor, peer.processor / ours.processor,
                  ours.bytes == peer.bytes ? "" : "   THE FILES DIFFER");
    }
  }
  std::filesystem::remove(folder);
}
