// A websocket client of the tests' own, on bare sockets: it sends what it is told to, also what no library would.
#pragma once

#include <asio/connect.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/read.hpp>
#include <asio/read_until.hpp>
#include <asio/streambuf.hpp>
#include <asio/write.hpp>
#include <cstdint>
#include <iterator>
#include <stdexcept>
#include <string>
#include <thread>

namespace test_support {

class WebsocketPeer {
 public:
  enum Opcode : uint8_t { Text = 1, Binary = 2, Close = 8 };
  struct Frame {
    uint8_t opcode = 0;
    std::string payload;
  };

  // Tries for two seconds, since servers need a moment to listen.
  explicit WebsocketPeer(uint16_t port) : port_(port) {
    for (int attempt = 0;; ++attempt) {
      std::error_code error;
      socket_.connect({asio::ip::address_v4::loopback(), port}, error);
      if (!error) return;
      if (attempt == 200) throw std::system_error(error);
      socket_ = asio::ip::tcp::socket(context_);
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  }

  void write(const std::string& bytes) { asio::write(socket_, asio::buffer(bytes)); }

  // Returns the status line's code.
  int handshake(const std::string& extra_headers = "") {
    write("GET / HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(port_) +
          "\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\n"
          "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n" +
          extra_headers + "\r\n");
    return read_status();
  }

  int read_status() {
    const size_t length = asio::read_until(socket_, received_, "\r\n\r\n");
    const std::string head = take(length);
    return std::stoi(head.substr(head.find(' ')));
  }

  // A whole frame with an empty mask, which leaves the payload readable.
  void send(const std::string& payload, uint8_t opcode = Text) {
    std::string frame{static_cast<char>(0x80 | opcode)};
    const int length_bytes = payload.size() < 126 ? 0 : payload.size() < 65536 ? 2 : 8;
    frame += static_cast<char>(0x80 | (length_bytes == 0 ? payload.size() : length_bytes == 2 ? 126 : 127));
    for (int i = length_bytes - 1; i >= 0; --i) frame += static_cast<char>(payload.size() >> (8 * i));
    write(frame + std::string(4, '\0') + payload);
  }

  Frame receive() {
    const std::string head = read(2);
    size_t length = static_cast<uint8_t>(head[1]);
    if (length >= 126) {
      const std::string bytes = read(length == 126 ? 2 : 8);
      length = 0;
      for (const char byte : bytes) length = length << 8 | static_cast<uint8_t>(byte);
    }
    return {static_cast<uint8_t>(head[0] & 0x0F), read(length)};
  }

  std::string ask(const std::string& text) {
    send(text);
    return receive().payload;
  }

  asio::ip::tcp::socket& socket() { return socket_; }

 private:
  std::string read(size_t length) {
    if (received_.size() < length) asio::read(socket_, received_, asio::transfer_at_least(length - received_.size()));
    return take(length);
  }

  std::string take(size_t length) {
    const auto begin = asio::buffers_begin(received_.data());
    std::string bytes(begin, begin + static_cast<std::ptrdiff_t>(length));
    received_.consume(length);
    return bytes;
  }

  uint16_t port_;
  asio::io_context context_;
  asio::ip::tcp::socket socket_{context_};
  asio::streambuf received_;
};

// One whose handshake was accepted.
class OpenWebsocketPeer : public WebsocketPeer {
 public:
  explicit OpenWebsocketPeer(uint16_t port) : WebsocketPeer(port) {
    if (handshake() != 101) throw std::runtime_error("the handshake was refused");
  }
};

}  // namespace test_support
