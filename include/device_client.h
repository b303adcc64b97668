// One device, reached by every method at once: the best that gets through carries what follows. For
// C++; "ke_p2p.h" has the same as functions.
//
// Create a client, give it a sink, connect and wait for STATUS_CONNECT_DONE. In the end close it, wait
// for STATUS_DISCONNECT_SUCCESS and destroy it. The call of the sink that tells this status may do it,
// no other one. A client that was closed isn't connected again.
#pragma once

#include <stdint.h>

class IClientSink;

// Any thread may call. Results are 0 for success and -1 without a connected device, unless said.
class IClient {
 public:
  enum REMOTE_PTZ_CMD {
    PTZ_UP,
    PTZ_DOWN,
    PTZ_LEFT,
    PTZ_RIGHT,
    PTZ_AUTO,
    PTZ_FOCUS_FAR,
    PTZ_FOCUS_NEAR,
    PTZ_ZOOM_IN,
    PTZ_ZOOM_OUT,
    PTZ_IRIS_OPEN,
    PTZ_IRIS_CLOSE,
    PTZ_AUX1,
    PTZ_AUX2,
    PTZ_PRESET_SET,
    PTZ_PRESET_GO,
    PTZ_PRESET_CLEAR,
  };

  // What OnConnectStatusChange tells. Its argument is 0 unless said.
  enum _enStatusEventCode {
    STATUS_CONNECTING = 0,
    STATUS_CONNECT_SUCCESS = 1,  // by bubble 0, a punched hole 1, a relay 2, SOUP 3, WebSocket 4;
                                 // -1: was connected already
    STATUS_CONNECT_FAILED = 2,   // -1: can't begin
    STATUS_CONNECT_DONE = 3,
    STATUS_DISCONNECTING = 4,
    STATUS_DISCONNECT_SUCCESS = 5,
    STATUS_DISCONNECT_FAILED = 6,
    STATUS_CLOSED_BY_PEER = 7,
    // Why no hole could be punched; other methods go on trying.
    STATUS_CLOUD_ADDR_FAILED = 8,
    STATUS_DEVICE_OFFLINE = 9,
    STATUS_HOLE_TIMEOUT = 10,
    STATUS_HOLE_NO_PUNCH = 11,
    STATUS_HOLE_NOT_READY = 12,
  };

  // The streams of one channel.
  struct _tagStreamDes {
    uint32_t count;
    struct {
      char codec[8];
      uint32_t width;
      uint32_t height;
    } streams[10];
  };

  virtual ~IClient() = default;

  // Returns at once: 0, or -1 when it can't begin. The host and its port, the id, or both.
  // While the sink is being told that the connect before has failed, this waits for it: hold no lock
  // then that the sink takes.
  virtual int Connect(char* host, char* devid, unsigned int port) = 0;
  virtual int Disconnect() = 0;  // Close
  // Returns at once: 2 closed already, 3 closing, 4 can't close.
  virtual int Close() = 0;
  virtual int Connect2(char*, const char*, unsigned int, unsigned int, int, int) = 0;  // always -1
  virtual int GetConnectStatus() = 0;  // 0 connected, 1 connecting, 2 disconnected, 3 closing
  // 0 accepted, 1 refused, 2 the connection was lost, 3 there is none, 4 no answer.
  virtual int CheckUser(char* user, char* password) = 0;
  virtual int OpenChannel(int channel, int stream) = 0;
  virtual void CloseChannel() = 0;
  // Null: nobody. Once it has returned, the sink before hears nothing more and may be deleted; only a
  // call that takes the sink away itself goes on.
  virtual void setSink(IClientSink* sink) = 0;
  virtual void ptzCtrl(int channel, REMOTE_PTZ_CMD command, bool start, char param1,
                       char param2) = 0;
  virtual int getChannelCount() = 0;
  virtual int startMotionDetection() = 0;
  virtual int stopMotionDetection() = 0;
  virtual int getStreamDes(_tagStreamDes& description) = 0;
  virtual int VconCreate(const char* application) = 0;  // the id of a byte channel, or negative
  virtual int VconSend(int vcon, const void* data, unsigned long length) = 0;
  virtual int VconDestroy(int vcon) = 0;
  // "bubble", "hole", "turn", "stcp", "websocket", or "BadProtoName" without a connected device.
  virtual const char* ProtoName() = 0;
  virtual const char* ConnectStepStr(const char* method) = 0;  // of "bubble", "hole" or "turn"
  virtual bool UsedWebsocket() = 0;
  virtual int VoP2PCall(int talkChannel) = 0;
  virtual int VoP2PHangup() = 0;
  virtual int VoP2PTalkSend(void* data, unsigned long length, unsigned long long timeMs,
                            const char* codec, int sampleRate, int sampleWidth, int channels,
                            float compression) = 0;
  virtual int PullAlarmMsg(const char* type, int channel, long ticket) = 0;
  virtual int SendData(void* data, unsigned long length) = 0;
  // Recordings, with "websocket" only: -1 without it. ke_p2p_rec_... reach those of all devices.
  virtual int FetchRecLists(char* channels, int count, long start, long end, int type, int,
                            int) = 0;
  // "play", "pause", "continue", "seek" or "stop".
  virtual void Replay(const char* command, char* channels, int count, int start, int end,
                      int type) = 0;
  // The relay for the next connect.
  virtual int SetTcptServer(const char* host, unsigned short port) = 0;
  virtual int GetTcptServer(char* host, int size, unsigned short* port) = 0;

