// Connects an application in C++ to one recorder or IP camera: shows live video, moves cameras and
// transmits speech. ke_p2p.h offers the same features as C functions. The functions of ke_p2p.h can
// also search and play recordings, which the class in this header can only do with some devices.
//
//   class Sink : public IClientSink { ... };
//   Sink sink;
//   IClient* client = CreateClient(0);
//   client->setSink(&sink);
//   client->Connect(host, nullptr, 80);  // returns immediately
//   ...                                  // OnConnectStatusChange reports STATUS_CONNECT_DONE
//   client->CheckUser(user, password);
//   client->OpenChannel(0, 0);           // the sink's OnStream receives the live video
//   ...
//   client->Close();                     // returns immediately
//   ...                                  // wait for STATUS_DISCONNECT_SUCCESS
//   DestroyClient(client);
#pragma once

#include <stdint.h>

class IClientSink;

// The connection to one device.
//
// All methods may be called from any thread. If they need an answer from the device, they wait for
// it. Unless a comment says otherwise, they return 0 if they succeed, and -1 if the device isn't
// connected or refuses the request.
//
// "channel" is the number of a camera on the device, and "stream" the number of one of its video
// streams. Both are counted from 0, and stream 0 has the best quality.
//
// A client can connect again after a failure or after the device has disconnected, but not after
// Close.
class IClient {
 public:
  // What ptzCtrl can do with a camera.
  enum REMOTE_PTZ_CMD {
    PTZ_UP,
    PTZ_DOWN,
    PTZ_LEFT,
    PTZ_RIGHT,
    PTZ_AUTO,  // move automatically
    PTZ_FOCUS_FAR,
    PTZ_FOCUS_NEAR,
    PTZ_ZOOM_IN,
    PTZ_ZOOM_OUT,
    PTZ_IRIS_OPEN,
    PTZ_IRIS_CLOSE,
    PTZ_AUX1,  // switch the first auxiliary device, such as a lamp
    PTZ_AUX2,
    PTZ_PRESET_SET,  // save the camera's position as a preset
    PTZ_PRESET_GO,
    PTZ_PRESET_CLEAR,
  };

  // The values of the parameter "status" of IClientSink::OnConnectStatusChange. The method's
  // parameter "argument" is 0, unless a comment below says otherwise.
  enum _enStatusEventCode {
    STATUS_CONNECTING = 0,
    // The device is connected. "argument" says how: 0 or 3 directly, 1 by hole punching, 2 or 4
    // over a relay. It is -1 if the client was already connected.
    STATUS_CONNECT_SUCCESS = 1,
    STATUS_CONNECT_FAILED = 2,  // "argument" is -1 if the client couldn't start to connect
    STATUS_CONNECT_DONE = 3,    // follows STATUS_CONNECT_SUCCESS: now call CheckUser
    STATUS_DISCONNECTING = 4,
    STATUS_DISCONNECT_SUCCESS = 5,
    STATUS_DISCONNECT_FAILED = 6,
    STATUS_CLOSED_BY_PEER = 7,
    // The following codes report why hole punching has failed. The client continues to try the
    // other connection methods.
    STATUS_CLOUD_ADDR_FAILED = 8,  // no cloud server knows the device
    STATUS_DEVICE_OFFLINE = 9,
    STATUS_HOLE_TIMEOUT = 10,
    STATUS_HOLE_NO_PUNCH = 11,   // no punch message arrived from the device
    STATUS_HOLE_NOT_READY = 12,  // the device wasn't ready for hole punching
  };

  // The result of getStreamDes. Only the first "count" elements of "streams" are set.
  struct _tagStreamDes {
    uint32_t count;
    struct {
      char codec[8];
      uint32_t width;
      uint32_t height;
    } streams[10];
  };

  virtual ~IClient() = default;

  // Starts to connect to a device and returns immediately. The sink's OnConnectStatusChange reports
  // the result. "host" is the device's address, "devid" its id, and "port" its port. "host" or
  // "devid" can be null. Returns -1 if the client is being closed. Don't hold a lock that the sink
  // needs while calling this method: see IClientSink.
  virtual int Connect(char* host, char* devid, unsigned int port) = 0;

  // Does the same as Close.
  virtual int Disconnect() = 0;

  // Starts to close the connection and returns immediately. The sink's OnConnectStatusChange
  // reports the result. Returns 3 if the client is closing now, 2 if it was already disconnected,
  // and 4 if it can't be closed. Don't hold a lock that the sink needs while calling this method.
  virtual int Close() = 0;

  // Does nothing and returns -1. Use Connect.
  virtual int Connect2(char*, const char*, unsigned int, unsigned int, int, int) = 0;

