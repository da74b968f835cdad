# Each bench/x.cpp becomes build/bench_x, linked with the peer that it is measured against.
set(peer_http http_parser)
set(peer_echo uv)
set(peer_crypto crypto)
set(peer_map absl_raw_hash_set absl_hash absl_city absl_low_level_hash)
set(peer_public_key crypto)

file(GLOB benchmarks CONFIGURE_DEPENDS ${CMAKE_CURRENT_LIST_DIR}/*.cpp)
foreach(source ${benchmarks})
  cmake_path(GET source STEM name)
  add_executable(bench_${name} EXCLUDE_FROM_ALL ${source})
  target_compile_definitions(bench_${name} PRIVATE NDEBUG)
  target_link_libraries(bench_${name} zrt ${peer_${name}})
endforeach()
