#pragma once

#include <asio/ip/tcp.hpp>
#include <cstdint>
#include <random>

namespace test_support {

// One that the system gives to no outgoing connection before a server listens there.
inline uint16_t free_port() {
  std::random_device random;
  std::uniform_int_distribution<uint16_t> ports(10000, 32767);
  asio::io_context context;
  while (true) {
    const asio::ip::tcp::endpoint endpoint(asio::ip::address_v4::loopback(), ports(random));
    asio::ip::tcp::acceptor acceptor(context, endpoint.protocol());
    std::error_code error;
    acceptor.bind(endpoint, error);
    if (!error) return endpoint.port();
  }
}

}  // namespace test_support
