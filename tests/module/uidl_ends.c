/* uidl_ends MASTER ROUTE...: tests connections between a device and a client. Each is a process
   that uses only the module and its headers. They connect once over each of the given routes, and
   the client must receive all pictures and all sound without changes. If behind_routers.sh runs
   this program, the two processes are in different home networks. */
#define _GNU_SOURCE
#include <fcntl.h>
#include <sched.h>
#include <stdio.h>
#include <string.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include "av.h"
#include "uidl.h"
#include "uidl_device.h"

enum {
  kFrames = 200,
  kMaxPictureSize = 300000,
  kSoundSize = 320,
  kService = 7,
  kClipReceived = 0x7001,
  kUnusedPort = 32000,
  kHomePort = 20000,
};

static const char kUid[] = "ENDTOENDDEVICE000001";

/* A route: the timeouts and options with which the client connects, and the mode and relay that its
   session must report afterwards. */
typedef struct Route {
  const char* name;
  int lan_ms;
  int p2p_ms;
  int only_tcp;
  int mode;
  int relay; /* -1: any relay is right */
} Route;

static const Route kRoutes[] = {
    {"lan", -1, 0, 0, UIDL_MODE_LAN, 0},
    {"hole", 0, -1, 0, UIDL_MODE_P2P, 0},
    /* This case is used between two home networks, which may use the same private addresses. With
       the default timeouts, the client must find a direct connection, without a relay. */
    {"direct", -1, -1, 0, UIDL_MODE_P2P, 0},
    {"relay", 0, 0, 0, UIDL_MODE_RELAY, 1},
    {"tcp_relay", 0, 0, 1, UIDL_MODE_RELAY, 2},
    /* In a network that loses datagrams, either the UDP or the TCP relay may be faster. */
    {"any_relay", 0, 0, 0, UIDL_MODE_RELAY, -1},
};

static int failures;
static const char* master;
static uint16_t port;  /* 0: any free port */
static int login_pipe; /* a pipe that the device closes to tell the client that it has logged in */

static int Check(int is_ok, const char* what, int result) {
  printf("%s: %s (%d)\n", is_ok ? "ok" : "FAILED", what, result);
  fflush(stdout);
  if (!is_ok) ++failures;
  return is_ok;
}

static void Pause(int ms) {
  nanosleep(&(struct timespec){.tv_nsec = ms * 1000000L}, NULL);
}

/* Moves this process to a home network, if that exists. Also sets a fixed port, because some
   applications do so. Device and client then use the same port. */
static void EnterHomeNetwork(const char* home) {
  const int network = open(home, O_RDONLY | O_CLOEXEC);
  if (network < 0) return;
  Check(setns(network, CLONE_NEWNET) == 0, home, network);
  close(network);
  port = kHomePort;
}

static void StartLibrary(void) {
  UIDL_Initialize_Internal(port, master, NULL, NULL, NULL, NULL, UIDL_GUARD);
  avInitialize(4);
}

static void StopLibrary(void) {
  avDeInitialize();
  UIDL_DeInitialize();
}

/* Makes a picture whose size and content depend on its number. The first one, the key frame, is the
   largest. */
static int MakePicture(int number, unsigned char* picture) {
  const int size = number == 0 ? kMaxPictureSize : 1 + number * 7919 % 60000;
  for (int i = 0; i < size; ++i) picture[i] = (unsigned char)(number + i * 31);
  return size;
}

static void MakeSound(int number, unsigned char* sound) {
  for (int i = 0; i < kSoundSize; ++i) sound[i] = (unsigned char)(number * 3 + i * 7);
}

static int CheckLogin(const char* account, const char* password) {
  return strcmp(account, "admin") == 0 && strcmp(password, "secret") == 0;
}

static void OnLogin(int state, int error, void* user) {
  (void)error, (void)user;
  if (state != UIDL_LOGIN_ACKNOWLEDGED) return;
  close(login_pipe);
  login_pipe = -1;
}

