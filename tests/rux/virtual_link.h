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

struct LinkProperties {
  double loss = 0;        // share of packets that are lost, from 0 to 1
  double duplicates = 0;  // share of packets that are duplicated, from 0 to 1
  // Each copy of a packet gets its own random delay in this range, so packets can overtake each
  // other. maxDelay must not be less than minDelay.
  milliseconds minDelay{1}, maxDelay{1};
  // Limits the client's packets; 0 means no limit. Packets that would have to wait longer than 100
  // ms are lost.
  int64_t bytesPerSecond = 0;
  // Returning false discards the packet before it is counted or takes up line time. An empty
  // function lets all packets through.
  std::function<bool(const Packet& packet, bool isAnswer)> delivers = {};
};

// Everything runs on the caller's thread. What a peer sends goes through Transmit into a queue
// ordered by arrival time, and RunUntil moves the clock from one event to the next, handing over
// packets and running the peers' timers.
class VirtualLink {
 public:
  class Peer final : public ConnectionOwner {
   public:
    Peer(VirtualLink& link, Version version, uint16_t id)
        : connection(GetVersionRules(version), *this, id, 7, link.now), link_(link) {
      address.sin_addr.s_addr = htonl(0x0A000000 + id);
      address.sin_port = htons(id);
    }

    void Send(std::string_view message, Channel channel = kData) {
      connection.QueueMessage(AddLengthPrefix(message), channel);
      // Gives the connection a chance to send at the current virtual time, before the next call of
      // RunUntil.
      connection.RunTimersAndSendData(link_.now);
    }

    Connection connection;
    sockaddr_in address{};
    std::vector<std::string> receivedMessages[2];
    size_t receivedDataBytes = 0;
    size_t deliveredMessages = 0;
    int connectedCount = 0, timedOutCount = 0, disconnectedCount = 0;
    bool keepsMessages = true;  // store received messages in "receivedMessages"

   private:
    void SendDatagram(std::string_view datagram, const sockaddr_in&) override {
      link_.Transmit(datagram, *this);
    }
    void OnConnected() override { ++connectedCount; }
    // Adds 1 only for the peer that started the connection, so the server's count doesn't rise.
    void OnConnectTimedOut() override { timedOutCount += connection.isInitiator(); }
    void OnDisconnected(bool) override { ++disconnectedCount; }
    void OnMessageReceived(Channel channel, std::string_view message) override {
      if (keepsMessages) receivedMessages[channel].emplace_back(message);
      if (channel == kData) receivedDataBytes += message.size();
    }
    void OnMessageDelivered(Channel, std::string_view) override { ++deliveredMessages; }
    void OnDataAcknowledged() override {}
    void OnKeepAlive() override {}
    void OnRelayRegistrationUnneeded(uint32_t) override {}

    VirtualLink& link_;
  };

  VirtualLink(Version version, LinkProperties linkProperties, unsigned seed = 1)
      : properties(std::move(linkProperties)), random_(seed), version_(version) {}

  void StartConnecting() { client.connection.StartConnecting(server.address, {}, now); }
  // Runs until the condition is true. Returns false if it isn't true within the time limit.
  bool RunUntil(const std::function<bool()>& condition, milliseconds limit) {
    // The limit is virtual time, counted from the current value of "now".
    const Time end = now + limit;
    while (!condition()) {
      const Time next =
          std::min({inFlight_.empty() ? Time::max() : inFlight_.top().time,
                    client.connection.NextTaskTime(), server.connection.NextTaskTime()});
      // Nothing more happens within the limit. The clock still moves to the end, so that
      // successive calls of Run cover their full durations.
      if (next > end) {
        now = end;
        return condition();
      }
      // A task can already be overdue, and the clock must not go backwards.
      now = std::max(now, next);
      while (!inFlight_.empty() && inFlight_.top().time <= now) {
        // Copied and removed before it is handled, because a peer that sends in response pushes
        // onto the same queue.
        const Datagram datagram = inFlight_.top();
        inFlight_.pop();
        const auto packet = DecodePacket(datagram.data, version_);
        datagram.to->connection.OnPacket(packet.value(), datagram.from, now);
      }
      for (Peer* peer : {&client, &server}) {
        if (peer->connection.NextTaskTime() <= now) peer->connection.RunTimersAndSendData(now);
      }
    }
    return true;
  }
  void Run(milliseconds duration) {
    // The condition is never true, so this ends only when the duration has passed.
    RunUntil([] { return false; }, duration);
  }
  bool Connect() {
    StartConnecting();
    return RunUntil([&] { return client.connectedCount && server.connectedCount; },
                    milliseconds(20'000));
  }

  LinkProperties properties;
  Time now{std::chrono::hours(1)};
  size_t clientSentBytes = 0;  // includes lost packets

 private:
  struct Datagram {
    Time time;
    size_t number;  // keeps datagrams with the same time in order
    std::string data;
    sockaddr_in from;
    Peer* to;
    // Reversed, because std::priority_queue puts the greatest element on top and the earliest
    // datagram must come first.
    bool operator<(const Datagram& other) const {
      return std::pair(time, number) > std::pair(other.time, other.number);
    }
  };

  bool HappensWithProbability(double probability) {
    // The random number is below 1, so a probability of 0 never happens and 1 always does.
    return std::uniform_real_distribution<>(0, 1)(random_) < probability;
  }

  // The order of the steps matters: the filter comes first, then the client's byte count and speed
  // limit, then loss, and finally duplication and delay.
  void Transmit(std::string_view datagram, const Peer& from) {
    const bool isAnswer = &from == &server;
    if (properties.delivers && !properties.delivers(*DecodePacket(datagram, version_), isAnswer))
      return;
    Time sendTime = now;
    if (!isAnswer) {
      clientSentBytes += datagram.size();
      if (properties.bytesPerSecond) {
        sendTime = std::max(now, lineFreeTime_);
        // The packet is lost without taking up line time, but its bytes have been counted.
        if (sendTime - now > milliseconds(100)) return;
        // 1250 bytes at 125,000 bytes per second occupy the line for 10 ms. If twelve such packets
        // are sent at once, the eleventh waits exactly 100 ms and passes, and the twelfth is lost.
        sendTime +=
            std::chrono::microseconds(datagram.size() * 1'000'000 / properties.bytesPerSecond);
        lineFreeTime_ = sendTime;
      }
    }
    // Checked after the speed limit, so a packet lost here has still used the client's line.
    if (HappensWithProbability(properties.loss)) return;
    for (int copies = HappensWithProbability(properties.duplicates) ? 2 : 1; copies > 0; --copies) {
      const auto maxExtraDelay =
          std::chrono::microseconds(properties.maxDelay - properties.minDelay).count();
      const std::chrono::microseconds extraDelay(
          std::uniform_int_distribution<int64_t>(0, maxExtraDelay)(random_));
      inFlight_.push({sendTime + properties.minDelay + extraDelay, ++datagramCount_,
                      std::string(datagram), from.address, isAnswer ? &client : &server});
    }
  }

  std::minstd_rand random_;
  const Version version_;
  Time lineFreeTime_;
  size_t datagramCount_ = 0;
  std::priority_queue<Datagram> inFlight_;

 public:
  // Declared last because the constructor of Peer reads "now" and "version_" from this object.
  Peer client{*this, version_, 1}, server{*this, version_, 2};
};

}  // namespace rux
