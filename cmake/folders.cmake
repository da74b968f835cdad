# Turns folders into source lists, test programs and fuzzers.
enable_testing()
add_custom_target(fuzzers)

# The server builds without GoogleTest, but then there is no target `tests`: so ./test, which installs
# the package, sees that it has to configure again.
find_package(GTest QUIET)
# Debian's own interpreter, which sees the python3-* packages.
find_program(PYTHON python3 HINTS /usr/bin REQUIRED)

# collect_sources(<variable> <folder>...): the product code in and below the folders.
function(collect_sources variable)
  list(TRANSFORM ARGN APPEND /*.cpp OUTPUT_VARIABLE patterns)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${patterns})
  list(FILTER sources EXCLUDE REGEX "_(test|fuzz|probe)\\.cpp$")
  set(${variable} ${sources} PARENT_SCOPE)
endfunction()

# add_folder_tests(<folder> <library>): the tests and fuzzers in and below the folder.
function(add_folder_tests folder library)
  if(VARIANT STREQUAL fuzz)
    file(GLOB_RECURSE fuzzers CONFIGURE_DEPENDS ${folder}/*_fuzz.cpp)
    foreach(source ${fuzzers})
      cmake_path(GET source STEM fuzzer)
      add_executable(${fuzzer} EXCLUDE_FROM_ALL ${source})
      target_link_libraries(${fuzzer} ${library} -fsanitize=fuzzer)
      add_dependencies(fuzzers ${fuzzer})
    endforeach()
    return()
  elseif(NOT GTest_FOUND)
    return()
  endif()

  cmake_path(GET folder FILENAME name)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*_test.cpp)
  if(sources)
    add_executable(${name}_test EXCLUDE_FROM_ALL ${sources})
    target_compile_options(${name}_test PRIVATE -O1)  # Tests spend their time being compiled.
    target_link_libraries(${name}_test ${library} test_support)
    add_test(NAME ${name} COMMAND ${name}_test --gtest_brief=1)
    add_dependencies(tests ${name}_test)
  endif()

  file(GLOB_RECURSE probes CONFIGURE_DEPENDS ${folder}/*_probe.cpp)
  foreach(source ${probes})
    cmake_path(GET source STEM probe)
    add_executable(${probe} EXCLUDE_FROM_ALL ${source})
    target_link_libraries(${probe} ${library})
    add_dependencies(tests ${probe})
  endforeach()

  file(GLOB_RECURSE scripts CONFIGURE_DEPENDS ${folder}/*_test.py)
  foreach(script ${scripts})
    cmake_path(GET script STEM stem)
    add_test(NAME ${name}/${stem} COMMAND ${PYTHON} -B ${script} ${PROJECT_BINARY_DIR})
    set_tests_properties(${name}/${stem} PROPERTIES ENVIRONMENT CVN_VARIANT=${VARIANT})
  endforeach()

  include(${folder}/tests.cmake OPTIONAL)
endfunction()

if(GTest_FOUND)
  add_custom_target(tests)
  collect_sources(support_sources src/testing)
  add_library(test_support STATIC EXCLUDE_FROM_ALL ${support_sources})
  target_link_libraries(test_support PUBLIC zrt GTest::gtest_main)
endif()