typedef int (*Send)(int av, const void* data, int length, const void* info, int info_length);

/* Sends a frame. Waits as long as the send buffer is full. */
static int SendWhenBufferHasSpace(Send send, int av, const void* data, int length,
                                  const AV_FrameInfo* info) {
  int result;
  while ((result = send(av, data, length, info, sizeof *info)) == AV_ER_TOO_BIG) Pause(5);
  return result;
}

static void SendClip(int av) {
  static unsigned char picture[kMaxPictureSize], sound[kSoundSize];
  int result = 0;
  for (int i = 0; i < kFrames && result >= 0; ++i) {
    const AV_FrameInfo picture_info = {.codec = 78, .flags = i == 0, .time = (uint32_t)i * 40};
    const AV_FrameInfo sound_info = {.codec = 138, .flags = 2, .time = (uint32_t)i * 40};
    result = SendWhenBufferHasSpace(avSendFrameData, av, picture, MakePicture(i, picture),
                                    &picture_info);
    if (result < 0) break;
    MakeSound(i, sound);
    result = SendWhenBufferHasSpace(avSendAudioData, av, sound, kSoundSize, &sound_info);
  }
  Check(result >= 0, "the device sends the clip", result);
}

static void ServeClient(void) {
  const int sid = UIDL_Listen(20000);
  if (!Check(sid >= 0, "a client connects to the device", sid)) return;
  int resend = 0;
  const int av = avServStart3(sid, CheckLogin, 20, kService, 0, &resend);
  if (Check(av >= 0 && resend == 1, "the client logs in", av)) {
    /* The key frame is larger than the default size of the resend buffer. */
    avServSetResendSize(av, 2 * kMaxPictureSize / 1024);
    SendClip(av);
    uint32_t type = 0;
    char text[8];
    const int length = avRecvIOCtrl(av, &type, text, sizeof text, 20000);
    Check(length == 4 && type == kClipReceived && memcmp(text, "done", 4) == 0,
          "the client has received the clip", length);
    /* Stay connected until the client disconnects, since it may have to repeat its message. */
    while (UIDL_Check_Session_Status(sid) == 0) Pause(5);
    avServStop(av);
  }
  UIDL_Session_Close(sid);
}

static void RunDevice(int clients) {
  StartLibrary();
  UIDL_Device_LoginNB(kUid, NULL, NULL, OnLogin, NULL);
  while (clients-- > 0) ServeClient();
  StopLibrary();
}

/* Returns 1 if the next picture has arrived unchanged, 0 if it is wrong, and -1 if none has arrived
   yet. */
static int ReceivePicture(int av, int next) {
  static unsigned char expected[kMaxPictureSize], picture[kMaxPictureSize + sizeof(AV_FrameInfo)];
  AV_FrameInfo info;
  int received = 0, frame_size = 0, info_length = 0;
  uint32_t number = 0;
  const int result = avRecvFrameData2(av, picture, sizeof picture, &received, &frame_size, &info,
                                      sizeof info, &info_length, &number);
  if (result == AV_ER_FRAME_NOT_READY) return -1;
  return result == MakePicture(next, expected) && memcmp(picture, expected, result) == 0 &&
         info.codec == 78 && info.time == (uint32_t)next * 40;
}

static int ReceiveSound(int av, int next) {
  unsigned char expected[kSoundSize], sound[2 * kSoundSize];
  AV_FrameInfo info;
  uint32_t number = 0;
  const int result = avRecvAudioData(av, sound, sizeof sound, &info, sizeof info, &number);
  if (result == AV_ER_FRAME_NOT_READY) return -1;
  MakeSound(next, expected);
  return result == kSoundSize && memcmp(sound, expected, kSoundSize) == 0 && info.codec == 138 &&
         info.time == (uint32_t)next * 40;
}

