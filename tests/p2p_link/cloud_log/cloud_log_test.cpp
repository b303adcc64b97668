// Records on their way to a cloud on this machine.
#include "p2p_link/cloud_log/cloud_log.h"

#include <cjson/cJSON.h>
#include <gmock/gmock.h>

#include "base/clock.h"
#include "base/digest.h"
#include "base/settings.h"
#include "base/text_codec.h"
#include "link_test_support/client.h"
#include "test_devices/camera.h"
#include "test_devices/link_device.h"
#include "tls_server.h"

using p2p_link::CloudLog;
using test_devices::TlsServer;
using testing::HasSubstr;

namespace {

std::string Ok(const std::string& body) {
  return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

// Gateway and service in one.
class Cloud : public testing::Test {
 protected:
  Cloud() {
    base::Settings settings;
    settings.cloudLogGateway = settings.cloudLogService = server_.url();
    settings.cloudLogSecret = "0123456789";
    settings.runLogServer = server_.url();
    settings.trustedCertificates = server_.certificateFile();
    settings.lanBroadcast = "127.0.0.1";
    base::SetSettings(settings);
  }

  std::string OnRequest(const std::string& request) {
    if (request.starts_with("GET /secure/nonce?r=")) {
      requests_.Add("nonce");
      return Ok("{\"data\":{\"nonce\":\"aB1\",\"request_id\":\"id/7\"}}");
    }
    // ID/7, the secret, AB1
    if (request.starts_with("GET /secure/sts?sign=" + sign_ + "&request_id=id%2F7&r=")) {
      requests_.Add("keys");
      const auto expire = static_cast<int64_t>(base::WallClockMs() / 1000) + lifetime_;
      return Ok(
          "{\"accessKeyId\":\"key\",\"accessKeySecret\":\"secret\",\"stsToken\":\"token\","
          "\"expire\":" +
          std::to_string(expire) + "}");
    }
    if (request.starts_with("POST /kemu-yora/vlnk HTTP/1.1\r\n")) {
      requests_.Add(request);
      return Ok("");
    }
    if (request.starts_with("POST /runlog/post?r=")) {
      requests_.Add(request);
      return Ok(refusesFile_.exchange(false) ? "{\"error\":1}" : "{}");
    }
    requests_.Add("unexpected " + request);
    return "HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n";
  }

  bool WaitFor(const char* request, int count) {
    return requests_.WaitFor(request, count, std::chrono::seconds(20));
  }

  std::atomic<bool> refusesFile_ = false;
  int lifetime_ = 3600;
  std::string sign_ = [] {
    std::string text = base::Md5Text("ID/70123456789AB1");
    for (char& c : text) c = static_cast<char>(std::tolower(c));
    return text;
  }();
  test_devices::RequestLog requests_;
  TlsServer server_{[this](const std::string& request) { return OnRequest(request); }};
};

TEST_F(Cloud, GetsSignedRecords) {
  CloudLog log;
  log.Upload({{"sid", "7"}, {"id", "12\"34"}});
  log.Upload({{"sid", "8"}});
  ASSERT_TRUE(WaitFor("POST", 2));
  const std::vector<std::string> requests = requests_.All();
  ASSERT_EQ(requests.size(), 4) << "the keys are good for both";

  const std::string body = requests[2].substr(requests[2].find("\r\n\r\n") + 4);
  const auto signature = base::HmacSha256("secret", body);
  const std::string text(signature.begin(), signature.end());
  EXPECT_THAT(requests[2], HasSubstr("\r\nSignature: " + base::BASE64_encode(text) + "\r\n"));
  EXPECT_THAT(requests[2], HasSubstr("\r\nSecurity-Token: token\r\n"));
  EXPECT_THAT(body, HasSubstr("\"sid\":\"7\",\"id\":\"12\\\"34\""));
}

TEST_F(Cloud, FetchesNewKeysInTime) {
  lifetime_ = 200;
  CloudLog log;
  log.Upload({});
  log.Upload({});
  ASSERT_TRUE(WaitFor("POST", 2));
  EXPECT_TRUE(WaitFor("keys", 2));
}

TEST_F(Cloud, GetsNothingUnlessItIsTrusted) {
  base::Settings settings = base::settings();
  settings.trustedCertificates = "/dev/null";
  base::SetSettings(settings);
  const std::atomic<bool> stop{false};
  p2p_link::CredentialStore store(stop);
  EXPECT_FALSE(store.Current());
  EXPECT_TRUE(requests_.All().empty());
}

TEST_F(Cloud, TakesLogFiles) {
  std::vector<std::string> lines;
  p2p_link::RunLog log({.topic = "vlnk", .source = "here"}, "test", 0,
                       [&](auto, const std::string& line) { lines.push_back(line); });
  using Result = p2p_link::RunLog::Result;
  EXPECT_EQ(log.Write(7, log.kError, "tag", "early"), Result::kOff);
  log.Switch(true);
  EXPECT_EQ(log.Write(7, log.kError, "tag", "one"), Result::kWritten);
  EXPECT_EQ(log.Write(8, log.kInfo, "tag", "two"), Result::kWritten);
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_THAT(lines[0],
              testing::MatchesRegex("\\[[0-9][0-9]/[A-Z][a-z]+/20[0-9:]+\\] \\[7\\] "
                                    "\\[vlnk\\] \\[test\\] \\[error\\] \"tag\" \"one\"\r\n"));
  refusesFile_ = true;
  log.Post();
  ASSERT_TRUE(WaitFor("POST", 2)) << "it is sent again";
  const std::string request = requests_.All().back();
  const std::string text = lines[0] + lines[1];
  EXPECT_THAT(request, HasSubstr("name=\"logfile\"; filename=\"vlnk_here_20"));
  EXPECT_THAT(request, HasSubstr("\r\n\r\n" + text));
  EXPECT_THAT(request, HasSubstr("name=\"sign\"\r\n\r\n" + sign_));
  EXPECT_THAT(request, HasSubstr("name=\"request_id\"\r\n\r\nid/7"));
  EXPECT_THAT(request, HasSubstr("name=\"md5\"\r\n\r\n" + base::Md5Text(text)));
}

TEST(RunLog, KeepsToItsSize) {
  p2p_link::RunLog log({}, "small", 100);
  log.Switch(true);
  EXPECT_EQ(log.Write(1, log.kInfo, "tag", ""), p2p_link::RunLog::Result::kWritten);
  EXPECT_EQ(log.Write(1, log.kInfo, "tag", ""), p2p_link::RunLog::Result::kFull);
  log.Clear();
  EXPECT_EQ(log.Write(1, log.kInfo, "tag", ""), p2p_link::RunLog::Result::kWritten);
}

TEST(CloudLogRecord, ComesFromJson) {
  using Record = CloudLog::Record;
  EXPECT_EQ(CloudLog::ReadRecord("{\"a\":\"b\",\"c\":3,\"d\":2.5,\"e\":true,\"f\":null}"),
            (Record{{"a", "b"}, {"c", "3"}, {"d", "2.500000"}, {"e", "true"}, {"f", "null"}}));
  for (const char* wrong : {"", "[]", "{\"a\":{}}"}) EXPECT_FALSE(CloudLog::ReadRecord(wrong));
}

// A device that nobody knows.
TEST_F(Cloud, HearsOfEveryConnect) {
  vlnk_callbacks_t callbacks = Client::Callbacks();
  vlnk_init(&callbacks);
  {
    const Client client;
    EXPECT_EQ(vlnk_connect(client.handle(), "12345678", nullptr, 0), -12);
    ASSERT_TRUE(WaitFor("POST", 1));
  }
  vlnk_exit();
  const std::string request = requests_.All().back();
  EXPECT_THAT(request, HasSubstr("\"cr\":\"Failed\",\"cer\":\"-310\",\"cir\":\"-320\","
                                 "\"chr\":\"-1\",\"ctr\":\"-1\","));
  EXPECT_THAT(request, HasSubstr("\"id\":\"12345678\",\"ha\":\"0.0.0.0\",\"hp\":\"0\","));
}

// The caller learns that the link can't be opened, the log also which way was tried, and for whom.
TEST_F(Cloud, HearsWhyALinkDoesNotOpen) {
  vlnk_init(&Client::Callbacks());
  EXPECT_EQ(vlnk_set_client_info(nullptr), -1);
  const iot_client_info_t info{.user_name = "Ann", .network_type = "wifi"};
  EXPECT_EQ(vlnk_set_client_info(&info), 0);
  test_devices::LinkDevice device({});
  device.IgnoreOpenRequests();
  {
    const Client client;
    EXPECT_EQ(vlnk_connect(client.handle(), "12345678", "127.0.0.1", device.port()), -13);
    ASSERT_TRUE(WaitFor("POST", 1));
  }
  vlnk_exit();
  EXPECT_EQ(vlnk_set_client_info(&info), -1);
  const std::string request = requests_.All().back();
  EXPECT_THAT(request, HasSubstr("\"cr\":\"IpTcp\",\"cer\":\"-370\",\"cir\":\"0\","));
  EXPECT_THAT(request, HasSubstr("\"user\":\"Ann\","));
  EXPECT_THAT(request, HasSubstr("\"nett\":\"wifi\","));
}

}  // namespace
