# The server: a library of everything under src/server, and the executable cvn.
set(generated ${PROJECT_BINARY_DIR}/generated)
file(MAKE_DIRECTORY ${generated})

collect_sources(server_sources src/server)
add_library(server STATIC ${server_sources})
target_include_directories(server PUBLIC sdk)

add_custom_target(build_stamp
  COMMAND ${CMAKE_COMMAND} -DOUTPUT=${generated}/build_stamp.h
          -P ${CMAKE_CURRENT_LIST_DIR}/build_stamp.cmake
  BYPRODUCTS ${generated}/build_stamp.h)
add_dependencies(server build_stamp)
set_source_files_properties(src/server/process/banner.cpp PROPERTIES
  INCLUDE_DIRECTORIES ${generated})

# add_extension(<name> MACROS … HEADERS … [LIBRARIES …] [LEAVE_OUT …]): offers a library to scripts.
# They get its headers, the macros defined as 1, and every function that the headers declare except
# those whose names begin with a word of LEAVE_OUT. The order of the calls is that of the registry.
function(add_extension name)
  cmake_parse_arguments(PARSE_ARGV 1 its "" "" "MACROS;HEADERS;LIBRARIES;LEAVE_OUT")
  link_statically(server ${its_LIBRARIES})
  string(JOIN "," entry ${its_MACROS} : ${its_HEADERS} : ${its_LEAVE_OUT})
  set(extensions ${extensions} ${name}:${entry} PARENT_SCOPE)
  set(extension_headers ${extension_headers} ${its_HEADERS} PARENT_SCOPE)
endfunction()

target_link_libraries(server PUBLIC libraries)
link_statically(server lzma)

add_extension(sqlite
  MACROS CVN_USE_SQLITE
  HEADERS /usr/include/sqlite3.h
  LIBRARIES sqlite3
  # What only some builds of SQLite have.
  LEAVE_OUT sqlite3_activate_ sqlite3_column_database_name sqlite3_column_origin_name
            sqlite3_column_table_name sqlite3_mutex_held sqlite3_mutex_notheld
            sqlite3_normalized_sql sqlite3_preupdate_ sqlite3_rtree_ sqlite3_snapshot_
            sqlite3_stmt_scanstatus sqlite3_unlock_notify sqlite3_win32_)

add_extension(ztp MACROS CVN_USE_ZTP2 HEADERS ${PROJECT_SOURCE_DIR}/include/ztp2.h)

# Debian has md4c only as shared libraries, so markdown.cpp carries those.
add_extension(md4c MACROS CVN_USE_MD4C HEADERS /usr/include/md4c.h /usr/include/md4c-html.h)
find_library(MD4C libmd4c.so REQUIRED)
find_library(MD4C_HTML libmd4c-html.so REQUIRED)
set_source_files_properties(src/server/script/markdown.cpp PROPERTIES
  COMPILE_DEFINITIONS "CVN_MD4C=\"${MD4C}\";CVN_MD4C_HTML=\"${MD4C_HTML}\""
  OBJECT_DEPENDS "${MD4C};${MD4C_HTML}")

