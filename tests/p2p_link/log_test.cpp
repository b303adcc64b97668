#include "p2p_link/log.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "iot.h"

namespace {

std::string ReadFile(const std::filesystem::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

TEST(LinkLog, IsWrittenToAFileOfLimitedSize) {
  const auto folder = std::filesystem::temp_directory_path() / ("log" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  const auto initAndDeinit = [] {
    const iot_init_info_t client{.role = IOT_CLIENT};
    const iot_link_ops_t callbacks{};
    iot_t* iot = IOT_Init(nullptr, 0, &client, &callbacks);
    IOT_Deinit(&iot);
  };
  EXPECT_EQ(IOT_SetLog(7, folder.c_str()), -1);
  EXPECT_EQ(IOT_SetLog(2, folder.c_str()), 0);
  EXPECT_FALSE(exists(folder / "VURUD.log")) << "the file is created by the next IOT_Init";
  initAndDeinit();
  EXPECT_THAT(
      ReadFile(folder / "VURUD.log"),
      testing::MatchesRegex("[0-9:. -]+ \\| [0-9]+:[0-9]+ \\|  INFO \\| VURUD \\|    version "
                            ": 1.2.3.2\n(.|\n)*"));

  const std::string line(1000, 'x');
  for (int i = 0; i < 150; ++i) p2p_link::linkLog(base::kLogError, "%d %s", i, line.c_str());
  p2p_link::linkLog(base::kLogDetail, "a detail");
  const std::string text = ReadFile(folder / "VURUD.log");
  EXPECT_LT(text.size(), 102'000u);
  EXPECT_THAT(text, testing::AllOf(testing::HasSubstr("| ERROR | VURUD |  149 x"),
                                   testing::Not(testing::HasSubstr("|  9 x")),
                                   testing::Not(testing::HasSubstr("a detail"))));
  EXPECT_EQ(IOT_SetLog(6, folder.c_str()), 0);
  initAndDeinit();
  p2p_link::linkLog(base::kLogDetail, "everything");
  EXPECT_THAT(ReadFile(folder / "VURUD.log"), testing::HasSubstr("| DEBUG | VURUD |  everything"));
  EXPECT_EQ(IOT_SetLog(2, nullptr), 0);
  initAndDeinit();
  std::filesystem::remove_all(folder);
}

}  // namespace
