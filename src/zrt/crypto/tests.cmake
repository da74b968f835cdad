# OpenSSL is the tests' oracle. The product never links it.
if(TARGET crypto_test)
  target_link_libraries(crypto_test crypto)
  target_link_libraries(key_constant_time_probe crypto)
endif()
