/* A device and its client, each a process that knows only the module and its headers: they meet on
   the local network, and the client gets every frame of a stream as it was sent. */
#define _POSIX_C_SOURCE 200809L
#include <stdio.h>
#include <string.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include "av.h"
#include "uidl.h"
#include "uidl_device.h"

enum { kFrames = 200, kLargest = 60000, kService = 7, kAllCame = 0x7001 };

static const char kUid[] = "ENDTOENDDEVICE000001";

static int failures;

static int Check(int is_right, const char* what, int result) {
  printf("%s: %s (%d)\n", is_right ? "ok" : "FAILED", what, result);
  fflush(stdout);
  if (!is_right) ++failures;
  return is_right;
}

static void Pause(int ms) {
  nanosleep(&(struct timespec){.tv_nsec = ms * 1000000L}, NULL);
}

/* Every frame has a size and bytes of its own. */
static int MakeFrame(int number, unsigned char* frame) {
  const int size = 1 + number * 7919 % kLargest;
  for (int i = 0; i < size; ++i) frame[i] = (unsigned char)(number + i * 31);
  return size;
}

static int IsRight(const char* account, const char* password) {
  return strcmp(account, "admin") == 0 && strcmp(password, "secret") == 0;
}

static void OnLogin(int state, int error, void* user) {
  (void)state, (void)error, (void)user;
}

static void RunDevice(void) {
  static unsigned char frame[kLargest];
  UIDL_Initialize2(0);
  avInitialize(4);
  /* There are no servers here, which local clients don't need. */
  UIDL_Device_LoginNB(kUid, NULL, NULL, OnLogin, NULL);
  const int sid = UIDL_Listen(20000);
  if (!Check(sid >= 0, "a client comes to the device", sid)) return;
  int resend = 0;
  const int av = avServStart3(sid, IsRight, 20, kService, 0, &resend);
  if (!Check(av >= 0 && resend == 1, "the client logs in", av)) return;
  for (int i = 0; i < kFrames; ++i) {
    const AV_FrameInfo info = {.codec = 78, .flags = i == 0, .time = (uint32_t)i * 40};
    const int size = MakeFrame(i, frame);
    int result;
    while ((result = avSendFrameData(av, frame, size, &info, sizeof info)) == AV_ER_TOO_BIG)
      Pause(5);
    if (result < 0) {
      Check(0, "the device sends", result);
      break;
    }
  }
  uint32_t type = 0;
  char text[8];
  const int length = avRecvIOCtrl(av, &type, text, sizeof text, 20000);
  Check(length == 4 && type == kAllCame && memcmp(text, "done", 4) == 0, "the client has it all",
        length);
  avServStop(av);
  UIDL_Session_Close(sid);
  avDeInitialize();
  UIDL_DeInitialize();
}

static void Watch(int av) {
  static unsigned char wanted[kLargest], frame[kLargest + sizeof(AV_FrameInfo)];
  int wrong = 0, count = 0;
  for (int waits = 0; count < kFrames && waits < 4000;) {
    AV_FrameInfo info;
    int received = 0, frame_size = 0, info_length = 0;
    uint32_t number = 0;
    const int result = avRecvFrameData2(av, frame, sizeof frame, &received, &frame_size, &info,
                                        sizeof info, &info_length, &number);
    if (result == AV_ER_FRAME_NOT_READY) {
      Pause(5);
      ++waits;
      continue;
    }
    const int size = MakeFrame(count, wanted);
    if (result != size || memcmp(frame, wanted, size) != 0 || info.time != (uint32_t)count * 40)
      ++wrong;
    ++count;
  }
  Check(count == kFrames && wrong == 0, "every frame arrives as it was sent", count - wrong);
}

static void RunClient(void) {
  UIDL_Initialize2(0);
  avInitialize(4);
  const int sid = UIDL_Get_SessionID();
  const int connected = UIDL_Connect_ByUID_Parallel(kUid, sid);
  if (!Check(sid >= 0 && connected == sid, "the client finds the device", connected)) return;
  UIDL_SessionInfo info;
  Check(UIDL_Session_Check(sid, &info) == 0 && info.mode == UIDL_MODE_LAN &&
            strcmp(info.uid, kUid) == 0,
        "on the local network", info.mode);
  uint32_t service = 0;
  int resend = 0;
  const int av = avClientStart2(sid, "admin", "secret", 20, &service, 0, &resend);
  if (Check(av >= 0 && service == kService && resend == 1, "the device lets it in", av)) {
    Watch(av);
    const int told = avSendIOCtrl(av, kAllCame, "done", 4);
    Check(told == 0, "the device hears of it", told);
    avClientStop(av);
  }
  UIDL_Session_Close(sid);
  avDeInitialize();
  UIDL_DeInitialize();
}

int main(void) {
  const pid_t device = fork();
  if (device == 0) {
    RunDevice();
    return failures != 0;
  }
  RunClient();
  int status = 0;
  waitpid(device, &status, 0);
  return failures != 0 || status != 0;
}
