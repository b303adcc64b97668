// A TCP client that only sends and receives bytes, for the tests of the simulated devices.
#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <string>
#include <string_view>

#include "base/clock.h"
#include "base/socket.h"
#include "test_support/test_video.h"

namespace test_devices {

class PlainClient {
 public:
  explicit PlainClient(uint16_t port)
      : socket_(base::ConnectTcp(*base::ResolveIpv4("127.0.0.1", port), kTimeout)) {
    EXPECT_TRUE(socket_);
  }

  explicit PlainClient(base::Socket connected) : socket_(std::move(connected)) {}

  void Send(std::string_view bytes) {
    EXPECT_TRUE(base::SendAll(socket_.fd(), bytes.data(), bytes.size(), kTimeout));
  }

  // Returns exactly "size" bytes, or fewer if the device closes the connection or takes too long.
  std::string ReadBytes(size_t size) {
    std::string bytes(size, '\0');
    size_t receivedSize = 0;
    while (receivedSize < size && base::WaitUntilReadable(socket_.fd(), kTimeout)) {
      const ssize_t count = recv(socket_.fd(), &bytes[receivedSize], size - receivedSize, 0);
      if (count <= 0) break;
      receivedSize += count;
    }
    bytes.resize(receivedSize);
    return bytes;
  }

  std::string ReadToEnd() {
    std::string all;
    for (std::string byte; !(byte = ReadBytes(1)).empty();) all += byte;
    return all;
  }

  // Returns true if no data arrives within 150 milliseconds.
  bool ReceivesNothing() {
    return !base::WaitUntilReadable(socket_.fd(), std::chrono::milliseconds(150));
  }

  // Discards data until no more arrives. Returns false if that takes too long or if the connection
  // ends.
  bool StopsReceiving() {
    char buffer[1 << 16];
    const auto end = base::Clock::now() + kTimeout;
    while (!ReceivesNothing()) {
      if (recv(socket_.fd(), buffer, sizeof buffer, 0) <= 0 || base::Clock::now() > end)
        return false;
    }
    return true;
  }

 private:
  static constexpr std::chrono::seconds kTimeout{20};
  base::Socket socket_;
};

// Returns the bytes for a text of hexadecimal digits. Spaces are ignored.
inline std::string FromHex(std::string_view digits) {
  std::string bytes;
  int highDigit = -1;
  for (const char digit : digits) {
    if (digit == ' ') continue;
    const int value = digit <= '9' ? digit - '0' : digit - 'A' + 10;
    if (highDigit < 0) {
      highDigit = value;
    } else {
      bytes += static_cast<char>(highDigit << 4 | value);
      highDigit = -1;
    }
  }
  return bytes;
}

// Returns a number of up to eight bytes, which is little-endian unless isBigEndian is true.
inline uint64_t ReadNumber(std::string_view bytes, size_t offset, size_t size,
                           bool isBigEndian = false) {
  uint64_t number = 0;
  for (size_t i = 0; i < size; ++i) {
    const auto byte = static_cast<uint8_t>(bytes.at(offset + i));
    number |= static_cast<uint64_t>(byte) << 8 * (isBigEndian ? size - 1 - i : i);
  }
  return number;
}

inline test_support::AccessUnit ToAccessUnit(std::string_view bytes) {
  return {.data = {bytes.begin(), bytes.end()}};
}

}  // namespace test_devices
