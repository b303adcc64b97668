// Reliable streams over UDP. The kit comes in two versions, which differ on the wire and not in
// their classes: version 1 is made by the functions in the global namespace, version 2 by those in
// RUX2. An endpoint owns a socket, from which it dials and at which it accepts streams.
//
// Events come on the kit's threads, never with a lock held. They may call everything, but no call waits
// for these threads there: Create and Attach of the event's own endpoint fail, its Dettach and Destroy
// silence it and go on in the background, Connect returns at once, and IWaitEvent::Wait has its own rule.
// Elsewhere Create, Attach, Dettach and Destroy of an endpoint and Destroy of an IMultCardTcp wait for
// events that run: hold no lock then that an event takes. Nor while you release a stream whose endpoint
// has closed: that calls OnStreamFinalRelease.
// A sink lives at least until its endpoint's Destroy has returned. Truth values are int: 1 or 0.
// Objects end with their own Destroy, but for streams, which the kit ends.
#pragma once

#include <netinet/in.h>

class IMultCardTcp;
class IRivaRoz;
class IRuxTcp;

// --- Events: every one does nothing, and a sink overrides what it wants ------------------------

class IRuxTcpSink {
 public:
  virtual void OnStreamPreConnect(sockaddr*, IRuxTcp*, int) {}  // never raised
  virtual void OnStreamConnect(IRuxTcp*, int /*result: 0 connected, 3 timed out*/) {}
  virtual void OnFileStreamConnect(IRuxTcp*, int /*0*/) {}  // the peer offers its first file
  virtual void OnStreamBroken(IRuxTcp*) {}  // also 10 s after the last sign of life: SetTimeOut
  virtual void OnStreamRead(IRuxTcp*, unsigned char*, int) {}
  virtual void OnStreamWrite(IRuxTcp*, unsigned char*, int) {}  // the peer has it
  virtual void OnStreamMsgRead(IRuxTcp*, unsigned char*, int) {}
  virtual void OnStreamMsgWrite(IRuxTcp*, unsigned char*, int) {}
  virtual void OnStreamNeedMoreData(IRuxTcp*, int /*room*/) {}
  virtual void OnInteranlThreadExit() {}              // once a worker
  virtual void OnStreamLinkIdle(IRuxTcp*) {}          // a sign of life without data
  virtual void OnStreamChancetoFillBuff(IRuxTcp*) {}  // every 50 ms
  // Version 1: frames of a media push are left. 0; 0 audio or 1 only video; audio frames.
  virtual void OnMediaPushFrameEvent(int, int, int) {}
  virtual void OnStreamFinalRelease(IRuxTcp*) {}  // its last event
  virtual void OnMultCardConnect(IMultCardTcp*, int /*0*/, int /*members*/) {}
  virtual void OnMultCardBroken(IMultCardTcp*) {}  // or couldn't connect
  virtual void OnMultCardRead(IMultCardTcp*, unsigned char*, int) {}
};

class IRuxUnkownPackSink {
 public:
  virtual void OnUnkownData(sockaddr*, unsigned char*, long) {}  // a datagram that isn't the kit's
  virtual void OnThreadExit() {}                                 // once a reader
};

struct FileOffer {
  long long filelen;
  char name[256];
  char headsample[10];  // of files of 20 bytes or more, as the next two
  char midsample[10];
  char tailsample[10];
} __attribute__((packed));

class IRuxFSink {
 public:
  // 0 refuses, 1 takes the file from its start, 2 only from where it broke off.
  virtual int OnFileOffer(FileOffer*, int /*can be resumed*/) { return 0; }
  // At the receiver only for a file that it has already.
  virtual void OnFileStart(const char* /*path*/, int /*is sent*/) {}
  virtual int OnFileBroken(int /*is received*/) { return 0; }
  virtual void OnFileDone(const char* /*path*/, int /*is sent*/) {}
  virtual void OnFilePosition(long long, int /*is sent*/) {}  // where a resumed file goes on
  // Together they make the file's length, unless the receiver has it already. A resumed file begins
  // with what came before.
  virtual void OnFileReadProgress(long long /*bytes more*/) {}
  virtual void OnFileSendProgress(long long /*bytes more*/) {}
  virtual void OnFileSendData(const unsigned char*, long long) {}
  virtual void OnFileReadData(const unsigned char*, long long) {}
  // 1: don't look for a complete copy or the beginning of one.
  virtual int OnFileCheck(FileOffer*) { return 0; }
  virtual void OnFileError(int /*20*/) {}
  virtual void OnFileCancelAck(int /*is sent*/) {}
};

