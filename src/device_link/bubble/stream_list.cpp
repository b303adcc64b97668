#include "device_link/bubble/stream_list.h"

#include <cstdlib>

#include "base/http_response.h"
#include "base/text_format.h"
#include "base/xml.h"
#include "media/codec.h"

namespace device_link::bubble {
namespace {

bool Contains(std::string_view text, std::string_view part) {
  return text.find(part) != text.npos;
}

bool HasBubbleContentType(std::string_view head) {
  const std::string lower = base::ToLowerCase(head);
  const size_t start = lower.find("content-type");
  if (start == lower.npos) return false;
  const std::string line = lower.substr(start, lower.find('\n', start) - start);
  return Contains(line, "flv-application/octet-stream") || Contains(line, "bubble");
}

// Returns the position at which the first XML element ends, or npos if the element is incomplete.
size_t FindRootEnd(std::string_view xml) {
  size_t start = xml.find('<');
  while (start != xml.npos && start + 1 < xml.size() &&
         (xml[start + 1] == '?' || xml[start + 1] == '!')) {
    start = xml.find('<', start + 1);
  }
  if (start == xml.npos) return start;
  const size_t tagEnd = xml.find('>', start);
  if (tagEnd == xml.npos || xml[tagEnd - 1] == '/') return tagEnd;
  const std::string_view name =
      xml.substr(start + 1, xml.find_first_of(" \t\r\n>", start) - start - 1);
  const size_t endTag = xml.find("</" + std::string(name), tagEnd);
  return endTag == xml.npos ? endTag : xml.find('>', endTag);
}

uint32_t ParseNumber(const std::string& text) {
  return static_cast<uint32_t>(std::strtoul(text.c_str(), nullptr, 10));
}

// Returns the codec of a stream by the stream's name, for example "H265" for "main.265". Returns
// "H264" if the name contains no known codec.
std::string GetCodecName(const std::string& stream) {
  const size_t dot = stream.find('.');
  const std::string number = stream.substr(dot == stream.npos ? 0 : dot + 1, 3);
  return media::GetCodecTraits(media::FindVideoCodec("H" + number).value_or(media::Codec::kH264))
      .name;
}

// Reads an element such as <stream0 name="main.264" size="320x240"/>.
_tagStreamDes::Stream ReadStreamElement(const TiXmlElement* element) {
  const std::string size = base::GetAttribute(element, "size");
  const size_t x = size.find('x');
  return {
      .codec = GetCodecName(base::GetAttribute(element, "name")),
      .width = ParseNumber(size),
      .height = ParseNumber(size.substr(x == size.npos ? 0 : x + 1)),
  };
}

// Reads a list such as
// <bubble version="1.1"><vin0 stream="2"><stream0 .../><stream1 .../></vin0></bubble>
StreamReply ReadStreamList(std::string_view xml) {
  const auto document = base::ParseXml(xml);
  const TiXmlElement* root = document ? document->RootElement() : nullptr;
  const TiXmlElement* bubble = base::CXmlTraversal(root, "bubble").FindNextElement();
  if (!bubble) return {.kind = StreamReply::kRefused};

  StreamReply reply{.kind = StreamReply::kStreamList,
                    .version = base::GetAttribute(bubble, "version")};
  const TiXmlElement* input = root->FirstChildElement();
  if (!input || !input->ValueStr().starts_with("vin")) return reply;
  reply.streamCount = static_cast<int>(ParseNumber(base::GetAttribute(input, "stream")));
  auto& streams = reply.description.streams;
  for (const TiXmlElement* child = input->FirstChildElement();
       child && streams.size() < _tagStreamDes::kMaxStreams; child = child->NextSiblingElement()) {
    if (child->ValueStr().starts_with("stream")) streams.push_back(ReadStreamElement(child));
  }
  return reply;
}

}  // namespace

std::string MakeStreamRequest(int channel, int stream) {
  return "GET /bubble/live?ch=" + std::to_string(channel) + "&stream=" + std::to_string(stream) +
         " HTTP/1.1\r\n\r\n";
}

std::string MakeReplayStreamRequest(bool atFullSpeed) {
  return std::string("GET /bubble/live?ch=0&stream=0&download=") + (atFullSpeed ? "1" : "0") +
         " HTTP/1.1\r\n\r\n";
}

// Also accepts the replies of devices that write "HTTP 1.1 200 OK", omit the HTTP version, or cut
// off the end of the list.
StreamReply ReadStreamReply(std::string_view received) {
  constexpr size_t kDeviceBufferSize = 1024;
  const auto answer = base::ParseHttpHeaders(received);
  if (!answer) return {};
  const std::string_view head = received.substr(0, answer->bodyStart);
  if (!Contains(head.substr(0, head.find('\n')), "200")) {
    return {.kind = HasBubbleContentType(head) ? StreamReply::kPacketsOnly : StreamReply::kRefused};
  }
  const std::string_view body = received.substr(answer->bodyStart);
  const size_t rootEnd = FindRootEnd(body);
  const bool isComplete = rootEnd != body.npos;
  if (!isComplete && received.size() < kDeviceBufferSize) return {};
  const size_t end = isComplete ? rootEnd + 1 : body.size();
  StreamReply reply = ReadStreamList(body.substr(0, end));
  // This part of the reply has no stream list, but the rest may have one. Wait for more data.
  if (!isComplete && reply.kind == StreamReply::kRefused) return {};
  reply.isComplete = isComplete;
  reply.remainingData = body.substr(end);
  return reply;
}

}  // namespace device_link::bubble