  // Returns the state of the connection: 0 connected, 1 connecting, 2 disconnected, 3 closing.
  virtual int GetConnectStatus() = 0;

  // Logs in to the connected device. Returns 0 if the device accepts the user and the password, 1
  // if it refuses them, 2 if the connection is lost during the login, 3 if the device isn't
  // connected, and 4 if it doesn't respond.
  virtual int CheckUser(char* user, char* password) = 0;

  // Starts the live video of a camera. The sink's OnStream receives the frames. A client can have
  // only one live video: the next one replaces it.
  virtual int OpenChannel(int channel, int stream) = 0;

  // Stops the live video.
  virtual void CloseChannel() = 0;

  // Sets the object that receives events and data, or null for none. Waits until no method of the
  // previous sink is running any more. The application can then delete the previous sink.
  // If the previous sink itself calls setSink inside one of its methods, setSink doesn't wait. In
  // this case, don't delete the previous sink before its method has returned.
  virtual void setSink(IClientSink* sink) = 0;

  // Moves a camera or its lens if "start" is true, and stops the movement if it is false. "param1"
  // is the speed of the movement, or the number of a preset. "param2" is normally 0.
  virtual void ptzCtrl(int channel, REMOTE_PTZ_CMD command, bool start, char param1,
                       char param2) = 0;

  // Returns how many cameras the device has, or a negative number if it doesn't respond.
  virtual int getChannelCount() = 0;

  // These methods start and stop the device's motion detection. The sink's OnMotionDetectionSignal
  // reports when something moves.
  virtual int startMotionDetection() = 0;
  virtual int stopMotionDetection() = 0;

  // Stores the codecs and picture sizes of the device's streams in "description".
  virtual int getStreamDes(_tagStreamDes& description) = 0;

  // Opens a vcon: a virtual connection that carries data between the application and the program
  // with this name on the device. Returns the vcon's id, or -1.
  virtual int VconCreate(const char* application) = 0;

  // Sends data over a vcon. The sink's OnVconRecv receives the answers.
  virtual int VconSend(int vcon, const void* data, unsigned long length) = 0;

  // Closes a vcon.
  virtual int VconDestroy(int vcon) = 0;

  // Returns the name of the connection method: "bubble" and "stcp" (direct connections), "hole"
  // (hole punching), "turn" and "websocket" (relays). Returns "BadProtoName" if the device isn't
  // connected.
  virtual const char* ProtoName() = 0;

  // Returns a string that applications can log when a connection method starts: "BubbleNotYet" for
  // the method "bubble", "HoleBegin" for "hole", and "TurnBegin" for "turn". Returns null for other
  // methods.
  virtual const char* ConnectStepStr(const char* method) = 0;

  // Returns whether the device is connected by the method "websocket".
  virtual bool UsedWebsocket() = 0;

  // These methods start and end a voice call to the device. "talkChannel" is the number of one of
  // the device's talk channels, such as 0. The connection method "bubble" doesn't support calls.
  virtual int VoP2PCall(int talkChannel) = 0;
  virtual int VoP2PHangup() = 0;

  // Sends encoded sound to the device during a voice call.
  //   timeMs       when the sound was recorded, in milliseconds
  //   codec        such as "G711A"
  //   sampleRate   samples per second
  //   sampleWidth  bits per sample
  //   channels     1 mono, 2 stereo
  //   compression  size of the samples divided by the size of the encoded sound: 2 for G.711
  virtual int VoP2PTalkSend(void* data, unsigned long length, unsigned long long timeMs,
                            const char* codec, int sampleRate, int sampleWidth, int channels,
                            float compression) = 0;

  // Requests what the device has stored about an alarm. The sink's OnRecvAlarmMsgImg receives it.
  // "type" is "text", "audio", "small_img", "img", "large_img" or "video", and "ticket" is the
  // alarm's number.
  virtual int PullAlarmMsg(const char* type, int channel, long ticket) = 0;

  // Sends a message that is written in the device's own protocol: an XML text with its final NUL,
  // which "length" includes. The library ignores answers that it doesn't know. Devices that are
  // connected by "bubble" don't support such messages.
  virtual int SendData(void* data, unsigned long length) = 0;

  // Requests the list of recordings between two times. The sink's OnFetchRecLists receives the
  // list. Times are in seconds since 1970. "channels" is an array of "count" channel numbers.
  // "type" is the sum of the recording types to look for; 15 stands for all types.
  // This method and Replay work only with the connection method "websocket". For other devices use
  // the functions of ke_p2p.h that begin with ke_p2p_rec_.
  virtual int FetchRecLists(char* channels, int count, long start, long end, int type, int unused1,
                            int unused2) = 0;