static void ReceiveClip(int av) {
  int pictures = 0, sounds = 0, wrong = 0;
  for (int waits = 0; (pictures < kFrames || sounds < kFrames) && wrong == 0 && waits < 4000;) {
    const int picture = pictures < kFrames ? ReceivePicture(av, pictures) : -1;
    const int sound = sounds < kFrames ? ReceiveSound(av, sounds) : -1;
    pictures += picture >= 0;
    sounds += sound >= 0;
    wrong += (picture == 0) + (sound == 0);
    if (picture >= 0 || sound >= 0) continue;
    Pause(5);
    ++waits;
  }
  Check(pictures == kFrames && wrong == 0, "every picture arrives as it was sent", pictures);
  Check(sounds == kFrames && wrong == 0, "every sound frame arrives as it was sent", sounds);
}

/* Returns whether the session uses this route. Waits for it, because a session may begin with a
   relay and change to a better route later. */
static int UsesRoute(int sid, const Route* route) {
  UIDL_SessionInfoEx info = {.size = sizeof info};
  for (int waits = 0; waits < 1000; ++waits) {
    const int error = UIDL_Session_Check_Ex(sid, &info);
    if (error != 0) return Check(0, "the session stays connected", error);
    if (info.mode == route->mode && (route->relay < 0 || info.relay == route->relay))
      return strcmp(info.uid, kUid) == 0;
    Pause(10);
  }
  printf("mode %d, relay %d\n", info.mode, info.relay);
  return 0;
}

static void RunClient(const Route* route) {
  StartLibrary();
  const int is_remote = route->mode != UIDL_MODE_LAN;
  if (is_remote) UIDL_Set_LanSearchPort(kUnusedPort);
  /* The last option makes the session report UIDL_MODE_P2P even if the device has a private
     address. */
  const uint8_t options[4] = {1, 0, 0, is_remote};
  UIDL_Set_Connection_Option(options);
  UIDL_Setup_LANConnection_Timeout(route->lan_ms);
  UIDL_Setup_P2PConnection_Timeout(route->p2p_ms);
  if (route->only_tcp) UIDL_TCPRelayOnly_TurnOn();
  const int sid = UIDL_Get_SessionID();
  const int connected = UIDL_Connect_ByUID_Parallel(kUid, sid);
  if (Check(sid >= 0 && connected == sid, "the client finds the device", connected)) {
    Check(UsesRoute(sid, route), route->name, sid);
    uint32_t service = 0;
    int resend = 0;
    const int av = avClientStart2(sid, "admin", "secret", 20, &service, 0, &resend);
    if (Check(av >= 0 && service == kService && resend == 1, "the device accepts the log-in", av)) {
      ReceiveClip(av);
      const int result = avSendIOCtrl(av, kClipReceived, "done", 4);
      Check(result == 0, "the device is notified that the clip has arrived", result);
      avClientStop(av);
    }
    UIDL_Session_Close(sid);
  }
  StopLibrary();
}

int main(int argc, char** argv) {
  int pipe_ends[2];
  if (argc < 3 || pipe(pipe_ends) != 0) return 2;
  master = argv[1];
  login_pipe = pipe_ends[1];
  const pid_t device = fork();
  if (device == 0) {
    EnterHomeNetwork("/run/netns/home1");
    RunDevice(argc - 2);
    return failures != 0;
  }
  EnterHomeNetwork("/run/netns/home2");
  close(pipe_ends[1]);
  char unused;
  Check(read(pipe_ends[0], &unused, 1) == 0, "the device has logged in", 0);
  for (int i = 2; i < argc; ++i) {
    const Route* route = kRoutes;
    const Route* end = kRoutes + sizeof kRoutes / sizeof *kRoutes;
    while (route != end && strcmp(route->name, argv[i]) != 0) ++route;
    if (Check(route != end, argv[i], i)) RunClient(route);
  }
  int status = 0;
  waitpid(device, &status, 0);
  return failures != 0 || status != 0;
}
