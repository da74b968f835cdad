# OpenSSL is the peer of the tests over TLS. The product never links it.
if(TARGET websocket_test)
  target_link_libraries(websocket_test ssl crypto)
endif()
