// Tests what happens to file players when the embed in which they play is destroyed.
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "display/render_state.h"
#include "media_player.h"
#include "test_gl/gl_context.h"
#include "test_support/device_recording.h"

namespace {

using namespace std::chrono_literals;

GLES_STRUCT* CreateRenderState() {
  return GLES_V2_Init(320, 240, 0, 0, nullptr, nullptr);
}

TEST(FilePlayers, ARecordingKeepsPlayingAfterItsEmbedIsDestroyed) {
  const test_support::GlContext context(320, 240);
  const std::string path = testing::TempDir() + std::to_string(getpid()) + ".rec";
  // The process ID in the name keeps test runs at the same time from sharing a file.
  std::ofstream(path, std::ios::binary) << test_support::DeviceRecording().FileContents();
  // Static because the callback is a plain function pointer and can't capture a local variable.
  static std::atomic<int> pictures;
  GLES_STRUCT* const state = CreateRenderState();
  const long player = GLES_V2_TF_PlayFile(state, path.c_str(), [](int, int, int) { ++pictures; });
  ASSERT_NE(player, 0);
  // On Linux, an open file stays readable after its name is removed, so the player must keep the
  // file open and not open the path again.
  std::filesystem::remove(path);
  while (pictures < 5) std::this_thread::sleep_for(1ms);
  GLES_V2_Destroy(state);
  while (pictures < 41) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(GLES_V2_TF_CloseFile(player), 0);
  // The duration must still be available after the player has been closed.
  EXPECT_EQ(GLES_V2_TF_GetFileDuration(player), 60);
}

TEST(FilePlayers, ClosingAMediaPlayerClearsItsWindowInTheNewestEmbed) {
  const test_support::GlContext context(320, 240);
  GLES_STRUCT* const state = CreateRenderState();
  // Creates a newer embed and destroys it at once. The older one must then count as the newest
  // again, or its window wouldn't be cleared below.
  GLES_V2_Destroy(CreateRenderState());
  const std::vector<uint8_t> white(4 * 4 * 4, 255);
  state->GetWindow(3).LoadTexture(4, 4, white.data());
  int width = 0, height = 0;
  // Makes sure that window 3 has a texture, as otherwise the check after closing would prove
  // nothing.
  ASSERT_NE(GLES_V2_GetTexture(state, &width, &height, 3), 0);

  GLES_V2_PF_CloseFile(new KEPlayer(nullptr, nullptr, 3));
  EXPECT_EQ(GLES_V2_GetTexture(state, &width, &height, 3), 0);
  GLES_V2_Destroy(state);
  GLES_V2_PF_CloseFile(new KEPlayer(nullptr, nullptr, 3));  // also works without an embed
}

}  // namespace
