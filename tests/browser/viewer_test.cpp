// Tests the viewer as scripts use it: as a process that reads and writes lines.
#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::vector<std::string> SplitIntoLines(const std::string& text) {
  std::vector<std::string> lines;
  for (size_t start = 0, end; (end = text.find('\n', start)) != std::string::npos;
       start = end + 1) {
    lines.push_back(text.substr(start, end - start));
  }
  return lines;
}

class Viewer : public testing::Test {
 protected:
  void SetUp() override { std::filesystem::create_directory(folder_); }
  void TearDown() override { std::filesystem::remove_all(folder_); }

  // Runs the viewer on the script and returns the lines of its standard output.
  std::vector<std::string> Run(const std::vector<std::string>& script) {
    std::ofstream input(folder_ + "/in");
    for (const std::string& line : script) input << line << "\n";
    input.close();
    return RunWithInputFrom("cat " + folder_ + "/in");
  }

  // Runs the viewer, which reads the output of a shell command as its script. Returns the lines of
  // the viewer's standard output.
  std::vector<std::string> RunWithInputFrom(const std::string& scriptCommand) {
    EXPECT_TRUE(RunPlugin(COLOUR_MODULE, scriptCommand));
    return SplitIntoLines(ReadFile(folder_ + "/out"));
  }

  bool RunPlugin(const std::string& plugin, const std::string& scriptCommand) const {
    const std::string command = "(" + scriptCommand +
                                ") | " VIEWER " --offscreen --size 64x48 --plugin " + plugin +
                                " >" + folder_ + "/out 2>" + folder_ + "/errors";
    return std::system(command.c_str()) == 0;
  }

  std::string ReadErrors() const { return ReadFile(folder_ + "/errors"); }

  // Returns the red, green and blue of a pixel in a picture file, which FFmpeg reads.
  std::string ReadPixel(const std::string& path, int x, int y) const {
    const std::string crop = "crop=1:1:" + std::to_string(x) + ":" + std::to_string(y);
    const std::string command = "ffmpeg -loglevel error -i " + path + " -vf " + crop +
                                " -f rawvideo -pix_fmt rgb24 " + folder_ + "/pixel -y";
    EXPECT_EQ(std::system(command.c_str()), 0);
    return ReadFile(folder_ + "/pixel");
  }

  const std::string folder_ = testing::TempDir() + "viewer_test." + std::to_string(getpid());
};

TEST_F(Viewer, WritesOnlyEventsAndAnswersToStandardOutput) {
  EXPECT_THAT(
      Run({R"({"command":"echo","text":"{\"cmd\":\"OnA\"}\n"})",
           R"({"command":"print","text":"printed by the plug-in"})",
           R"({"command":"kinds","int":-2147483648,"above":2147483648,"handle":140737488355327,)"
           R"("part":0.5,"yes":true,"text":"a","none":null,"instance":0})",
           R"({"command":"connect","verify":"admin:secret")", R"({"host":"open the door"})",
           R"({"command":"echo","text":"two\nlines","instance":1})", R"({"host":"create"})",
           R"({"command":"echo","text":"two\nlines","instance":1})",
           R"({"host":"destroy","instance":1})", R"({"command":"echo","text":"gone","instance":1})",
           R"({"host":"call","function":"post_sum","arguments":[20,22]})",
           R"({"host":"call","function":"unknown"})",
           R"({"host":"mouse","type":"move","button":"none","x":3,"y":4})", R"({"host":"wheel"})",
           R"({"host":"wheel","delta":-1})", R"({"host":"quit"})",
           R"({"command":"echo","text":"too late"})"}),
      ElementsAre(
          R"({"cmd":"OnA"})",
          R"({"cmd":"OnKinds","above":"double 2147483648.000000",)"
          R"("handle":"double 140737488355327.000000","int":"int -2147483648","none":"undefined",)"
          R"("part":"double 0.500000","text":"string a","yes":"true"})",
          HasSubstr(R"({"host":"error","message":")"), HasSubstr(R"({"host":"error","message":")"),
          R"({"host":"error","message":"There is no instance 1."})", "two lines",
          R"({"host":"error","message":"There is no instance 1."})",
          R"({"host":"call","function":"post_sum","answer":[10.5,-1]})", "42",
          HasSubstr(R"({"host":"error","message":")"),
          R"({"cmd":"OnInput","type":2,"button":0,"x":3,"y":4,"delta":0})", HasSubstr("delta"),
          R"({"cmd":"OnInput","type":5,"button":0,"x":0,"y":0,"delta":-1})"));
  EXPECT_THAT(ReadFile(folder_ + "/out"), Not(HasSubstr("secret")));
  EXPECT_THAT(ReadErrors(), HasSubstr("printed by the plug-in"));
  EXPECT_THAT(ReadErrors(), Not(HasSubstr("secret")));
}

TEST_F(Viewer, WaitsForInputThatArrivesLate) {
  EXPECT_THAT(RunWithInputFrom(R"(sleep 1; echo '{"command":"echo","text":"at last"}')"),
              ElementsAre("at last"));
}

TEST_F(Viewer, ReportsInOneLineWhichPluginCantBeLoaded) {
  for (const auto& [plugin, problem] :
       {std::pair{"/no/plugin.so", "/no/plugin.so"}, {"libbrowser.so", "PPP_InitializeModule"}}) {
    EXPECT_FALSE(RunPlugin(plugin, "true"));
    EXPECT_THAT(SplitIntoLines(ReadErrors()),
                ElementsAre(AllOf(HasSubstr(plugin), HasSubstr(problem))));
  }
}

TEST_F(Viewer, SavesTheEmbedsNextPicture) {
  const std::string first = folder_ + "/first.png";
  const std::string second = folder_ + "/second.png";
  EXPECT_THAT(
      Run({R"({"command":"colour","red":255,"green":128})",
           R"({"host":"picture","path":")" + first + "\"}", R"({"host":"lose-context"})",
           R"({"host":"resize","width":20,"height":100})",
           R"({"host":"resize","width":100000,"height":100000})",
           R"({"command":"colour","blue":255})", R"({"host":"picture","path":")" + second + "\"}",
           R"({"host":"picture","path":"/no/such/folder/a.png"})"}),
      ElementsAre(R"({"host":"picture","path":")" + first + "\"}", HasSubstr("A resize needs"),
                  R"({"host":"picture","path":")" + second + "\"}", HasSubstr("/no/such/folder")));
  EXPECT_EQ(ReadPixel(first, 63, 23), std::string("\xff\x80\0", 3));
  EXPECT_EQ(ReadPixel(first, 63, 24), std::string(3, '\0'));
  EXPECT_EQ(ReadPixel(second, 19, 49), std::string("\0\0\xff", 3));
}

TEST_F(Viewer, WaitAcceptsOneEventWithItsName) {
  const std::string echo = R"({"command":"echo","text":"{\"cmd\":\"OnA\"}"})";
  const std::string wait = R"({"host":"wait","event":"OnA","seconds":0.05})";
  EXPECT_THAT(
      Run({echo, wait, wait, echo}),
      ElementsAre(R"({"cmd":"OnA"})", R"({"host":"timeout","event":"OnA"})", R"({"cmd":"OnA"})"));
}

}  // namespace
