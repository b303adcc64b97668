// Two connected peers and a simulated link between them. They run in virtual time, so a test
// doesn't wait for the seconds that it simulates. Runs with the same seed give the same result.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <queue>
#include <random>
#include <string>
#include <vector>

#include "rux/core/connection.h"

namespace rux {

using base::milliseconds;

struct Way {
  double loss = 0;     // share of packets that are lost, from 0 to 1
  double doubles = 0;  // share of packets that are duplicated, from 0 to 1
  milliseconds shortest{1}, longest{1};
  // Limits the client's packets; 0 means no limit. Packets that would have to wait longer than 100
  // ms are lost.
  int64_t bytesPerSecond = 0;
  std::function<bool(const Packet& packet, bool isAnswer)> passes = {};
};

class VirtualLink {
 public:
  class End final : public ConnectionOwner {
   public:
    End(VirtualLink& link, Version version, uint16_t id)
        : connection(RulesOf(version), *this, id, 7, link.now), link_(link) {
      address.sin_addr.s_addr = htonl(0x0A000000 + id);
      address.sin_port = htons(id);
    }

    void Send(std::string_view message, Channel channel = kData) {
      connection.Queue(Frame(message), channel);
      connection.OnTime(link_.now);
    }

    Connection connection;
    sockaddr_in address{};
    std::vector<std::string> read[2];
    size_t bytes = 0;
    size_t written = 0;
    int connected = 0, timedOut = 0, broken = 0;
    bool keeps = true;  // store received messages in "read"

   private:
    void SendDatagram(std::string_view datagram, const sockaddr_in&) override {
      link_.Take(datagram, *this);
    }
    void OnConnected() override { ++connected; }
    void OnTimedOut() override { timedOut += connection.isDialling(); }
    void OnBroken(bool) override { ++broken; }
    void OnRead(Channel channel, std::string_view message) override {
      if (keeps) read[channel].emplace_back(message);
      if (channel == kData) bytes += message.size();
    }
    void OnWritten(Channel, std::string_view) override { ++written; }
    void OnRoom() override {}
    void OnTick() override {}
    void OnRelayDone(uint32_t) override {}

    VirtualLink& link_;
  };

  VirtualLink(Version version, Way way, unsigned seed = 1)
      : way(std::move(way)), random_(seed), version_(version) {}

  void Dial() { client.connection.Dial(server.address, {}, now); }
  // Runs until the condition is true. Returns false if it isn't true within the time limit.
  bool RunUntil(const std::function<bool()>& isSo, milliseconds limit) {
    const Time end = now + limit;
    while (!isSo()) {
      const Time next = std::min({onItsWay_.empty() ? Time::max() : onItsWay_.top().time,
                                  client.connection.NextTime(), server.connection.NextTime()});
      if (next > end) {
        now = end;
        return isSo();
      }
      now = std::max(now, next);
      while (!onItsWay_.empty() && onItsWay_.top().time <= now) {
        const Datagram datagram = onItsWay_.top();
        onItsWay_.pop();
        const auto packet = ReadPacket(datagram.data, version_);
        datagram.to->connection.OnPacket(packet.value(), datagram.from, now);
      }
      for (End* one : {&client, &server}) {
        if (one->connection.NextTime() <= now) one->connection.OnTime(now);
      }
    }
    return true;
  }
  void Run(milliseconds span) {
    RunUntil([] { return false; }, span);
  }
  bool Connect() {
    Dial();
    return RunUntil([&] { return client.connected && server.connected; }, milliseconds(20'000));
  }

  Way way;
  Time now{std::chrono::hours(1)};
  size_t sent = 0;  // includes lost packets

 private:
  struct Datagram {
    Time time;
    size_t number;  // keeps datagrams with the same time in order
    std::string data;
    sockaddr_in from;
    End* to;
    bool operator<(const Datagram& other) const {
      return std::pair(time, number) > std::pair(other.time, other.number);
    }
  };

  bool Happens(double probability) {
    return std::uniform_real_distribution<>(0, 1)(random_) < probability;
  }

  void Take(std::string_view datagram, const End& from) {
    const bool isAnswer = &from == &server;
    if (way.passes && !way.passes(*ReadPacket(datagram, version_), isAnswer)) return;
    Time leaves = now;
    if (!isAnswer) {
      sent += datagram.size();
      if (way.bytesPerSecond) {
        leaves = std::max(now, free_);
        if (leaves - now > milliseconds(100)) return;
        leaves += std::chrono::microseconds(datagram.size() * 1'000'000 / way.bytesPerSecond);
        free_ = leaves;
      }
    }
    if (Happens(way.loss)) return;
    for (int copies = Happens(way.doubles) ? 2 : 1; copies > 0; --copies) {
      const auto most = std::chrono::microseconds(way.longest - way.shortest).count();
      const std::chrono::microseconds extra(
          std::uniform_int_distribution<int64_t>(0, most)(random_));
      onItsWay_.push({leaves + way.shortest + extra, ++count_, std::string(datagram), from.address,
                      isAnswer ? &client : &server});
    }
  }

  std::minstd_rand random_;
  const Version version_;
  Time free_;
  size_t count_ = 0;
  std::priority_queue<Datagram> onItsWay_;

 public:
  End client{*this, version_, 1}, server{*this, version_, 2};
};

}  // namespace rux
