# The Unicode tables for comparing the names in certificates.
set(stringprep_generator ${PROJECT_SOURCE_DIR}/tools/stringprep_tables.py)
add_custom_command(
  OUTPUT stringprep_tables.cpp
  COMMAND ${PYTHON} -B ${stringprep_generator} stringprep_tables.cpp
  DEPENDS ${stringprep_generator}
  VERBATIM)
target_sources(zrt PRIVATE stringprep_tables.cpp)
