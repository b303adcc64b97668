#include "media/recording/merge_fragments.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <deque>
#include <filesystem>
#include <mutex>
#include <optional>

#include "base/log.h"
#include "base/never_destroyed_singleton.h"
#include "base/socket.h"
#include "base/thread.h"
#include "media/ffmpeg_handles.h"
#include "media/output_file.h"

namespace media {
namespace {

using base::Socket;  // used for files here, because it closes any kind of descriptor

struct FinishedRecording {
  std::string path;
  struct stat file;  // the file's state when it was finished, to notice later changes
};

// The recordings to convert. Only one is converted at a time, because the disk must stay fast
// enough for recordings that are still running.
struct RecordingQueue {
  std::mutex mutex;
  // Guarded by mutex:
  std::deque<FinishedRecording> recordings;  // the first recording is being converted now
};

RecordingQueue& GetRecordingQueue() {
  return base::NeverDestroyedSingleton<RecordingQueue>();
}

// Returns a path that refers to the open file, even if the file has been renamed or has no name.
std::string GetDescriptorPath(const Socket& file) {
  return "/proc/self/fd/" + std::to_string(file.fd());
}

// Copies all packets, and moves the video's times so that it begins at 0. In a file with fragments,
// video with B frames begins a little later.
bool CopyPackets(AVFormatContext& from, AVFormatContext& to, const Socket& file) {
  // Write to the disk after this many bytes. The process can't end while the system is writing, so
  // each step must be short.
  constexpr int64_t kStep = 4 << 20;
  int64_t synced = 0;
  std::optional<int64_t> videoBegin;
  const FfmpegHandle<AVPacket> packet(av_packet_alloc());
  int result;
  while ((result = av_read_frame(&from, packet.get())) == 0) {
    const int track = packet->stream_index;
    if (track == 0) {
      if (!videoBegin) videoBegin = packet->pts;
      packet->pts -= *videoBegin;
      packet->dts -= *videoBegin;
    }
    av_packet_rescale_ts(packet.get(), from.streams[track]->time_base,
                         to.streams[track]->time_base);
    if (av_interleaved_write_frame(&to, packet.get()) < 0) return false;
    if (avio_tell(to.pb) < synced + kStep) continue;
    synced = avio_tell(to.pb);
    sync_file_range(
        file.fd(), 0, 0,
        SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER);
  }
  return result == AVERROR_EOF && av_write_trailer(&to) == 0 && to.pb->error == 0;
}

bool CopyRecording(const Socket& from, const Socket& to) {
  AVFormatContext* context = nullptr;
  if (avformat_open_input(&context, ("file:" + GetDescriptorPath(from)).c_str(), nullptr, nullptr) <
      0)
    return false;
  const FfmpegHandle<AVFormatContext> input(context);
  if (avformat_find_stream_info(context, nullptr) < 0) return false;

  avformat_alloc_output_context2(&context, nullptr, "mov", nullptr);
  const OutputFileHandle output(context);
  if (!output) return false;
  for (unsigned i = 0; i < input->nb_streams; ++i) {
    AVStream* const track = avformat_new_stream(output.get(), nullptr);
    if (!track || avcodec_parameters_copy(track->codecpar, input->streams[i]->codecpar) < 0)
      return false;
    track->time_base = input->streams[i]->time_base;
  }
  return avio_open(&output->pb, ("file:" + GetDescriptorPath(to)).c_str(), AVIO_FLAG_WRITE) >= 0 &&
         avformat_write_header(output.get(), nullptr) >= 0 && CopyPackets(*input, *output, to);
}

// Returns whether the path still leads to the file that "file" describes, and the file hasn't been
// changed.
bool IsUnchangedFile(const std::string& path, const struct stat& file) {
  struct stat current {};
  return stat(path.c_str(), &current) == 0 && current.st_dev == file.st_dev &&
         current.st_ino == file.st_ino && current.st_size == file.st_size &&
         current.st_mtim.tv_sec == file.st_mtim.tv_sec &&
         current.st_mtim.tv_nsec == file.st_mtim.tv_nsec;
}

// Replaces the recording by its converted copy. The copy has no name until it is complete, so
// nothing remains of it if the process ends earlier.
bool ReplaceWithMergedCopy(const std::filesystem::path& path, const struct stat& before) {
  if (!IsUnchangedFile(path, before)) return false;
  const Socket recording(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!recording) return false;
  std::error_code error;
  const std::filesystem::path folder = path.parent_path();
  if (std::filesystem::space(folder, error).available / 2 < uintmax_t(before.st_size)) return false;
  const Socket copy(open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, before.st_mode & 0777));
  if (!copy || !CopyRecording(recording, copy)) return false;
  const timespec times[] = {before.st_atim, before.st_mtim};
  futimens(copy.fd(), times);
  if (fsync(copy.fd()) != 0) return false;

  const std::string name = GetTemporaryPath(path);
  if (!IsUnchangedFile(path, before) || linkat(AT_FDCWD, GetDescriptorPath(copy).c_str(), AT_FDCWD,
                                               name.c_str(), AT_SYMLINK_FOLLOW) != 0)
    return false;
  const auto exchange = [&] {
    return renameat2(AT_FDCWD, name.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) == 0;
  };
  bool isReplaced = exchange();
  // Undo the exchange if another program has changed the recording at the last moment.
  if (isReplaced && !IsUnchangedFile(name, before)) isReplaced = !exchange();
  unlink(name.c_str());
  return isReplaced;
}

void MergeQueuedRecordings() {
  RecordingQueue& waiting = GetRecordingQueue();
  std::unique_lock lock(waiting.mutex);
  while (!waiting.recordings.empty()) {
    const auto [path, file] = waiting.recordings.front();
    lock.unlock();
    std::error_code error;
    if (!ReplaceWithMergedCopy(std::filesystem::canonical(path, error), file) &&
        IsUnchangedFile(path, file)) {
      base::pluginLog(base::kLogDetail, "[VUDerev] %s stays in fragments", path.c_str());
    }
    lock.lock();
    waiting.recordings.pop_front();
  }
}

}  // namespace

void MergeFragmentsInBackground(const std::string& recordingPath) {
  struct stat file {};
  if (stat(recordingPath.c_str(), &file) != 0) return;
  RecordingQueue& waiting = GetRecordingQueue();
  {
    const std::lock_guard lock(waiting.mutex);
    waiting.recordings.push_back({recordingPath, file});
    if (waiting.recordings.size() > 1) return;
  }
  base::RunInBackground(MergeQueuedRecordings);
}

}  // namespace media