class IRuxP2pSink {
 public:
  virtual void OnP2pConnectResult(sockaddr, int /*0 open, 1 failed*/, char* /*local name*/,
                                  char* /*remote name*/, long long /*user data*/) {}
};

// --- Records -----------------------------------------------------------------------------------

struct RuxConnectInfo {
  unsigned short linkType;
  unsigned short linkIndex;
};

struct RuxTcpCfg {
  int applyToNewStreams = 0;  // 1 in GetPreCreateRuxTcpCfg: new streams begin with this record
  int msgWindowSize = 256;    // packets
  int dataWindowSize = 4096;  // packets; version 1: 8192
  int maxDatagramSize = 1024;
  int lossPerMille = 50;  // that doesn't slow the stream
  int fixedRate = 0;      // bytes a second, as the next two; 0: none
  int maxRate = 0;
  int minRate = 0;
  int unused8 = 0;
  int packMode = 1;
  int keepPieces = 0;
  int unused11[2] = {};
  int fileMode = 0;
  int unused14 = 0;
  int lossThreshold = 3;  // later packets that have come before one counts as lost
  int ackEvery = 0;       // packets; 0: by the rate
  int maxAckDelay = 50;   // ms
  int detectorDivisor = 50;
  int msgChannelOn = 1;
  int writeEventsOn = 1;
  int unused21 = 0;
};

class IRuxInfo {
 public:
  virtual void GetSpeedStr(char*, int isSend, int current) = 0;
  virtual unsigned long long GetCurrentSpeed(int isSend) = 0;
  virtual unsigned long long GetSpeed(int isSend) = 0;
  virtual char* GetInfo() = 0;
  virtual void Reset() = 0;
  virtual void UpDateCurrentSpeed() = 0;
  virtual float GetLostRate() = 0;

  long long bytesRead, bytesSent, spare, packetsAcknowledged, packetsSent, packetsResent;
  long long duplicates, outOfWindow, start, sendBase, sendEnd, readBase, readEnd, nextIndex;
  long long acksReceived, readSpeed, sendSpeed, speedTick;
  int rtt, minRtt, roundSent, roundLost;
  long long ackCounterA;  // goes down by one with each packet that has arrived
  long long ackCounterB;  // packets that have arrived before an earlier one
  long long spare2, inFlight, sendRate, credit;
  int notifies;
  long long messagesSent, dataSent, messagesWritten, dataWritten, messagesRead, dataRead;
  long long lastSent, lastRead;
  char text[1024];
};

class IRuxLogSink {
 public:
  virtual void OnLog(const char*) = 0;  // must not call the kit
};

// A version's settings, written anew when an endpoint is made and there is no other: change them
// after that.
#pragma pack(push, 1)
struct IRuxGlobalCfg {
  int initialised;
  int versionMajor;
  int versionMinor;
  int timerTick;  // 5 ms: how often new streams send
  int reservedA;
  int reservedB;
  int maxRttSample;
  int reservedC;
  int reservedD;
  long long reservedE;
  char tempFileSuffix[10];  // of files that are being received: ".TRUX"
  IRuxLogSink* logSink;     // gets each line of the log too
  int logSilent;
};
#pragma pack(pop)

// --- Streams -----------------------------------------------------------------------------------

