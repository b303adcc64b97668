// Tests which connection can be heard. OpenAL writes the sound to a file instead of playing it.
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>

#include "media/audio_output.h"
#include "page.h"

namespace {

using browser::Host;
using test_devices::BubbleCamera;

// Samples per second, in the file that OpenAL writes as well as in the analysis.
constexpr int kRate = 8000;

// Directs OpenAL's output into a file through environment variables, so it has to exist before
// OpenAL is first used. The process id in the path keeps parallel test runs apart.
class Loudspeaker {
 public:
  Loudspeaker() {
    std::ofstream(path_ + ".conf")
        << "[general]\nfrequency=" << kRate << "\nchannels=mono\nsample-type=int16\ndither=false\n"
        << "[wave]\nfile=" << path_ << ".wav\n";
    setenv("ALSOFT_CONF", (path_ + ".conf").c_str(), 1);
    setenv("ALSOFT_DRIVERS", "wave", 1);
  }
  ~Loudspeaker() {
    KE_OpenAL::SharedInstance().clearOpenAL();
    std::filesystem::remove(path_ + ".conf");
    std::filesystem::remove(path_ + ".wav");
  }

  // Waits a little, and then returns the newest sound.
  std::vector<int16_t> RecordSound(Host& host) const {
    const auto size = [&] {
      std::error_code noFile;
      const auto bytes = std::filesystem::file_size(path_ + ".wav", noFile);
      return noFile ? 0 : bytes;
    };
    const uintmax_t before = size();
    // Half a second of new sound is 4000 samples or 8000 bytes. Only the last fifth of a second is
    // returned, so the samples are newer than the call, and a change just before it has about 0.3
    // seconds to take effect.
    EXPECT_TRUE(host.RunUntil([&] { return size() >= before + kRate / 2 * sizeof(int16_t); }));
    std::vector<int16_t> samples(kRate / 5);
    std::ifstream file(path_ + ".wav", std::ios::binary);
    // The size is unsigned, so it has to be converted to a signed type before it is negated.
    file.seekg(-std::streamoff(samples.size() * sizeof(int16_t)), std::ios::end);
    file.read(reinterpret_cast<char*>(samples.data()), samples.size() * sizeof(int16_t));
    return samples;
  }

 private:
  const std::string path_ = testing::TempDir() + "heard" + std::to_string(getpid());
};

test_devices::CameraOptions MakeToneOptions(int hertz) {
  return {.channels = {{test_devices::MakeClip(test_support::PaintTestPicture, WindowVideoOptions(),
                                               test_support::ToneOptions{.hertz = hertz})}}};
}

TEST(Sound, ComesFromOneCameraAtATime) {
  const Loudspeaker loudspeaker;
  const BubbleCamera low(MakeToneOptions(400));
  const BubbleCamera high(MakeToneOptions(1000));
  Host host({.size = kFourWindows});
  const std::string conn = ShowLiveVideo(host, low, 0);
  ASSERT_NE(ShowLiveVideo(host, high, 1), "");
  // A change takes a while to be heard, so this records again and again until the sound is as
  // expected or the time is up.
  const auto waitForSound =
      [&](const std::function<bool(const std::vector<int16_t>&)>& isExpected) {
        const auto deadline = base::Clock::now() + Host::kDefaultTimeout;
        while (!isExpected(loudspeaker.RecordSound(host))) {
          if (base::Clock::now() > deadline) return false;
        }
        return true;
      };
  const auto hasTone = [](int hertz) {
    return [hertz](const std::vector<int16_t>& samples) {
      return test_support::ToneShare(samples.data(), samples.size(), kRate, hertz) > 0.5;
    };
  };

  host.SendCommand("openaudio", {{"conn", conn}});
  EXPECT_TRUE(waitForSound(hasTone(400)));
  host.SendInputEvent({PP_INPUTEVENT_TYPE_MOUSEDOWN, PP_INPUTEVENT_MOUSEBUTTON_LEFT, {300, 50}});
  EXPECT_TRUE(waitForSound(hasTone(1000)));
  host.SendCommand("closeaudio");
  // Silence means samples of exactly 0. Dithering would add noise, so the configuration turns it
  // off.
  EXPECT_TRUE(waitForSound([](const std::vector<int16_t>& samples) {
    return std::ranges::all_of(samples, [](int16_t sample) { return sample == 0; });
  }));

  // A click selects the connection that is visible, even if the page has assigned an earlier
  // connection to the same window.
  ASSERT_NE(ShowLiveVideo(host, high, 0), "");
  // Window 0 now has had connections to both cameras, so 1000 Hz shows that the later one was
  // selected.
  host.SendInputEvent({PP_INPUTEVENT_TYPE_MOUSEDOWN, PP_INPUTEVENT_MOUSEBUTTON_LEFT, {50, 50}});
  EXPECT_TRUE(waitForSound(hasTone(1000)));

  // All embeds share the same loudspeaker.
  const int second = host.CreateEmbed();
  ASSERT_NE(ShowLiveVideo(host, low, 0, second), "");
  host.SendCommand("openaudio", {}, second);
  // In a mixture of two equally loud tones, each has about half of the sound. The limit of 0.9
  // therefore shows that the first embed's 1000 Hz has stopped.
  EXPECT_TRUE(waitForSound([](const std::vector<int16_t>& samples) {
    return test_support::ToneShare(samples.data(), samples.size(), kRate, 400) > 0.9;
  }));
}

}  // namespace
