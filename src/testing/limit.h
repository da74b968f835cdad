#pragma once

#include <sys/resource.h>

#include <csignal>

namespace zrt::test {

// Lowers one of the process's limits for a scope. RLIMIT_FSIZE makes a disk that is full.
class Limit {
 public:
  Limit(int resource, rlim_t value) : resource_(resource) {
    std::signal(SIGXFSZ, SIG_IGN);
    getrlimit(resource, &before_);
    rlimit lowered{value, before_.rlim_max};
    setrlimit(resource, &lowered);
  }
  Limit(const Limit&) = delete;
  ~Limit() { setrlimit(resource_, &before_); }

 private:
  int resource_;
  rlimit before_;
};

}  // namespace zrt::test