class IWaitEvent {
 public:
  // Waits for room to send, for at most that time. Returns whether there is room.
  // An endpoint runs its streams and their events on a few threads. Inside an event, Wait returns at once for a
  // stream of the event's own thread, and for an IMultCardTcp with such a member. An application that forwards
  // data in OnStreamRead therefore needs a second endpoint for the receivers. Inside events of
  // IRuxUnkownPackSink and IRuxP2pSink, Wait always returns at once.
  // While an event waits, the other streams of its thread stand still. An application that forwards large
  // amounts in both directions must do so on its own thread: inside events both directions can block each
  // other for ever.
  virtual int Wait(unsigned long ms) = 0;
  virtual void SetEvent() = 0;
};

// Audio and video of several sources on one stream. What the link can't carry within a second is left
// out, but for data and the latest key frame. The other end gets one OnStreamRead a frame: 4 bytes
// source (big endian), 1 byte tag << 2 | type, the frame.
class IMediaPush {
 public:
  // type: 0 audio, 1 key frame, 2 other video, 3 data.
  virtual void SendFrame(unsigned source, unsigned char*, int, int type, int tag) = 0;
  virtual int SetAudioFrameMaxCount(int) = 0;  // of a source that wait here; at least 50
  virtual int SendFrames() = 0;
  virtual void Reset() = 0;
};

// A stream can carry a file each way instead of its application's data: from the first one on SendBuff
// returns 0, and the application speaks by SendMsg.
class IRuxFileTransmitor {
 public:
  virtual float GetPercent(int isSend) = 0;  // 0 to 1
  virtual int SendFile(char* path) = 0;      // 0 also while another one is being sent
  virtual int IsDone(int isSend) = 0;
  // Without a file sink whoever connects can put files there, also in the place of others.
  virtual void SetSaveFileDir(char*) = 0;
  virtual void SetSaveFileName(char*) = 0;
  virtual void SetFSink(IRuxFSink*) = 0;
  virtual void Cancel(int isSend) = 0;
  virtual long long GetTotalSendfileLen() = 0;
  virtual long long GetTotalReadfileLen() = 0;
  virtual void SetBPLength(long) = 0;  // how much is written at once, and can be resumed
  virtual long GetBPLength() = 0;
  virtual const char* GetSendFileName() = 0;
  virtual const char* GetReadFileName() = 0;
  virtual int SendFileW(wchar_t* path) = 0;
};

// Channel 0 carries messages, channel 1 data. A stream is gone 1 s after its end. Who uses it longer
// calls AddLife as soon as Connect returns it or OnStreamConnect tells of it; Destroy, which closes it,
// and ReleaseLife give that back.
class IRuxTcp : public IRuxFileTransmitor {
 public:
  virtual void AddLife() = 0;
  virtual void Destroy() = 0;
  virtual int IsConnected() = 0;
  virtual int IsFullBuffs(int channel) = 0;
  virtual void SetBuffWindow(int, unsigned long) = 0;
  virtual void SetMaxDataWindowSize(int, unsigned long) = 0;
  // Of 64 MB at most. While messages aren't whole, those from one address may take 256 MB of the endpoint
  // that accepts them, and all a quarter of its machine's memory. If they need more, it closes the stream that
  // has received least of its message, of those with more than 256 KB. An application that sends many long
  // messages at once should send them in pieces.
  virtual int SendBuff(unsigned char*, int) = 0;  // 0: no room now, too long, or there was a file
  virtual int SendMsg(unsigned char*, int) = 0;
  virtual IRuxInfo* GetRuxInfo() = 0;
  virtual RuxTcpCfg* GetRuxCfg() = 0;
  virtual unsigned short GetStreamID() = 0;
  virtual unsigned short GetDesStreamID() = 0;
  virtual long long GetUserData() = 0;
  virtual void SetUserData(long long) = 0;
  virtual IWaitEvent* GetWaitEvent() = 0;  // set when connected and when there is room
  virtual sockaddr* GetRemoteAddr() = 0;
  virtual int __DSendRuxBuff(sockaddr*, unsigned char*, int) = 0;
  virtual unsigned long GetAppBuffAndRuxWndBuffSize() = 0;
  virtual unsigned long GetBuffWindow(int) = 0;
  virtual void SetTimeOut(int connect, int tick, int link) = 0;  // seconds; only those above 0
  virtual unsigned char* GetRuxTrackData() = 0;                  // 240 bytes
  // Bytes of data that may wait or be on their way before SendBuff returns 0. Version 2 sets it by itself
  // unless EnableAutoAjustBuffs(0).
  virtual void SetFloatDataSize(int) = 0;
  virtual int GetFloatDataSize() = 0;
  // Doesn't wait for an event that runs. For sure the other end has what OnStreamWrite and
  // OnStreamMsgWrite have told of. What still waits goes out, but only once, and not if it is more than
  // 64 KB or if the line is congested.
  virtual void Close() = 0;
  virtual void ReleaseLife() = 0;
  virtual void DetectReadedBuffSize(long& read, long& written) = 0;
  virtual IMediaPush* GetMediaPush() = 0;
  virtual IRivaRoz* GetRivaRoz() = 0;
  virtual int IsTransLink() = 0;
  virtual sockaddr* GetTransServerAddr() = 0;
  virtual unsigned short GetLinkType() = 0;
  virtual unsigned short GetLinkIndex() = 0;
  virtual void EnableAutoAjustBuffs(int) = 0;  // version 2
};

