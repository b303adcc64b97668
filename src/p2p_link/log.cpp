#include "p2p_link/log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <mutex>

#include "base/socket.h"
#include "base/undying.h"
#include "iot.h"

namespace p2p_link {
namespace {

constexpr size_t kFileLimit = 100'000;

const char* LevelName(int level) {
  if (level <= base::kLogError) return "ERROR";
  return level <= base::kLogResult ? "INFO" : "DEBUG";
}

std::string ClientPrefix(int level) {
  std::string name = LevelName(level);
  name.resize(5, ' ');
  return base::LogTime() + " | VLNKC  | " + name + " | ";
}

std::string LinkPrefix(int level) {
  const std::string name = LevelName(level);
  return base::LogTime() + " | " + base::LogThread() + " | " + std::string(5 - name.size(), ' ') +
         name + " | VURUD |  ";
}

// Converts a level that an application has chosen into the least important level that is written.
int ThresholdOf(int level) {
  if (level <= 1 || level > 5) return base::kLogTrace;
  if (level == 2) return base::kLogResult;
  return level <= 4 ? base::kLogError : base::kLogError - 1;
}

struct Choice {
  std::mutex mutex;
  // Guarded by mutex:
  int level = 2;
  std::string folder;
};

Choice& TheChoice() {
  return base::Undying<Choice>();
}

// Describes the format of vlnkLog in /tmp/zlog.conf, where other programs expect it. All users can
// create files in /tmp, so an existing file is overwritten only if it belongs to this user.
void WriteFormat() {
  constexpr std::string_view kText =
      "[formats]\nVLNKC_FMT = \"%d.%ms | %-6c | %-5V | %m%n\"\n"
      "[rules]\nVLNKC.*\t>stdout; VLNKC_FMT\n";
  const int flags = O_WRONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  const base::Socket file(open("/tmp/zlog.conf", flags, 0644));
  struct stat found {};
  const bool isOwn = file && fstat(file.fd(), &found) == 0 && S_ISREG(found.st_mode) &&
                     found.st_uid == geteuid() && found.st_nlink == 1;
  const bool isWritten = isOwn && ftruncate(file.fd(), 0) == 0 &&
                         write(file.fd(), kText.data(), kText.size()) == ssize_t(kText.size());
  if (!isWritten) vlnkLog(base::kLogError, "open or create zlog.conf failed");
}

}  // namespace

constinit base::Log vlnkLog{ClientPrefix};
constinit base::Log linkLog{LinkPrefix};

void ChooseLinkLog(int level, const std::string& folder) {
  Choice& choice = TheChoice();
  const std::lock_guard lock(choice.mutex);
  choice.level = level;
  choice.folder = folder;
}

void StartLinkLog() {
  Choice& choice = TheChoice();
  const std::lock_guard lock(choice.mutex);
  linkLog.SetThreshold(ThresholdOf(choice.level));
  const std::string path = choice.folder.empty() ? "" : choice.folder + "/VURUD.log";
  if (!linkLog.SetFile(path, kFileLimit)) {
    linkLog(base::kLogError, "iot_log_init failed: open %s", path.c_str());
  }
  linkLog(base::kLogResult, "  version : %s", IOT_GetVersion());
  linkLog(base::kLogResult, "buildtime : %s", BUILD_TIME);
  linkLog(base::kLogResult, "  buildid : %s", BUILD_COMMIT);
}

void SetClientLogLevel(int level) {
  vlnkLog.SetThreshold(ThresholdOf(level));
}

void StartClientLog() {
  WriteFormat();
  vlnkLog(base::kLogResult, "VLNKSDK_Version=%s", IOT_GetVersion());
  vlnkLog(base::kLogResult, "Commit_ID=%s", BUILD_COMMIT);
  vlnkLog(base::kLogResult, "Build_Time: %s", BUILD_TIME);
}

}  // namespace p2p_link
