#include "p2p_link/log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <mutex>

#include "base/never_destroyed_singleton.h"
#include "base/socket.h"
#include "iot.h"

namespace p2p_link {
namespace {

constexpr size_t kMaxFileSize = 100'000;

const char* LevelName(int level) {
  if (level <= base::kLogError) return "ERROR";
  return level <= base::kLogResult ? "INFO" : "DEBUG";
}

std::string ClientPrefix(int level) {
  std::string name = LevelName(level);
  name.resize(5, ' ');
  return base::GetTimeForLog() + " | VLNKC  | " + name + " | ";
}

std::string LinkPrefix(int level) {
  const std::string name = LevelName(level);
  return base::GetTimeForLog() + " | " + base::GetThreadIdForLog() + " | " +
         std::string(5 - name.size(), ' ') + name + " | VURUD |  ";
}

// Converts a level of ConfigureLinkLog into the threshold of a base::Log. Messages with a higher
// level than the threshold aren't written.
int ToLogThreshold(int level) {
  if (level <= 1 || level > 5) return base::kLogTrace;
  if (level == 2) return base::kLogResult;
  return level <= 4 ? base::kLogError : base::kLogError - 1;
}

struct LinkLogConfig {
  std::mutex mutex;
  // Guarded by mutex:
  int level = 2;
  std::string folder;
};

LinkLogConfig& GetLinkLogConfig() {
  return base::NeverDestroyedSingleton<LinkLogConfig>();
}

// Writes the file /tmp/zlog.conf, which tells other programs how the lines of vlnkLog are
// formatted. All users can create files in /tmp, so an existing file is overwritten only if it
// belongs to this user.
void WriteFormatFile() {
  constexpr std::string_view kText =
      "[formats]\nVLNKC_FMT = \"%d.%ms | %-6c | %-5V | %m%n\"\n"
      "[rules]\nVLNKC.*\t>stdout; VLNKC_FMT\n";
  const int flags = O_WRONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  const base::Socket file(open("/tmp/zlog.conf", flags, 0644));
  struct stat status {};
  const bool isOwn = file && fstat(file.fd(), &status) == 0 && S_ISREG(status.st_mode) &&
                     status.st_uid == geteuid() && status.st_nlink == 1;
  const bool isWritten = isOwn && ftruncate(file.fd(), 0) == 0 &&
                         write(file.fd(), kText.data(), kText.size()) == ssize_t(kText.size());
  if (!isWritten) vlnkLog(base::kLogError, "open or create zlog.conf failed");
}

}  // namespace

constinit base::Log vlnkLog{ClientPrefix};
constinit base::Log linkLog{LinkPrefix};

void ConfigureLinkLog(int level, const std::string& folder) {
  LinkLogConfig& config = GetLinkLogConfig();
  const std::lock_guard lock(config.mutex);
  config.level = level;
  config.folder = folder;
}

void StartLinkLog() {
  LinkLogConfig& config = GetLinkLogConfig();
  const std::lock_guard lock(config.mutex);
  linkLog.SetLogLevel(ToLogThreshold(config.level));
  const std::string path = config.folder.empty() ? "" : config.folder + "/VURUD.log";
  if (!linkLog.SetLogFile(path, kMaxFileSize)) {
    linkLog(base::kLogError, "iot_log_init failed: open %s", path.c_str());
  }
  linkLog(base::kLogResult, "  version : %s", IOT_GetVersion());
  linkLog(base::kLogResult, "buildtime : %s", BUILD_TIME);
  linkLog(base::kLogResult, "  buildid : %s", BUILD_COMMIT);
}

void SetClientLogLevel(int level) {
  vlnkLog.SetLogLevel(ToLogThreshold(level));
}

void StartClientLog() {
  WriteFormatFile();
  vlnkLog(base::kLogResult, "VLNKSDK_Version=%s", IOT_GetVersion());
  vlnkLog(base::kLogResult, "Commit_ID=%s", BUILD_COMMIT);
  vlnkLog(base::kLogResult, "Build_Time: %s", BUILD_TIME);
}

}  // namespace p2p_link