// --- Endpoints ---------------------------------------------------------------------------------

// Channels at relays, by their names; both ends open the same one.
class IRuxTrans {
 public:
  virtual void OpenChannel(char* ip, unsigned short port, char* name) = 0;
  virtual void CloseChannel(char* ip, unsigned short port, char* name) = 0;
  virtual void CloseAllChannels() = 0;
};

// Finds a way through routers to another client of the same broker.
class IRuxP2pClient {
 public:
  virtual void SetSink(IRuxP2pSink*) = 0;
  virtual void SetNatServer(char* host, long port) = 0;
  virtual void SetTimeOut(unsigned long ms) = 0;
  virtual int ConnectServer(char* local, char* remote, long long userData) = 0;
  virtual sockaddr GetLocalAddr() = 0;
  virtual void Start() = 0;
  virtual void Stop() = 0;
  virtual void Clear() = 0;
  virtual void SetCB(void (*)(void* address, int result, char* local, char* remote,
                              long long userData)) = 0;
};

// One stream over several network cards.
class IMultCardTcp {
 public:
  virtual int AddBinding(int, char* ip, unsigned short port) = 0;
  virtual int Connect(char* ip, unsigned short port) = 0;
  virtual void Close() = 0;
  virtual void Destroy() = 0;
  virtual int SendBuff(unsigned char*, int) = 0;
  virtual void AddLife() = 0;
  virtual int IsConnected() = 0;
  virtual unsigned short GetMultCardID() = 0;
  virtual unsigned short GetMultCardDesID() = 0;
  virtual void SetFloatSize(int) = 0;
  virtual int GetRemoteIPList(char*, int&) = 0;
  virtual int GetLocalIPList(char*, int&) = 0;
  virtual IWaitEvent* GetWaitEvent() = 0;
};

class IRivaRoz {
 public:
  virtual int Create(char* ip, unsigned short port) = 0;  // null: any address; 0: any port
  virtual int AddBinding(char* ip, unsigned short port) = 0;
  // Never null. Without "wait" the result comes as an event.
  virtual IRuxTcp* Connect(char* ip, unsigned short port, int wait, long long userData,
                           long long fixedRate, int lossPerMille, char* relayChannel, IMultCardTcp*,
                           RuxConnectInfo*) = 0;
  virtual int Attach(int socket) = 0;  // works on this one, and closes it when it closes
  virtual int Dettach() = 0;           // closes the endpoint and gives the socket back
  virtual void Destroy() = 0;
  virtual void SetUnkownPackSink(IRuxUnkownPackSink*) = 0;
  virtual void SetSink(IRuxTcpSink*) = 0;
  virtual int SetServerBlockSize(int) = 0;
  virtual sockaddr* GetLocalAddr() = 0;
  virtual IRuxP2pClient* GetP2pClient() = 0;
  virtual int __DSendRuxBuff(sockaddr*, unsigned char*, int) = 0;
  virtual IRuxTrans* GetRuxTrans() = 0;
  virtual void SetUdpSendThreadCount(int) = 0;
  virtual void SetConnectTimeOut(int seconds) = 0;
  virtual void Enable_DONTFRAGMENT(int) = 0;
  virtual int GetClientsCount() = 0;
  virtual RuxTcpCfg* GetPreCreateRuxTcpCfg() = 0;
  // event: 0 connect, 1 message read, 2 message written, 3 data read, 4 data written, 5 broken,
  // 6 room.
  virtual void SetCB(void (*)(int event, int code, long stream, unsigned char*, int)) = 0;
  virtual IMultCardTcp* CreateMultCard() = 0;
  virtual void SetUserData(long long) = 0;  // version 2, as all below
  virtual long long GetUserData() = 0;
  virtual void LowCost() = 0;
};

