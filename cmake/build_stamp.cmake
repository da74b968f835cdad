# Run at every build: writes the commit and the day into OUTPUT, and touches it only if they are new.
execute_process(COMMAND git rev-parse --short HEAD WORKING_DIRECTORY ${CMAKE_CURRENT_LIST_DIR}
                OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
if(NOT commit)
  set(commit unknown)
endif()
string(TIMESTAMP day "%Y-%m-%d" UTC)
file(CONFIGURE OUTPUT ${OUTPUT} CONTENT [[
constexpr const char* kBuildCommit = "@commit@";
constexpr const char* kBuildDate = "@day@";
]])
