// Converts between bytes, text and numbers. "Big" and "Little" in the names stand for big-endian
// and little-endian numbers. The Read functions don't check bounds: the caller must make sure that
// there are enough bytes.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace base {

inline std::span<const uint8_t> AsBytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// Wraps the pointer and the length that a C function received. Returns an empty span if the pointer
// is null or the length is negative.
inline std::span<const uint8_t> AsBytes(const void* data, long length) {
  if (!data || length < 0) return {};
  return {static_cast<const uint8_t*>(data), static_cast<size_t>(length)};
}

inline std::string_view AsText(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

inline uint16_t ReadBigEndian16(const uint8_t* bytes) {
  return static_cast<uint16_t>(bytes[0] << 8 | bytes[1]);
}

inline uint16_t ReadLittleEndian16(const uint8_t* bytes) {
  return static_cast<uint16_t>(bytes[1] << 8 | bytes[0]);
}

inline uint32_t ReadBigEndian32(const uint8_t* bytes) {
  return uint32_t{bytes[0]} << 24 | uint32_t{bytes[1]} << 16 | uint32_t{bytes[2]} << 8 | bytes[3];
}

inline uint32_t ReadLittleEndian32(const uint8_t* bytes) {
  return uint32_t{bytes[3]} << 24 | uint32_t{bytes[2]} << 16 | uint32_t{bytes[1]} << 8 | bytes[0];
}

inline uint64_t ReadLittleEndian64(const uint8_t* bytes) {
  return uint64_t{ReadLittleEndian32(bytes + 4)} << 32 | ReadLittleEndian32(bytes);
}

inline void AppendBigEndian16(std::string& buffer, uint16_t number) {
  for (const int shift : {8, 0}) buffer += static_cast<char>(number >> shift);
}

inline void AppendLittleEndian16(std::string& buffer, uint16_t number) {
  for (const int shift : {0, 8}) buffer += static_cast<char>(number >> shift);
}

inline void AppendBigEndian32(std::string& buffer, uint32_t number) {
  for (const int shift : {24, 16, 8, 0}) buffer += static_cast<char>(number >> shift);
}

inline void AppendLittleEndian32(std::string& buffer, uint32_t number) {
  for (const int shift : {0, 8, 16, 24}) buffer += static_cast<char>(number >> shift);
}

}  // namespace base
