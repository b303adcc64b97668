// What files and media need of the stream that carries them.
#pragma once

#include <string_view>

namespace rux {

class Carrier {
 public:
  virtual ~Carrier() = default;

  virtual bool IsConnected() = 0;
  virtual bool HasRoom() = 0;  // for data
  virtual bool HasData() = 0;  // that the other end hasn't got
  // False when there is no room: the same again later.
  virtual bool SendData(std::string_view data) = 0;
  virtual void SendMessage(std::string_view message) = 0;
};

}  // namespace rux
