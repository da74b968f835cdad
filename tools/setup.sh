# Shared by ./run, ./test and the benchmarks: installs what is missing and builds. Sourced from the
# project's root.

BUILD_PACKAGES=(g++ binutils cmake ninja-build python3 tcc libtcc-dev liblzma-dev libsqlite3-dev
  pkgconf libboost-context-dev libre2-dev zlib1g-dev libqrcodegen-dev libmd4c-dev libmd4c-html0-dev)
TEST_PACKAGES=(libgtest-dev libssl-dev openssl ca-certificates python3-h11
  python3-cryptography-vectors gnutls-bin valgrind clang-format python3-websockets zbar-tools)
TEST_PACKAGES+=(libwebkit2gtk-4.1-0 xvfb xdotool)  # For app windows.
TEST_PACKAGES+=(microsocks tinyproxy-bin)  # Real proxies to tunnel through.
TEST_PACKAGES+=(python3-jwt python3-cryptography python3-botocore)  # To check signatures.
TEST_PACKAGES+=(pebble curl iproute2 strace)  # A real ACME server, and the means to test with it.
FUZZ_PACKAGES=(clang libclang-rt-dev)
BENCH_PACKAGES=(nginx-light wrk curl openssl libuv1-dev rapidjson-dev libabsl-dev
  libhttp-parser-dev libctemplate-dev libwebsockets-dev libspdlog-dev)

# install_packages PACKAGE...
install_packages() {
  local package missing=() root=()
  local installed
  installed=$(dpkg-query -W -f '${db:Status-Status}:${Package}\n' "$@" 2>/dev/null || true)
  for package; do
    grep -qxF "installed:$package" <<<"$installed" || missing+=("$package")
  done
  ((${#missing[@]})) || return 0
  echo "installing ${missing[*]}"
  ((EUID == 0)) || root=(sudo)
  "${root[@]}" apt-get update -qq
  "${root[@]}" env DEBIAN_FRONTEND=noninteractive \
    apt-get install -qq -y --no-install-recommends "${missing[@]}"
}

# build_directory VARIANT, which is plain, address, thread or fuzz.
build_directory() {
  if [[ $1 == plain ]]; then echo build; else echo "build/$1"; fi
}

# build VARIANT TARGET...
build() {
  local variant=$1 directory cache source options=()
  shift
  directory=$(build_directory "$variant")
  [[ $variant != fuzz ]] || options=(-DCMAKE_C_COMPILER=clang -DCMAKE_CXX_COMPILER=clang++)
  # In a copied or moved project, ninja would build the sources of the original.
  cache=$directory/CMakeCache.txt
  source=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$cache" 2>/dev/null || true)
  [[ $source -ef . ]] || rm -f "$cache" "$directory/build.ninja"
  # Configured again when a target is unknown: its packages may have arrived since the last time.
  if ! ninja -C "$directory" -t query "$@" &>/dev/null; then
    cmake -S . -B "$directory" -G Ninja --log-level=WARNING -DVARIANT="$variant" "${options[@]}"
  fi
  cmake --build "$directory" --target "$@"
}
