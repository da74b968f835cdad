# Compiler flags of the four build variants.
set(VARIANT plain CACHE STRING "plain, address, thread or fuzz")

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_EXTENSIONS ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

add_compile_options(
  -Wall -Wextra -Werror -Wno-missing-field-initializers
  -ffile-prefix-map=${PROJECT_SOURCE_DIR}/=
  # The exported records are C unions and byte arrays that the runtime views as its own classes.
  -fno-strict-aliasing
  # A foreign thread's guard is one page, which a large frame such as RSA's could step over.
  -fstack-clash-protection
  "$<$<COMPILE_LANGUAGE:CXX>:-fno-exceptions;-fno-rtti>")

if(VARIANT STREQUAL plain)
  add_compile_options(-O2 -g1)
else()
  if(VARIANT STREQUAL address)
    set(sanitizers -fsanitize=address,undefined -fno-sanitize-recover=all)
  elseif(VARIANT STREQUAL thread)
    set(sanitizers -fsanitize=thread)
  elseif(VARIANT STREQUAL fuzz)
    set(sanitizers -fsanitize=address,undefined,fuzzer-no-link -fno-sanitize-recover=all)
    # Warnings are g++'s business. Clang is here for libFuzzer, and for the rules of core/lock.h.
    add_compile_options(-Wno-error -Werror=thread-safety)
  else()
    message(FATAL_ERROR "unknown VARIANT ${VARIANT}")
  endif()
  # C callers can pass any number for an enumeration, and the runtime refuses those it doesn't know.
  add_compile_options(-O1 -g1 -fno-omit-frame-pointer ${sanitizers} -fno-sanitize=enum)
  add_link_options(${sanitizers})
endif()
