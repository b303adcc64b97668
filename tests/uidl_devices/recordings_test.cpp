#include "uidl_devices/recordings.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "media_device.h"

namespace {

// Makes a page with one recording. total is the number of recordings on all pages.
MediaDevice::IOCtrl MakePage(uint8_t day, uint8_t total) {
  Bytes data(24);
  data[12] = 1;
  data[16] = total;
  const Bytes event{0xE7, 7, 11, day, 0, 22, 13, 20, 1, 0, 0, 0};
  data.insert(data.end(), event.begin(), event.end());
  return {0, 0x0319, data};
}

class RecordSearch : public testing::Test {
 protected:
  RecordSearch() { EXPECT_EQ(online_->LogIn(0, {"admin", "secret"}, std::chrono::minutes(1)), 0); }

  // Gets the next page of the search, for which the device sends this answer. Returns the number of
  // recordings on the page, or -1 if there is no page.
  int CountRecordingsOn(const MediaDevice::IOCtrl& answer) {
    const size_t requestCount = device_.Received().size();
    auto page = std::async(std::launch::async, [this] { return search_.RequestNextRecordings(); });
    while (device_.Received().size() == requestCount) std::this_thread::yield();
    device_.Send(answer);
    const roza_rec_file_list* files = page.get();
    return files ? static_cast<int>(files->count) : -1;
  }

  MediaDevice device_{{}};
  const std::shared_ptr<uidl::OnlineDevice> online_ =
      std::make_shared<uidl::OnlineDevice>("UID", device_.Connect(), std::stop_token());
  uidl::RecordSearch search_{online_, {{0}, 1'700'000'000, 1'700'003'600}};
};

TEST_F(RecordSearch, RequestsAPageAgainAfterAWrongAnswer) {
  EXPECT_EQ(CountRecordingsOn(MakePage(14, 2)), 1);
  EXPECT_EQ(CountRecordingsOn({0, 0x0777, {1}}), 0);
  EXPECT_EQ(CountRecordingsOn({0, 0x0319, {1}}), 0);  // cut short
  EXPECT_EQ(CountRecordingsOn(MakePage(15, 2)), 1);
  EXPECT_EQ(search_.RequestNextRecordings(), nullptr);
  // The missing page was requested again.
  std::vector<int> pages;
  for (const auto& request : device_.Received()) pages.push_back(request.data[4]);
  EXPECT_THAT(pages, testing::ElementsAre(0, 1, 1, 1));
}

TEST_F(RecordSearch, EndsForAllThreadsAfterTheLastPage) {
  std::vector<std::future<roza_rec_file_list*>> pages;
  for (int i = 0; i < 4; ++i) {
    pages.push_back(
        std::async(std::launch::async, [this] { return search_.RequestNextRecordings(); }));
  }
  for (size_t requestCount = 1; requestCount <= 2; ++requestCount) {
    while (device_.Received().size() < requestCount) std::this_thread::yield();
    device_.Send(MakePage(14, 2));
  }
  for (auto& page : pages) page.wait();
  EXPECT_EQ(device_.Received().size(), 2u);
  EXPECT_EQ(search_.RequestNextRecordings(), nullptr);
}

}  // namespace