// --- Tools and small objects -------------------------------------------------------------------

class IRuxTools {
 public:
  virtual unsigned long long Addr2Int64(sockaddr*, unsigned long) = 0;
  virtual void TraceAddr(sockaddr*) = 0;
  virtual int GetSpeedStr(char*, long long bytes) = 0;
  virtual void Trace(const char*) = 0;
  virtual int GetMD5(unsigned char*, int, char* text) = 0;  // 33 characters
  virtual unsigned GetHashLong(char*) = 0;
};

class IRuxBuff {
 public:
  virtual unsigned char* ChangePoint(int length) = 0;
  virtual unsigned char* GetBuff() = 0;
  virtual int GetLen() = 0;
  virtual int GetMaxLen() = 0;
  virtual void Zero() = 0;
  virtual void FreeMem() = 0;
  virtual void Reset() = 0;
  virtual void Bind(unsigned char*, int) = 0;
  virtual int Pop(unsigned char*, int) = 0;
  virtual void AppendBuff(unsigned char*, int) = 0;
  virtual void Destroy() = 0;
  virtual void AddLife() = 0;
};

class IRuxLock {
 public:
  virtual void Lock() = 0;  // by the same thread as often as it likes
  virtual void Unlock() = 0;
  virtual void Destroy() = 0;
};

// Has no memory: a call that nobody waits for is lost.
class IRuxEvent {
 public:
  virtual void SetEvent() = 0;    // wakes all who wait
  virtual void ResetEvent() = 0;  // does nothing
  virtual int Wait(int ms) = 0;
  virtual void Destroy() = 0;
};

class IRuxTime {
 public:
  virtual unsigned GetTickCount() = 0;
  virtual void Destroy() = 0;
};

class IRuxThreadSink {
 public:
  virtual void OnRun() = 0;
};

class IRuxThread {
 public:
  virtual void Start() = 0;
  virtual void Stop() = 0;  // waits for OnRun to return
  virtual void SetCB(IRuxThreadSink*) = 0;
  virtual void Destroy() = 0;
};

class IRuxRef {
 public:
  virtual long AddRef() = 0;
  virtual long Release() = 0;  // the object ends at 0
};

class IRuxFifoList {
 public:
  virtual void AddBuff(IRuxBuff*) = 0;  // which is the list's from then on
  virtual IRuxBuff* GetBuff() = 0;      // the caller's from then on; null without any
  virtual void AddBuff(unsigned char*, int) = 0;
  virtual int GetBuff(unsigned char**, int& length) = 0;  // for FreeBuff
  virtual void FreeBuff(unsigned char*) = 0;
  virtual int GetBuff(unsigned char*, int room) = 0;
  virtual int GetBuffSize() = 0;
  virtual int GetBuffCount() = 0;
  virtual void EnableEvent(int) = 0;
  virtual int Wait(int ms) = 0;  // needs an event: the list's own, or the one that is set
  virtual void Clear() = 0;
  virtual void Destroy() = 0;
  virtual void SetWaitEvent(IRuxEvent*) = 0;
};

