// Sends records and log files to simulated servers on this machine.
#include "p2p_link/cloud_log/cloud_log.h"

#include <cjson/cJSON.h>
#include <gmock/gmock.h>

#include <future>

#include "base/clock.h"
#include "base/digest.h"
#include "base/settings.h"
#include "base/text_codec.h"
#include "link_test_support/client.h"
#include "link_test_support/long_callback.h"
#include "test_devices/camera.h"
#include "test_devices/link_device.h"
#include "tls_server.h"
#include "vlnk_log.h"

using p2p_link::CloudLog;
using test_devices::TlsServer;
using testing::HasSubstr;

namespace {

std::string MakeOkResponse(const std::string& body) {
  return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

constexpr char kForbidden[] = "HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n";

// Simulates the gateway that issues the credentials, the cloud log and the server for log files.
class Cloud : public testing::Test {
 protected:
  Cloud() {
    base::Settings settings;
    settings.cloudLogRegion = "here";
    settings.cloudLogDomain = server_.host();
    settings.cloudLogGateway = server_.url();
    settings.cloudLogSecret = "0123456789";
    settings.runLogServer = server_.url();
    settings.trustedCertificates = server_.certificateFile();
    settings.lanBroadcast = "127.0.0.1";
    base::SetSettings(settings);
  }

  std::string OnRequest(const std::string& request) {
    if (request.starts_with("GET /secure/nonce?r=")) {
      requests_.Add("nonce");
      return MakeOkResponse("{\"data\":{\"nonce\":\"aB1\",\"request_id\":\"id/7\"}}");
    }
    // The client has to sign the request id in upper case, the secret, and the nonce in upper case.
    if (request.starts_with("GET /secure/sts?sign=" + signature_ + "&request_id=id%2F7&r=")) {
      if (keyRequestsToRefuse_ > 0) {
        --keyRequestsToRefuse_;
        requests_.Add("refused");
        return MakeOkResponse("{\"error\":1}");
      }
      requests_.Add("keys");
      const auto expire = static_cast<int64_t>(base::WallClockMs() / 1000) + keyLifetimeSeconds_;
      return MakeOkResponse(
          "{\"accessKeyId\":\"key\",\"accessKeySecret\":\"secret\",\"stsToken\":\"token\","
          "\"expire\":" +
          std::to_string(expire) + "}");
    }
    if (request.starts_with("POST /vlnk HTTP/1.1\r\n")) {
      requests_.Add(request);
      return refusesRecords_ ? kForbidden : MakeOkResponse("");
    }
    if (request.starts_with("POST /runlog/post?r=")) {
      requests_.Add(request);
      return MakeOkResponse(refusesNextFile_.exchange(false) ? "{\"error\":1}" : "{}");
    }
    requests_.Add("unexpected " + request);
    return kForbidden;
  }

  bool WaitFor(const char* request, int count) {
    return requests_.WaitForRequest(request, count, std::chrono::seconds(20));
  }

  std::atomic<int> keyRequestsToRefuse_ = 0;
  std::atomic<bool> refusesNextFile_ = false;
  std::atomic<bool> refusesRecords_ = false;
  int keyLifetimeSeconds_ = 3600;
  std::string signature_ = [] {
    std::string text = base::Md5Hex("ID/70123456789AB1");
    for (char& c : text) c = static_cast<char>(std::tolower(c));
    return text;
  }();
  test_devices::RequestLog requests_;
  TlsServer server_{[this](const std::string& request) { return OnRequest(request); },
                    {"kemu-yora.here", "kemu-yora.here-intranet"}};
};

TEST_F(Cloud, ReceivesSignedRecords) {
  CloudLog log;
  log.QueueRecord({{"sid", "7"}, {"id", "12\"34"}});
  log.QueueRecord({{"sid", "8"}});
  ASSERT_TRUE(WaitFor("POST", 2));
  const std::vector<std::string> requests = requests_.GetAll();
  ASSERT_EQ(requests.size(), 4) << "both records must use the same keys";

  const std::string body = requests[2].substr(requests[2].find("\r\n\r\n") + 4);
  const auto signature = base::HmacSha256("secret", body);
  const std::string text(signature.begin(), signature.end());
  EXPECT_THAT(requests[2], HasSubstr("\r\nSignature: " + base::BASE64_encode(text) + "\r\n"));
  EXPECT_THAT(requests[2], HasSubstr("\r\nSecurity-Token: token\r\n"));
  EXPECT_THAT(body, HasSubstr("\"sid\":\"7\",\"id\":\"12\\\"34\""));
}

TEST_F(Cloud, IssuesNewKeysBeforeTheOldOnesExpire) {
  keyLifetimeSeconds_ = 200;
  CloudLog log;
  log.QueueRecord({});
  log.QueueRecord({});
  ASSERT_TRUE(WaitFor("POST", 2));
  EXPECT_TRUE(WaitFor("keys", 2));
}

TEST_F(Cloud, ReceivesRecordsAfterAFailureOfTheGateway) {
  keyRequestsToRefuse_ = 1;
  vlnk_log_content_t* content = vlnk_log_content_create();
  vlnk_log_init(0, 0, 2, "me");
  EXPECT_EQ(vlnk_log_upload(7, content), 0);
  vlnk_log_deinit();
  keyRequestsToRefuse_ = 1000;
  vlnk_log_init(0, 0, 2, "me");
  auto upload = std::async(std::launch::async, [&] { return vlnk_log_upload(7, content); });
  ASSERT_TRUE(WaitFor("refused", 2));
  vlnk_log_deinit();
  EXPECT_EQ(upload.get(), -4);
  vlnk_log_content_release(content);
}

TEST_F(Cloud, ReceivesNothingIfItsCertificateIsNotTrusted) {
  base::Settings settings = base::settings();
  settings.trustedCertificates = "/dev/null";
  base::SetSettings(settings);
  const std::atomic<bool> stop{false};
  p2p_link::CredentialStore store(stop);
  EXPECT_FALSE(store.GetCredentials());
  EXPECT_TRUE(requests_.GetAll().empty());
}

TEST_F(Cloud, ReceivesRecordsOfApplications) {
  vlnk_log_content_t* content = vlnk_log_content_create_from_json("{\"a\":\"b\",\"c\":3}");
  ASSERT_NE(content, nullptr);
  EXPECT_EQ(vlnk_log_content_add_value(content, "d", "\""), 0);
  EXPECT_EQ(vlnk_log_upload(7, content), -1) << "before vlnk_log_init";
  EXPECT_EQ(vlnk_log_init(2, 0, 0, ""), -1);
  EXPECT_EQ(vlnk_log_init(0, 0, 3, ""), -1);
  EXPECT_EQ(vlnk_log_init(0, 0, 0, std::string(32, 'x').c_str()), -2);
  const struct {
    uint32_t region;
    int8_t intranet;
    const char* host;
  } cases[] = {{0, 0, "\r\nHost: kemu-yora.here.localhost:"},
               {1, 1, "\r\nHost: kemu-yora.here-intranet.localhost:"}};
  for (const auto& [region, intranet, host] : cases) {
    EXPECT_EQ(vlnk_log_init(region, intranet, 2, "me"), 0);
    EXPECT_EQ(vlnk_log_upload(7, nullptr), -2);
    EXPECT_EQ(vlnk_log_upload(-7, content), 0);
    EXPECT_THAT(requests_.GetAll().back(), HasSubstr(host));
    vlnk_log_deinit();
  }
  EXPECT_THAT(requests_.GetAll().back(),
              testing::ContainsRegex("\\{\"__source__\":\"me\",\"__topic__\":\"devicemedia\","
                                     "\"__logs__\":\\[\\{\"__time__\":[0-9]+,\"sid\":\"-7\","
                                     "\"a\":\"b\",\"c\":\"3\",\"d\":\"\\\\\"\"\\}\\]\\}"));
  vlnk_log_init(0, 0, 2, "me");
  refusesRecords_ = true;
  EXPECT_EQ(vlnk_log_upload(7, content), -3);
  vlnk_log_deinit();
  vlnk_log_content_release(content);
}

TEST_F(Cloud, ReceivesLogFiles) {
  EXPECT_EQ(vlnk_log_file_create(0, nullptr, nullptr, "early"), nullptr);
  vlnk_log_init(0, 0, 0, "here");
  std::vector<std::string> lines;
  const auto sink = [](vlnk_log_file_t*, uint32_t, const char* line, uint64_t, void* user) {
    static_cast<std::vector<std::string>*>(user)->push_back(line);
  };
  vlnk_log_file_t* log = vlnk_log_file_create(0, sink, &lines, "test");
  EXPECT_EQ(vlnk_log_file_log(log, 7, 3, "tag", "%s", "one"), 0);
  EXPECT_EQ(vlnk_log_file_log(log, 8, 1, "tag", "two"), 0);
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_THAT(lines[0],
              testing::MatchesRegex("\\[[0-9][0-9]/[A-Z][a-z]+/20[0-9:]+\\] \\[7\\] "
                                    "\\[vlnk\\] \\[test\\] \\[error\\] \"tag\" \"one\"\r\n"));
  refusesNextFile_ = true;
  EXPECT_EQ(vlnk_log_file_lock_buffer(log, nullptr, nullptr), 0);
  EXPECT_EQ(vlnk_log_file_post(log), 0) << "while the buffer is locked";
  EXPECT_EQ(vlnk_log_file_unlock_buffer(log), 0);
  EXPECT_EQ(vlnk_log_file_close(log), 0);
  EXPECT_EQ(vlnk_log_file_post(log), -2);
  ASSERT_TRUE(WaitFor("POST", 2)) << "the refused file must be sent again";
  vlnk_log_deinit();
  EXPECT_EQ(vlnk_log_file_post(log), -1);
  const std::string request = requests_.GetAll().back();
  const std::string text = lines[0] + lines[1];
  EXPECT_THAT(request, HasSubstr("name=\"logfile\"; filename=\"vlnk_here_20"));
  EXPECT_THAT(request, HasSubstr("\r\n\r\n" + text));
  EXPECT_THAT(request, HasSubstr("name=\"sign\"\r\n\r\n" + signature_));
  EXPECT_THAT(request, HasSubstr("name=\"request_id\"\r\n\r\nid/7"));
  EXPECT_THAT(request, HasSubstr("name=\"md5\"\r\n\r\n" + base::Md5Hex(text)));
}

TEST(LogFile, RejectsLinesWhileItIsFullOrLocked) {
  vlnk_log_init(0, 0, 1, "here");
  vlnk_log_file_t* log = vlnk_log_file_create(100, nullptr, nullptr, "small");
  const auto writeLine = [&] { return vlnk_log_file_log(log, 1, 1, "tag", "%s", ""); };
  EXPECT_EQ(writeLine(), 0);
  EXPECT_EQ(writeLine(), -4);
  const char* text = nullptr;
  uint64_t length = 0;
  EXPECT_EQ(vlnk_log_file_lock_buffer(log, &text, &length), 0);
  EXPECT_EQ(std::string(text).size(), length);
  EXPECT_THAT(text, HasSubstr("[1] [client] [small] [info] \"tag\" \"\"\r\n"));
  EXPECT_EQ(writeLine(), -3);
  EXPECT_EQ(vlnk_log_file_lock_buffer(log, &text, &length), -3);
  EXPECT_EQ(text, nullptr);
  EXPECT_EQ(vlnk_log_file_close(log), -3);
  EXPECT_EQ(vlnk_log_file_unlock_buffer(log), 0);
  EXPECT_EQ(vlnk_log_file_clean_buffer(log), 0);
  EXPECT_EQ(writeLine(), 0);
  vlnk_log_deinit();
}

TEST(LogFile, CloseWaitsForTheSink) {
  const auto sink = [](vlnk_log_file_t*, uint32_t, const char*, uint64_t, void* callback) {
    static_cast<LongCallback*>(callback)->Run();
  };
  for (const bool closesAll : {false, true}) {
    LongCallback callback;
    vlnk_log_init(0, 0, 1, "here");
    vlnk_log_file_t* log = vlnk_log_file_create(0, sink, &callback, "slow");
    const auto write =
        std::async(std::launch::async, [&] { vlnk_log_file_log(log, 1, 1, "tag", "text"); });
    callback.WaitUntilRunning();
    closesAll ? vlnk_log_deinit() : void(vlnk_log_file_close(log));
    callback.ExpectFinished();
    write.wait();
    vlnk_log_deinit();
  }
}

TEST(CloudLogRecord, IsReadFromJson) {
  using Record = CloudLog::Record;
  EXPECT_EQ(CloudLog::ParseRecord("{\"a\":\"b\",\"c\":3,\"d\":2.5,\"e\":true,\"f\":null}"),
            (Record{{"a", "b"}, {"c", "3"}, {"d", "2.500000"}, {"e", "true"}, {"f", "null"}}));
  for (const char* invalidJson : {"", "[]", "{\"a\":{}}"})
    EXPECT_FALSE(CloudLog::ParseRecord(invalidJson));
}

// The connect fails, because no server knows the device.
TEST_F(Cloud, ReceivesARecordOfEveryConnect) {
  vlnk_callbacks_t callbacks = Client::Callbacks();
  vlnk_init(&callbacks);
  {
    const Client client;
    EXPECT_EQ(vlnk_connect(client.handle(), "12345678", nullptr, 0), -12);
    ASSERT_TRUE(WaitFor("POST", 1));
  }
  vlnk_exit();
  const std::string request = requests_.GetAll().back();
  EXPECT_THAT(request, HasSubstr("\"cr\":\"Failed\",\"cer\":\"-310\",\"cir\":\"-320\","
                                 "\"chr\":\"-1\",\"ctr\":\"-1\","));
  EXPECT_THAT(request, HasSubstr("\"id\":\"12345678\",\"ha\":\"0.0.0.0\",\"hp\":\"0\","));
}

// The application gets only an error code. The cloud log also receives the type of the link and the
// name of the user.
TEST_F(Cloud, ReceivesDetailsIfALinkCannotBeOpened) {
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
  const std::string request = requests_.GetAll().back();
  EXPECT_THAT(request, HasSubstr("\"cr\":\"IpTcp\",\"cer\":\"-370\",\"cir\":\"0\","));
  EXPECT_THAT(request, HasSubstr("\"user\":\"Ann\","));
  EXPECT_THAT(request, HasSubstr("\"nett\":\"wifi\","));
}

}  // namespace