  // Controls the playback of recordings. The sink's OnReplayData receives the frames. "command" is
  // "play", "pause", "continue", "seek" or "stop". The other parameters select the recordings, as
  // in FetchRecLists.
  virtual void Replay(const char* command, char* channels, int count, int start, int end,
                      int type) = 0;

  // Sets the relay server for the next connection.
  virtual int SetTcptServer(const char* host, unsigned short port) = 0;

  // Returns the relay server that SetTcptServer has set: copies its name to "host", a buffer of
  // "size" bytes, and its port to "port".
  virtual int GetTcptServer(char* host, int size, unsigned short* port) = 0;

  // Call this after the machine has changed to another network. For all clients of this program,
  // closes the connections that usually can't continue on the new network. If one of the others no
  // longer works, this is reported after up to 45 seconds. Returns 0.
  static int ResetTransfer();
};

// Receives the events and data of a client. An application derives from this class and overrides
// the methods that it needs.
//
// All data from the device is received on one thread of the client. OnConnectStatusChange is called
// on several threads, also inside Connect and Close. A method may wait for the device and call all
// methods of the client. Data is valid until the method returns.
//
// Don't hold a lock that the sink needs while calling Connect, Disconnect, Close, setSink or
// DestroyClient. These functions call the sink, or wait until its running methods have returned.
class IClientSink {
 public:
  virtual ~IClientSink() = default;

  // Called before OnStream receives a key frame.
  virtual void OnIFrame() {}

  // Reports the state of the connection: see IClient::_enStatusEventCode. The client may be
  // destroyed inside the call that reports STATUS_DISCONNECT_SUCCESS, but not inside other calls.
  virtual void OnConnectStatusChange(int /*status*/, int /*argument*/) {}

  // Both methods receive every frame of the live video. "frameType" is 0 for sound, 1 for a key
  // frame and 2 for another video frame. "timeMs" is the frame's timestamp in milliseconds,
  // normally since 1970. If the device is connected by "bubble", it contains only the lowest 32
  // bits of this time. "sampleWidth" is in bits. A codec is a name such as "H264" or "G711A".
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

  // Reports whether the device has detected motion.
  virtual void OnMotionDetectionSignal(bool /*motion*/) {}

  // Called when the device notifies the client that it refuses the connection. Only devices that
  // are connected by the method "bubble" do this. The connection then remains open until the device
  // closes it.
  virtual void OnConnectRefuse() {}

  // Receives what a program on the device has sent over a vcon: see IClient::VconCreate.
  virtual void OnVconRecv(int /*vcon*/, void* /*data*/, unsigned long /*length*/) {}

  // This method is never called.
  virtual void OnConnectReq(int, int, unsigned int /*ip*/, unsigned short /*port*/, unsigned int) {}

  // Called after IClient::OpenChannel, before OnStream receives the first frame. "text" is the
  // device's own description of the stream. Never called with the method "bubble".
  virtual void OnStreamReqOpen(int /*channel*/, int /*stream*/, const char* /*text*/) {}

  // Receives what IClient::PullAlarmMsg has requested, in several parts if it is long. "type" is 0
  // for text, 1 for sound, 2 to 4 for a small, normal or large picture, and 5 for video. "length"
  // is the complete size in bytes, "pieceLength" the size of this part.
  virtual void OnRecvAlarmMsgImg(int /*type*/, int /*channel*/, long /*ticket*/,
                                 const char* /*source*/, const char* /*codec*/, int /*width*/,
                                 int /*height*/, int /*frameRate*/, int /*length*/,
                                 int /*pieceLength*/, void* /*data*/) {}

  // Receives the list that IClient::FetchRecLists has requested, and the number of recordings. For
  // each recording, the text contains "<s>number|?|channel|type|start|end</s>". The times are in
  // seconds since 1970, and "?" is a number without a known meaning.
  virtual void OnFetchRecLists(const char* /*text*/, int /*total*/) {}

  // Receives each frame of the playback that IClient::Replay has started. The parameters have the
  // same meaning as in OnStream. The first parameter is always 0.
  virtual void OnReplayData(unsigned int, void* /*data*/, unsigned int /*length*/,
                            int /*frameType*/, unsigned long long /*timeMs*/, const char* /*codec*/,
                            int /*width*/, int /*height*/, int /*frameRate*/, int /*sampleRate*/,
                            int /*sampleWidth*/, int /*channels*/, float /*compression*/) {}
};

extern "C" {

// Creates a client. "flag" must be 0. Returns null for other numbers.
IClient* CreateClient(int flag);

// Destroys a client. The client then no longer calls its sink, so the sink can be deleted. Inside
// OnConnectStatusChange, only call this function when STATUS_DISCONNECT_SUCCESS is reported.
void DestroyClient(IClient* client);

}  // extern "C"