class IRuxFile {
 public:
  virtual int OpenFile(char*, int forWriting) = 0;  // a file that is there
  virtual int OpenFileW(wchar_t*, int forWriting) = 0;
  virtual int CreateFile(char*) = 0;
  virtual int Close() = 0;
  virtual int IsOpen() = 0;
  virtual long long GetFileLength() = 0;  // goes to the start
  virtual int Write(unsigned char*, int) = 0;
  virtual int Read(unsigned char*, int) = 0;
  virtual int Seek(int toEnd) = 0;
  virtual int SeekTo(int fromEnd, long long) = 0;
  virtual void Destroy() = 0;
};

// --- Functions: the same in both namespaces, whose versions they make --------------------------

#define RUX_FUNCTIONS                                                           \
  IRivaRoz* CreateRivaRoz();                                                    \
  IRuxGlobalCfg* GetRuxGlobalCfg();                                             \
  IRuxGlobalCfg* RuxGlobalInit();                                               \
  void RuxInit();                                                               \
  void DebugStr(const char* format, ...) __attribute__((format(printf, 1, 2))); \
  IRuxTools* GetRuxTools();                                                     \
  IRuxLock* CreateRuxLock();                                                    \
  IRuxEvent* CreateRuxEvent();                                                  \
  IRuxFifoList* CreateRuxList();                                                \
  IRuxTime* CreateRuxTime();                                                    \
  IRuxThread* CreateRuxThread();                                                \
  IRuxFile* CreateRuxFile();                                                    \
  IRuxRef* CreateRuxRef();                                                      \
  IRuxBuff* CreateRuxBuff(int flag);

RUX_FUNCTIONS

namespace RUX2 {

using ::FileOffer;
using ::IMediaPush;
using ::IMultCardTcp;
using ::IRivaRoz;
using ::IRuxBuff;
using ::IRuxEvent;
using ::IRuxFifoList;
using ::IRuxFile;
using ::IRuxFileTransmitor;
using ::IRuxGlobalCfg;
using ::IRuxInfo;
using ::IRuxLock;
using ::IRuxLogSink;
using ::IRuxP2pClient;
using ::IRuxRef;
using ::IRuxTcp;
using ::IRuxTcpSink;
using ::IRuxThread;
using ::IRuxThreadSink;
using ::IRuxTime;
using ::IRuxTools;
using ::IRuxTrans;
using ::IRuxUnkownPackSink;
using ::IWaitEvent;
using ::RuxConnectInfo;
using ::RuxTcpCfg;

// Version 2 has other names for some events of files.
class IRuxFSink : public ::IRuxFSink {
 public:
  virtual int OnFileReadRequest(FileOffer*, int /*can be resumed*/) { return 0; }
  virtual void OnFileResume(long long, int /*is sent*/) {}
  virtual void OnFileReadBytes(long long) {}
  virtual void OnFileSendBytes(long long) {}
  virtual int OnFileOffer(FileOffer*) { return 0; }  // OnFileCheck of version 1

 private:
  int OnFileOffer(FileOffer* offer, int resumable) final {
    return OnFileReadRequest(offer, resumable);
  }
  void OnFilePosition(long long position, int isSend) final { OnFileResume(position, isSend); }
  void OnFileReadProgress(long long bytes) final { OnFileReadBytes(bytes); }
  void OnFileSendProgress(long long bytes) final { OnFileSendBytes(bytes); }
  int OnFileCheck(FileOffer* offer) final { return OnFileOffer(offer); }
};

class IRuxP2pSink : public ::IRuxP2pSink {
 public:
  virtual void OnP2pResult(sockaddr, int /*0 open, 1 failed*/, char* /*local name*/,
                           char* /*remote name*/, long long /*user data*/) {}

 private:
  void OnP2pConnectResult(sockaddr address, int result, char* local, char* remote,
                          long long userData) final {
    OnP2pResult(address, result, local, remote, userData);
  }
};

RUX_FUNCTIONS

int Revision();  // 5

}  // namespace RUX2

#undef RUX_FUNCTIONS