file(GLOB acme_headers CONFIGURE_DEPENDS include/zacme.h include/zacme/*.h)
add_extension(zacme
  MACROS CVN_USE_ZACME ZACME_MODULE_ALL ZACME_MODULE_ACME_CORE ZACME_MODULE_ACME_FLOW
         ZACME_MODULE_ACME_STORE ZACME_MODULE_DNS_TXT
  HEADERS ${acme_headers})

add_extension(qrcodegen
  MACROS CVN_USE_QRCODEGEN
  HEADERS /usr/include/qrcodegen/qrcodegen.h ${PROJECT_SOURCE_DIR}/include/qrpng.h)

add_extension(zjwt MACROS CVN_USE_ZJWT HEADERS ${PROJECT_SOURCE_DIR}/include/zjwt.h)

add_extension(zoauth2 MACROS CVN_USE_ZOAUTH2 HEADERS ${PROJECT_SOURCE_DIR}/include/zoauth2.h)

add_extension(webview MACROS CVN_USE_WEBVIEW HEADERS ${PROJECT_SOURCE_DIR}/sdk/cvn_webview.h)

# Scripts find the C library's functions in the running process, so libm has to be there as well.
target_link_libraries(server PUBLIC -Wl,--push-state,--no-as-needed,-lm,--pop-state)

# Fuzzers compile no scripts, and the table of exports would pull in the whole runtime. The server is
# built with them only for clang to check its locks.
if(VARIANT STREQUAL fuzz)
  add_dependencies(fuzzers server)
else()
  # libtcc as one object. It opens its files through tcc_vfs_open, finds libraries as libraries.h
  # says, ends and locks as compiler_calls.cpp does, and hides all but its interface and what else we
  # call: it has globals with names such as `file` and `next`. Three of its members differ by
  # themselves: after an error the code generator always ends the compile, since it can't go on, the
  # preprocessor reads through source_text.cpp, and static libraries pass static_libraries.cpp.
  find_library(STATIC_tcc libtcc.a REQUIRED)
  set(libtcc_sections ${CMAKE_CURRENT_LIST_DIR}/libtcc.ld)
  set(guarded new set_lib_path set_options set_output_type add_include_path add_sysinclude_path
              add_library_path define_symbol undefine_symbol add_symbol add_file add_library
              compile_string relocate output_file)
  list(TRANSFORM guarded REPLACE ".+" "--redefine-sym=tcc_\\0=libtcc_\\0")
  add_custom_command(
    OUTPUT ${generated}/libtcc.o
    COMMAND ${CMAKE_COMMAND} -E copy ${STATIC_tcc} libtcc.a
    COMMAND ${CMAKE_AR} x libtcc.a tccgen.o tccpp.o libtcc.o
    COMMAND ${CMAKE_OBJCOPY} --redefine-sym _tcc_error_noabort=_tcc_error tccgen.o
    COMMAND ${CMAKE_OBJCOPY} --redefine-sym read=cvnReadSource tccpp.o
    COMMAND ${CMAKE_OBJCOPY} --redefine-sym tcc_load_archive=cvnLoadArchive libtcc.o
    COMMAND ${CMAKE_AR} r libtcc.a tccgen.o tccpp.o libtcc.o
    COMMAND ${CMAKE_LINKER} -r -T ${libtcc_sections} --whole-archive libtcc.a -o libtcc.o
    COMMAND ${CMAKE_OBJCOPY} --redefine-sym open=tcc_vfs_open --redefine-sym dlopen=cvnLoadLibrary
            --redefine-sym dlsym=cvnFindInLibraries ${guarded}
            --redefine-sym sem_wait=cvnLockCompiler --redefine-sym sem_post=cvnUnlockCompiler
            --redefine-sym exit=cvnLeaveCompiler --redefine-sym __assert_fail=cvnFailAssertion
            --redefine-sym _tcc_error=tcc_error --redefine-sym find_section=tcc_find_section
            --wildcard --keep-global-symbol=tcc_* --keep-global-symbol=libtcc_* libtcc.o
    WORKING_DIRECTORY ${generated}
    DEPENDS ${STATIC_tcc} ${libtcc_sections}
    VERBATIM)

  file(GLOB public_headers CONFIGURE_DEPENDS include/zrt/*.h sdk/*.h)
  set(generator ${PROJECT_SOURCE_DIR}/tools/script_sdk.py)
  add_custom_command(
    OUTPUT ${generated}/built_in.c
    BYPRODUCTS ${generated}/archive.bin
    COMMAND ${PYTHON} -B ${generator} ${generated} ${extensions}
    DEPENDS ${generator} ${public_headers} ${extension_headers} ${STATIC_tcc}
    COMMENT "Generating the headers and symbols for scripts"
    VERBATIM)
  target_sources(server PRIVATE ${generated}/libtcc.o ${generated}/built_in.c)
  set_source_files_properties(${generated}/built_in.c PROPERTIES
    OBJECT_DEPENDS ${generated}/archive.bin)

  add_executable(cvn src/main.cpp)
  # Bound at once: binding a call lazily saves registers, and so secrets, on the stack.
  target_link_libraries(cvn server -static-libstdc++ -static-libgcc -Wl,-z,now)
  if(TARGET tests)
    add_dependencies(tests cvn)
  endif()
endif()

file(GLOB server_folders CONFIGURE_DEPENDS LIST_DIRECTORIES true src/server/*)
foreach(folder ${server_folders} ${PROJECT_SOURCE_DIR}/tests)
  add_folder_tests(${folder} server)
endforeach()
