# OpenSSL is the tests' peer. The product never links it.
if(TARGET tls_test)
  target_link_libraries(tls_test ssl crypto)
endif()
