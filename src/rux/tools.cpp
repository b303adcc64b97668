#include "rux/tools.h"

#include <cstdio>
#include <cstring>
#include <cwchar>
#include <filesystem>
#include <system_error>

#include "base/digest.h"
#include "base/socket.h"
#include "rux/library.h"

namespace rux {
namespace {

class CRuxTools final : public IRuxTools {
 public:
  explicit CRuxTools(Version version) : version_(version) {}

  // Packs the IP address, the port and "value" into one number. Version 1 puts the IP address into
  // the upper 32 bits, and version 2 puts "value" there. The IP address and the port stay in
  // network byte order.
  unsigned long long Addr2Int64(sockaddr* address, unsigned long value) override {
    const sockaddr_in& ipv4 = AsIpv4(address);
    const uint64_t host = ipv4.sin_addr.s_addr;
    const uint64_t port = uint64_t{ipv4.sin_port} << 16;
    if (version_ == Version::kOne) return host << 32 | port | value;
    return (uint64_t{static_cast<uint32_t>(value)} << 32 | port) ^ host;
  }

  void TraceAddr(sockaddr* address) override {
    const sockaddr_in& ipv4 = AsIpv4(address);
    const uint16_t port = ntohs(ipv4.sin_port);
    Log(version_, "TraceAddr:%s-%d\n", base::FormatIpAddress(ipv4).c_str(),
        version_ == Version::kOne ? static_cast<int16_t>(port) : port);
  }

  int GetSpeedStr(char* text, long long bytes) override {
    constexpr long long kKilo = 1 << 10, kMega = 1 << 20, kGiga = 1 << 30;
    const auto inUnit = [&](long long unit) { return static_cast<float>(bytes) / unit; };
    if (bytes >= kGiga) return std::sprintf(text, "%.2fGB", bytes * 100 / kGiga / 100.0);
    if (bytes >= kMega) return std::sprintf(text, "%.2fMB", inUnit(kMega));
    if (bytes >= kKilo) return std::sprintf(text, "%.2fKB", inUnit(kKilo));
    return std::sprintf(text, "%dB", static_cast<int>(bytes));
  }

  void Trace(const char* text) override { Log(version_, "%s", text); }

  int GetMD5(unsigned char* data, int length, char* text) override {
    const std::string digest = Md5Hex(AsStringView(data, length));
    std::memcpy(text, digest.c_str(), digest.size() + 1);
    return static_cast<int>(digest.size());
  }

  unsigned GetHashLong(char* text) override {
    const std::string digest = Md5Hex(text ? text : "");
    return version_ == Version::kOne ? Hash<int64_t>(digest) : Hash<uint32_t>(digest);
  }

 private:
  template <typename Sum>
  static unsigned Hash(std::string_view text) {
    Sum sum = static_cast<Sum>(text.size());
    for (const char c : text) sum = (sum << 5) ^ (sum >> 27) ^ static_cast<uint8_t>(c);
    return static_cast<unsigned>(sum);
  }

  const Version version_;
};

}  // namespace

IRuxTools* GetTools(Version version) {
  static CRuxTools tools[] = {CRuxTools(Version::kOne), CRuxTools(Version::kTwo)};
  return &tools[version == Version::kTwo];
}

std::string PathToUtf8(const wchar_t* path) {
  if (!path) return {};
  // Converting from wchar_t directly would depend on the locale.
  const std::u32string characters(path, path + std::wcslen(path));
  try {
    return std::filesystem::path(characters).string();
  } catch (const std::system_error&) {
    return {};
  }
}

std::string ReplaceControlCharacters(std::string text) {
  const auto byteAt = [&](size_t index) { return static_cast<uint8_t>(text[index]); };
  for (size_t i = 0; i < text.size(); ++i) {
    if (byteAt(i) < ' ' || byteAt(i) == 0x7F) text[i] = '?';
    const bool isTwoByteControl =
        i > 0 && byteAt(i - 1) == 0xC2 && byteAt(i) >= 0x80 && byteAt(i) < 0xA0;
    if (isTwoByteControl) text[i - 1] = text[i] = '?';
  }
  return text;
}

std::string Md5Hex(std::string_view bytes) {
  std::string text;
  for (const uint8_t byte : base::Md5(bytes)) {
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}

}  // namespace rux

IRuxTools* GetRuxTools() {
  return rux::GetTools(rux::Version::kOne);
}

IRuxTools* RUX2::GetRuxTools() {
  return rux::GetTools(rux::Version::kTwo);
}