  // As ke_p2p_reset_transfer.
  static int ResetTransfer();
};

// Hears what comes. What the device sends is told on a thread that the client has for that alone, one
// call after another. They may wait, also for the device or for a lock that is held during calls of the
// client, but for setSink and DestroyClient, which wait for them. Data is good during the call only.
class IClientSink {
 public:
  virtual ~IClientSink() = default;
  virtual void OnIFrame() {}  // a key frame follows
  virtual void OnConnectStatusChange(int /*status*/, int /*argument*/) {}
  // Every frame comes in both forms. Type 0 is sound, 1 a key frame.
  virtual void OnStream(void* /*data*/, unsigned int /*length*/, unsigned int /*frameType*/,
                        unsigned long long /*timeMs*/, unsigned int /*width*/,
                        unsigned int /*height*/, unsigned int /*sampleRate*/,
                        unsigned int /*sampleWidth*/, unsigned int /*channels*/,
                        const char* /*codec*/) {}
  virtual void OnStreamEx(void* /*data*/, unsigned int /*length*/, unsigned int /*frameType*/,
                          unsigned long long /*timeMs*/, unsigned int /*width*/,
                          unsigned int /*height*/, char* /*videoCodec*/,
                          unsigned int /*sampleRate*/, unsigned int /*sampleWidth*/,
                          unsigned int /*channels*/, char* /*audioCodec*/) {}
  virtual void OnMotionDetectionSignal(bool /*motion*/) {}
  virtual void OnConnectRefuse() {}
  virtual void OnVconRecv(int /*vcon*/, void* /*data*/, unsigned long /*length*/) {}
  virtual void OnConnectReq(int, int, unsigned int /*ip*/, unsigned short /*port*/, unsigned int) {}
  virtual void OnStreamReqOpen(int /*channel*/, int /*stream*/, const char* /*text*/) {}
  virtual void OnRecvAlarmMsgImg(int /*type*/, int /*channel*/, long /*ticket*/,
                                 const char* /*source*/, const char* /*codec*/, int /*width*/,
                                 int /*height*/, int /*frameRate*/, int /*length*/,
                                 int /*pieceLength*/, void* /*data*/) {}
  // A text of <s>number|?|channel|type|start|end</s> for each recording, and how many there are.
  virtual void OnFetchRecLists(const char* /*text*/, int /*total*/) {}
  virtual void OnReplayData(unsigned int, void* /*data*/, unsigned int /*length*/,
                            int /*frameType*/, unsigned long long /*timeMs*/, const char* /*codec*/,
                            int /*width*/, int /*height*/, int /*frameRate*/, int /*sampleRate*/,
                            int /*sampleWidth*/, int /*channels*/, float /*compression*/) {}
};

extern "C" {

IClient* CreateClient(int flag);  // 0; null for others
void DestroyClient(IClient* client);

}  // extern "C"
