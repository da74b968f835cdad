// Statements that exist only in a sanitizer's build, and the sanitizers' interfaces for them.
#pragma once

#ifdef __has_feature
#define HAS_COMPILER_FEATURE __has_feature
#else
#define HAS_COMPILER_FEATURE(feature) 0
#endif

#if defined(__SANITIZE_ADDRESS__) || HAS_COMPILER_FEATURE(address_sanitizer)
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>
#define IF_ADDRESS_SANITIZER(...) __VA_ARGS__
#else
#define IF_ADDRESS_SANITIZER(...)
#endif

#if defined(__SANITIZE_THREAD__) || HAS_COMPILER_FEATURE(thread_sanitizer)
#include <sanitizer/tsan_interface.h>
#define IF_THREAD_SANITIZER(...) __VA_ARGS__
#else
#define IF_THREAD_SANITIZER(...)
#endif
