#include "server/process/banner.h"

#include <cstdio>

#include "build_stamp.h"
#include "cvnbase.h"

namespace cvn {

void printUsage() {
  std::puts(
      "cvn - zrt deployment host\n"
      "usage: cvn [config] [--no-vfs] [--version]\n"
      "  config     path to cvn.json (default: <appdir>/cvn.json or app pack)\n"
      "  --no-vfs   ignore the appended app pack, use on-disk files only\n"
      "  --version  print version and built-in extension list, then exit\n"
      "subcommand:\n"
      "  cvn pack <site-dir> -o <out.exe>       pack site onto cvn (single-file deploy)\n"
      "  cvn pack --list/--extract/--strip <exe> inspect / unpack / restore");
}

void printVersion() {
  std::printf("[cvn] Corvane 1.0.0 (commit %s, %s, linux)\n", kBuildCommit, kBuildDate);
  std::printf("[cvn] extensions (%u):", cvnExtensionCount());
  for (uint32 i = 0; i < cvnExtensionCount(); ++i) {
    std::printf("%s %s", i ? "," : "", cvnExtensionName(i));
  }
  std::puts("");
}

}  // namespace cvn
