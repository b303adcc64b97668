// Reliable streams over UDP, for applications in C++. An endpoint owns a UDP socket. It connects
// streams to other endpoints and accepts streams from them.
//
//   class Sink : public IRuxTcpSink {
//     void OnStreamRead(IRuxTcp* stream, unsigned char* data, int length) override { ... }
//   };
//   Sink sink;
//   IRivaRoz* endpoint = RUX2::CreateRivaRoz();
//   endpoint->SetSink(&sink);
//   endpoint->Create(nullptr, 5000);  // the local UDP port
//   IRuxTcp* stream = endpoint->Connect(host, 5000, 1, 0, 0, 50, nullptr, nullptr, nullptr);
//   stream->AddLife();
//   if (stream->IsConnected()) stream->SendBuff(data, length);
//   ...
//   stream->Destroy();
//   endpoint->Destroy();
//
// Versions: there are two versions of the protocol, which can't connect to each other. The
// functions in the global namespace create objects of version 1, those in the namespace RUX2
// objects of version 2. The classes are the same.
//
// Events: an endpoint calls the methods of a sink to report events. They run on threads of the
// library, and the library holds no lock meanwhile. A sink must exist until the Destroy of its
// endpoint has returned.
//
// Threads: all methods may be called from any thread, also inside events. But inside an event
// nothing waits for the library's threads: Create and Attach of the same endpoint fail, Dettach and
// Destroy stop further events and finish in the background, and Connect returns immediately.
//
// Locks: outside events, Create, Attach, Dettach and Destroy of an endpoint and Destroy of an
// IMultCardTcp wait until running events have returned. Don't hold a lock that an event needs while
// calling them, or while releasing a stream whose endpoint has been closed, because that calls
// OnStreamFinalRelease.
//
// Values: an int that stands for "yes" or "no" is 1 or 0. This includes the results of methods that
// can fail, unless a comment says otherwise. Objects are freed with their method Destroy. Only
// streams are freed by the library: see IRuxTcp.
#pragma once

#include <netinet/in.h>

class IMultCardTcp;
class IRivaRoz;
class IRuxTcp;

// --- Events -------------------------------------------------------------------------------------
// All methods do nothing by default. An application overrides those that it needs.

// Receives the events of an endpoint's streams.
class IRuxTcpSink {
 public:
  // This method is never called.
  virtual void OnStreamPreConnect(sockaddr*, IRuxTcp*, int) {}

  // A stream has been accepted, or an attempt to connect has ended. "result" is 0 if the stream is
  // connected, and 3 if the attempt has timed out.
  virtual void OnStreamConnect(IRuxTcp* /*stream*/, int /*result*/) {}

  // The peer offers its first file. Call SetSaveFileDir, SetSaveFileName or SetFSink of the stream
  // here to accept files.
  virtual void OnFileStreamConnect(IRuxTcp* /*stream*/, int /*always 0*/) {}

  // The peer has closed the stream, or nothing has been received from it for 10 seconds. SetTimeOut
  // changes this time.
  virtual void OnStreamBroken(IRuxTcp* /*stream*/) {}

  // Receives data that the peer has sent with SendBuff. Each call of SendBuff causes one event.
  virtual void OnStreamRead(IRuxTcp* /*stream*/, unsigned char* /*data*/, int /*length*/) {}

  // Data that was sent with SendBuff has arrived at the peer.
  virtual void OnStreamWrite(IRuxTcp* /*stream*/, unsigned char* /*data*/, int /*length*/) {}

  // Receives a message that the peer has sent with SendMsg.
  virtual void OnStreamMsgRead(IRuxTcp* /*stream*/, unsigned char* /*data*/, int /*length*/) {}

  // A message that was sent with SendMsg has arrived at the peer.
  virtual void OnStreamMsgWrite(IRuxTcp* /*stream*/, unsigned char* /*data*/, int /*length*/) {}

  // The stream can accept more data. "room" is the free space in bytes.
  virtual void OnStreamNeedMoreData(IRuxTcp* /*stream*/, int /*room*/) {}

  // A worker thread of the endpoint has ended.
  virtual void OnInteranlThreadExit() {}

  // A keep-alive message has arrived from the peer.
  virtual void OnStreamLinkIdle(IRuxTcp* /*stream*/) {}

  // Called every 50 ms while the stream is connected, so that the application can send more data.
  virtual void OnStreamChancetoFillBuff(IRuxTcp* /*stream*/) {}

  // Version 1 only: an IMediaPush couldn't send all its frames. "kind" is 0 if audio frames are
  // left, and 1 if only video frames are left.
  virtual void OnMediaPushFrameEvent(int /*always 0*/, int /*kind*/, int /*audioFrames*/) {}

  // The last event of a stream. The stream doesn't exist any more when this method has returned.
  virtual void OnStreamFinalRelease(IRuxTcp* /*stream*/) {}

  // These methods report the events of streams over several network cards. OnMultCardBroken is also
  // called if the stream couldn't be connected.
  virtual void OnMultCardConnect(IMultCardTcp* /*stream*/, int /*always 0*/, int /*members*/) {}
  virtual void OnMultCardBroken(IMultCardTcp* /*stream*/) {}
  virtual void OnMultCardRead(IMultCardTcp* /*stream*/, unsigned char* /*data*/, int /*length*/) {}
};

// Receives the packets of other protocols that arrive at an endpoint's socket.
class IRuxUnkownPackSink {
 public:
  virtual void OnUnkownData(sockaddr* /*from*/, unsigned char* /*data*/, long /*length*/) {}

  // A thread that receives packets has ended.
  virtual void OnThreadExit() {}
};

// Describes a file that the peer wants to send. The samples are parts of the file's content. They
// are set if the file has 20 bytes or more.
struct FileOffer {
  long long filelen;
  char name[256];
  char headsample[10];
  char midsample[10];
  char tailsample[10];
} __attribute__((packed));

// Receives the events of the files that a stream sends and receives.
class IRuxFSink {
 public:
  // Decides about a file that the peer offers. Returns 0 to refuse the file, 1 to receive the
  // complete file, and 2 to continue an earlier transfer that was interrupted. 2 is possible only
  // if "canBeResumed" is 1.
  virtual int OnFileOffer(FileOffer* /*offer*/, int /*canBeResumed*/) { return 0; }

  // The peer has accepted the file that this side sends. On the receiving side this is called only
  // if the complete file already exists there.
  virtual void OnFileStart(const char* /*path*/, int /*isSent*/) {}

  // The transfer has ended before the file was complete. The returned value isn't used.
  virtual int OnFileBroken(int /*isReceived*/) { return 0; }
  virtual void OnFileDone(const char* /*path*/, int /*isSent*/) {}

  // An interrupted transfer continues at this position of the file.
  virtual void OnFilePosition(long long /*position*/, int /*isSent*/) {}

  // These methods report how many bytes have arrived since the last call. For a resumed transfer,
  // the first call reports the bytes of the earlier transfer.
  virtual void OnFileReadProgress(long long /*bytes*/) {}
  virtual void OnFileSendProgress(long long /*bytes*/) {}

  // These methods show the file's content while it is sent or received.
  virtual void OnFileSendData(const unsigned char* /*data*/, long long /*length*/) {}
  virtual void OnFileReadData(const unsigned char* /*data*/, long long /*length*/) {}

  // Called before OnFileOffer. Returns 1 to receive the complete file in any case. With 0, the
  // library checks whether the file, or a part of it from an earlier transfer, already exists.
  virtual int OnFileCheck(FileOffer* /*offer*/) { return 0; }

  // The receiving side can't write the file.
  virtual void OnFileError(int /*always 20*/) {}

  // The peer has acknowledged that this side has cancelled the transfer.
  virtual void OnFileCancelAck(int /*isSent*/) {}
};

// Receives the results of IRuxP2pClient.
class IRuxP2pSink {
 public:
  // An attempt to reach another client has ended. If "result" is 0, "address" can be used to
  // connect a stream. If it is 1, the attempt has failed.
  virtual void OnP2pConnectResult(sockaddr /*address*/, int /*result*/, char* /*localName*/,
                                  char* /*remoteName*/, long long /*userData*/) {}
};

// --- Settings and statistics --------------------------------------------------------------------

// Two numbers that an application can choose for a stream. The peer can read them with GetLinkType
// and GetLinkIndex.
struct RuxConnectInfo {
  unsigned short linkType;
  unsigned short linkIndex;
};

// The settings of a stream. IRuxTcp::GetRuxCfg returns them, and they can be changed at any time.
struct RuxTcpCfg {
  int applyToNewStreams = 0;  // 1 in GetPreCreateRuxTcpCfg: new streams start with these settings
  int msgWindowSize = 256;    // packets of messages that can be sent before an acknowledgement
  int dataWindowSize = 4096;  // packets of data before an acknowledgement; version 1: 8192
  int maxDatagramSize = 1024;
  int lossPerMille = 50;  // packet loss up to which the stream doesn't send more slowly
  int fixedRate = 0;      // bytes per second to send at, or 0 to adapt the rate to the network
  int maxRate = 0;        // highest rate in bytes per second, or 0 for no limit
  int minRate = 0;        // version 2: lowest rate in bytes per second
  int unused8 = 0;
  int packMode = 1;    // 1: several small messages can share a packet
  int keepPieces = 0;  // 1: a message that fits into one packet isn't split between two packets
  int unused11[2] = {};
  int fileMode = 0;  // set to 1 by SendFile
  int unused14 = 0;
  int lossThreshold = 3;     // a packet counts as lost when so many later packets have arrived
  int ackEvery = 0;          // packets for each acknowledgement, or 0 to adapt it to the rate
  int maxAckDelay = 50;      // longest delay of an acknowledgement in milliseconds
  int detectorDivisor = 50;  // version 1: a lower number allows longer queues in the network
  int msgChannelOn = 1;      // 0: the stream can't send or receive messages
  int writeEventsOn = 1;     // 0: no events report that data has arrived
  int unused21 = 0;
};

// The statistics of a stream. Speeds are in bytes per second. "isSend" selects sent (1) or received
// (0) data.
class IRuxInfo {
 public:
  // Writes a speed as text, such as "1.50MB", to the buffer. "current" selects the speed of the
  // last second (1) or the average (0).
  virtual void GetSpeedStr(char* text, int isSend, int current) = 0;
  virtual unsigned long long GetCurrentSpeed(int isSend) = 0;
  virtual unsigned long long GetSpeed(int isSend) = 0;

  // Always returns an empty text.
  virtual char* GetInfo() = 0;

  // Sets all counters to 0.
  virtual void Reset() = 0;

  // Calculates the current speed again. The library does this itself while the stream is connected.
  virtual void UpDateCurrentSpeed() = 0;

  // Returns the share of packets that were sent again, from 0 to 1.
  virtual float GetLostRate() = 0;

  long long bytesRead, bytesSent, spare, packetsAcknowledged, packetsSent, packetsResent;
  // "start" is a time in milliseconds. The members from sendBase to nextIndex are packet numbers:
  // where the windows of sent and received packets begin and end.
  long long duplicates, outOfWindow, start, sendBase, sendEnd, readBase, readEnd, nextIndex;
  long long acksReceived, readSpeed, sendSpeed, speedTick;
  int rtt, minRtt, roundSent, roundLost;  // the round-trip times are in milliseconds
  long long ackCounterA;  // reduced by one for each packet that has arrived at the peer
  long long ackCounterB;  // number of packets that have arrived before an earlier packet
  long long spare2, inFlight, sendRate, credit;
  int notifies;
  long long messagesSent, dataSent, messagesWritten, dataWritten, messagesRead, dataRead;
  long long lastSent, lastRead;
  char text[1024];
};

class IRuxLogSink {
 public:
  // Receives each line of the library's log. Must not call the library.
  virtual void OnLog(const char* line) = 0;
};

// The settings of one version of the library, which GetRuxGlobalCfg returns. They are reset when an
// endpoint is created while there is no other one. So change them after creating the first
// endpoint.
#pragma pack(push, 1)
struct IRuxGlobalCfg {
  int initialised;
  int versionMajor;
  int versionMinor;
  int timerTick;  // milliseconds between the packets that a new stream sends; initially 5
  int reservedA;
  int reservedB;
  int maxRttSample;
  int reservedC;
  int reservedD;
  long long reservedE;
  char tempFileSuffix[10];  // added to the names of incomplete files; initially ".TRUX"
  IRuxLogSink* logSink;     // receives the log in addition to standard error; can be null
  int logSilent;            // 1 turns the log off
};
#pragma pack(pop)

// --- Streams ------------------------------------------------------------------------------------

// An event that wakes threads which wait until a stream is connected or has free space for data.
class IWaitEvent {
 public:
  // Waits until there is free space to send data, for at most "ms" milliseconds. Returns whether
  // there is free space.
  //
  // An endpoint runs its streams and their events on a few threads. Inside an event, Wait returns at
  // once if the stream runs on the same thread. The same holds for an IMultCardTcp of which one stream
  // does. An application that forwards data in OnStreamRead therefore needs a second endpoint for the
  // receivers. Inside events of IRuxUnkownPackSink and IRuxP2pSink, Wait always returns at once.
  //
  // While an event waits, the other streams of its thread stand still. An application that forwards
  // large amounts in both directions must do so on its own thread: inside events, both directions can
  // block each other for ever.
  virtual int Wait(unsigned long ms) = 0;
  virtual void SetEvent() = 0;
};

// Sends live audio and video of several sources over one stream. If the connection is too slow,
// frames that have waited for a second are discarded, except data and the latest key frame. The
// peer receives each frame with one OnStreamRead: 4 bytes for the source (big-endian), 1 byte for
// "tag << 2 | type", and then the frame.
class IMediaPush {
 public:
  // Queues a frame. Types: 0 audio, 1 key frame, 2 other video frame, 3 data.
  virtual void SendFrame(unsigned source, unsigned char* frame, int length, int type, int tag) = 0;

  // Sets how many audio frames of each source can wait, and returns this number, which is at least
  // 50.
  virtual int SetAudioFrameMaxCount(int count) = 0;

  // Tries to send the queued frames. The library does this itself when the stream has free space.
  // Returns 0.
  virtual int SendFrames() = 0;

  // Discards all queued frames. The next video frame must be a key frame.
  virtual void Reset() = 0;
};

// Sends and receives files over a stream, one at a time in each direction. From the first file on,
// the stream can't carry other data: SendBuff returns 0, but SendMsg still works. "isSend" selects
// the file that this side sends (1) or receives (0).
class IRuxFileTransmitor {
 public:
  // Returns which part of the file has been transferred, from 0 to 1.
  virtual float GetPercent(int isSend) = 0;

  // Offers a file to the peer and sends it when the peer has accepted it. Returns 0 if the file
  // can't be read or if another file is still being sent.
  virtual int SendFile(char* path) = 0;

  // Returns whether the transfer is complete.
  virtual int IsDone(int isSend) = 0;

  // These methods set the folder for received files, or the complete path at which each file is
  // saved. Without an IRuxFSink, every file is accepted once a folder or a path is set: anybody who
  // can connect can then replace files there.
  virtual void SetSaveFileDir(char* folder) = 0;
  virtual void SetSaveFileName(char* path) = 0;

  // Sets the object that receives the events of the transfers.
  virtual void SetFSink(IRuxFSink* sink) = 0;
  virtual void Cancel(int isSend) = 0;

  // These methods return the size of the current file.
  virtual long long GetTotalSendfileLen() = 0;
  virtual long long GetTotalReadfileLen() = 0;

  // Sets the size of the blocks in which a received file is written. An interrupted transfer can be
  // resumed after the last complete block.
  virtual void SetBPLength(long length) = 0;
  virtual long GetBPLength() = 0;

  // These methods return the path of the current file. The text is valid until the next transfer
  // begins.
  virtual const char* GetSendFileName() = 0;
  virtual const char* GetReadFileName() = 0;

  // Does the same as SendFile.
  virtual int SendFileW(wchar_t* path) = 0;
};

// A reliable stream. It has two channels: 0 for messages, which are sent first, and 1 for data.
//
// The library frees a stream one second after its connection has ended. An application that uses it
// longer must call AddLife as soon as Connect or OnStreamConnect has provided the stream. Each
// AddLife needs one call of Destroy or ReleaseLife.
class IRuxTcp : public IRuxFileTransmitor {
 public:
  virtual void AddLife() = 0;

  // Closes the stream and does the same as ReleaseLife.
  virtual void Destroy() = 0;
  virtual int IsConnected() = 0;

  // Returns 1 if the channel can't accept more data at the moment.
  virtual int IsFullBuffs(int channel) = 0;

  // Does nothing. Use SetFloatDataSize.
  virtual void SetBuffWindow(int channel, unsigned long size) = 0;

  // Sets how many packets can be sent before the peer acknowledges them.
  virtual void SetMaxDataWindowSize(int channel, unsigned long packets) = 0;

  // These methods send data or a message of up to 64 MB, and return 1 if it was accepted. SendBuff
  // returns 0 if the send buffer is full, and if the stream is used for files. GetWaitEvent helps
  // to wait for free space. A receiving endpoint stores incomplete messages only up to a limit: 256
  // MB for each sender's address, and a quarter of the machine's memory in total. Beyond this limit
  // it closes a stream that sends a large message. Divide large messages into smaller ones if many
  // are sent at the same time.
  virtual int SendBuff(unsigned char* data, int length) = 0;
  virtual int SendMsg(unsigned char* data, int length) = 0;
  virtual IRuxInfo* GetRuxInfo() = 0;
  virtual RuxTcpCfg* GetRuxCfg() = 0;

  // These methods return the numbers that this endpoint and the peer use for the stream.
  virtual unsigned short GetStreamID() = 0;
  virtual unsigned short GetDesStreamID() = 0;

  // These methods store a number for the application in the stream.
  virtual long long GetUserData() = 0;
  virtual void SetUserData(long long data) = 0;

  // Returns an event that is set when the stream is connected and has free space for data.
  virtual IWaitEvent* GetWaitEvent() = 0;
  virtual sockaddr* GetRemoteAddr() = 0;

  // Sends a packet of the application's own over the endpoint's socket, without using the stream.
  virtual int __DSendRuxBuff(sockaddr* to, unsigned char* data, int length) = 0;

  // Returns how many bytes of data the peer hasn't acknowledged yet, including those that wait to
  // be sent.
  virtual unsigned long GetAppBuffAndRuxWndBuffSize() = 0;

  // Returns how many bytes of a channel have to wait until earlier packets are acknowledged.
  virtual unsigned long GetBuffWindow(int channel) = 0;

  // Sets three times in seconds; 0 leaves a time unchanged. "connect" is the time limit for
  // connecting. If nothing is sent during "tick", the stream sends a keep-alive message. If nothing
  // is received during "link", the connection counts as lost.
  virtual void SetTimeOut(int connect, int tick, int link) = 0;

  // Returns 240 bytes that the application can use as it likes.
  virtual unsigned char* GetRuxTrackData() = 0;

  // Sets the size of the send buffer: how many bytes can wait or be on their way before SendBuff
  // returns 0. Version 2 adapts this size to the speed, unless EnableAutoAjustBuffs(0) is called.
  virtual void SetFloatDataSize(int size) = 0;
  virtual int GetFloatDataSize() = 0;

  // Closes the stream without waiting for running events. Data that the peer hasn't acknowledged
  // can get lost: up to 64 KB of waiting data are sent once more, but not retransmitted. To be sure
  // that data has arrived, wait for OnStreamWrite or OnStreamMsgWrite before closing.
  virtual void Close() = 0;
  virtual void ReleaseLife() = 0;

  // Returns how many bytes of incomplete data have been received, and have arrived at the peer.
  virtual void DetectReadedBuffSize(long& read, long& written) = 0;
  virtual IMediaPush* GetMediaPush() = 0;

  // Returns the endpoint of the stream, or null if it has been closed.
  virtual IRivaRoz* GetRivaRoz() = 0;

  // These methods return whether the stream uses a relay, and the relay's address.
  virtual int IsTransLink() = 0;
  virtual sockaddr* GetTransServerAddr() = 0;

  // These methods return the numbers of RuxConnectInfo.
  virtual unsigned short GetLinkType() = 0;
  virtual unsigned short GetLinkIndex() = 0;
  virtual void EnableAutoAjustBuffs(int isOn) = 0;
};

// --- Endpoints ----------------------------------------------------------------------------------

// Connects two endpoints over a relay. Every endpoint can be a relay. Both sides open a channel
// with the same name at the same relay. Then one side passes this name to IRivaRoz::Connect.
class IRuxTrans {
 public:
  virtual void OpenChannel(char* ip, unsigned short port, char* name) = 0;
  virtual void CloseChannel(char* ip, unsigned short port, char* name) = 0;
  virtual void CloseAllChannels() = 0;
};

// Reaches another client behind a router by hole punching. Both clients need the same broker, which
// tells them each other's address. Every endpoint can be a broker.
class IRuxP2pClient {
 public:
  virtual void SetSink(IRuxP2pSink* sink) = 0;

  // Sets the address of the broker. Requests are also sent to the broker's next port. If the broker
  // opens that port, too (IRivaRoz::AddBinding), hole punching works with more routers.
  virtual void SetNatServer(char* host, long port) = 0;

  // Sets the time limit for the following attempts.
  virtual void SetTimeOut(unsigned long ms) = 0;

  // Starts an attempt to reach the client that has called this method with the same names in
  // reverse order. A name can have 25 characters. The sink receives the result.
  virtual int ConnectServer(char* localName, char* remoteName, long long userData) = 0;
  virtual sockaddr GetLocalAddr() = 0;

  // Starts the client. Attempts can't succeed before this is called.
  virtual void Start() = 0;

  // Ends all attempts without a result, and ignores packets until Start is called again.
  virtual void Stop() = 0;

  // Ends all attempts without a result.
  virtual void Clear() = 0;

  // Sets a function that receives the results of all attempts, in addition to the sink.
  virtual void SetCB(void (*callback)(void* address, int result, char* local, char* remote,
                                      long long userData)) = 0;
};

// One stream that uses several network cards at the same time. IRivaRoz::CreateMultCard creates it.
// The peer gets such a stream with OnMultCardConnect.
class IMultCardTcp {
 public:
  // Adds a network card by its local IP address. "port" is the local port, or 0 for any.
  virtual int AddBinding(int unused, char* ip, unsigned short port) = 0;

  // Starts to connect over all network cards that were added. Returns 0 if there are none.
  virtual int Connect(char* ip, unsigned short port) = 0;
  virtual void Close() = 0;

  // Closes the stream and releases it, as after AddLife.
  virtual void Destroy() = 0;

  // Sends data. Returns 0 if the send buffer is full.
  virtual int SendBuff(unsigned char* data, int length) = 0;

  // Keeps the object until Destroy is called. Only needed for streams that the peer has connected.
  virtual void AddLife() = 0;
  virtual int IsConnected() = 0;

  // These methods return the numbers that this endpoint and the peer use for the stream.
  virtual unsigned short GetMultCardID() = 0;
  virtual unsigned short GetMultCardDesID() = 0;

  // Sets the size of the send buffer in bytes.
  virtual void SetFloatSize(int size) = 0;

  // These two methods return an empty text.
  virtual int GetRemoteIPList(char* text, int& size) = 0;
  virtual int GetLocalIPList(char* text, int& size) = 0;

  // Returns an event that is set when the stream has free space for data.
  virtual IWaitEvent* GetWaitEvent() = 0;
};

// An endpoint: a UDP socket, with the streams that use it.
class IRivaRoz {
 public:
  // Opens the socket at a local address. Null stands for any IP address, and 0 for any port.
  virtual int Create(char* ip, unsigned short port) = 0;

  // Adds another socket, through which the endpoint also accepts streams.
  virtual int AddBinding(char* ip, unsigned short port) = 0;

  // Connects a stream to another endpoint, and never returns null. If "wait" is 1, waits until the
  // attempt has ended; check IsConnected then. Otherwise OnStreamConnect reports the result.
  // "fixedRate" and "lossPerMille" are settings of RuxTcpCfg; the usual values are 0 and 50. The
  // last three parameters can be null: "relayChannel" is the name of a channel that was opened with
  // GetRuxTrans, "card" is used only by the library, and "info" contains numbers for the peer.
  virtual IRuxTcp* Connect(char* ip, unsigned short port, int wait, long long userData,
                           long long fixedRate, int lossPerMille, char* relayChannel,
                           IMultCardTcp* card, RuxConnectInfo* info) = 0;

  // Uses a socket of the application instead of Create. The endpoint closes the socket when it is
  // closed.
  virtual int Attach(int socket) = 0;

  // Closes the endpoint, but leaves the attached socket open. Returns 0.
  virtual int Dettach() = 0;

  // Closes the endpoint with all its streams, and frees it.
  virtual void Destroy() = 0;

  // Sets the object that receives packets of other protocols. Call it before Create.
  virtual void SetUnkownPackSink(IRuxUnkownPackSink* sink) = 0;

  // Sets the object that receives the events of the streams.
  virtual void SetSink(IRuxTcpSink* sink) = 0;

  // Sets the number of worker threads, which is "size" + 2. Initially "size" is 8. Call it before
  // Create.
  virtual int SetServerBlockSize(int size) = 0;

  // Returns the local address, or null if the endpoint isn't open.
  virtual sockaddr* GetLocalAddr() = 0;
  virtual IRuxP2pClient* GetP2pClient() = 0;

  // Sends a packet of the application's own over the endpoint's socket. Returns 0.
  virtual int __DSendRuxBuff(sockaddr* to, unsigned char* data, int length) = 0;
  virtual IRuxTrans* GetRuxTrans() = 0;

  // Uses two threads instead of one to receive packets if "count" is above 3. Call it before
  // Create.
  virtual void SetUdpSendThreadCount(int count) = 0;

  // Sets the time limit for connecting. Initially it is 10 seconds.
  virtual void SetConnectTimeOut(int seconds) = 0;

  // Forbids (1) or allows (0) that the network divides large packets into fragments.
  virtual void Enable_DONTFRAGMENT(int isOn) = 0;

  // Returns the number of streams.
  virtual int GetClientsCount() = 0;

  // Returns the settings for new streams. They are used only if "applyToNewStreams" is 1.
  virtual RuxTcpCfg* GetPreCreateRuxTcpCfg() = 0;

  // Sets a function that receives the events of all streams, in addition to the sink. "stream" is
  // the IRuxTcp*. Events: 0 connected or failed ("code" is the result of OnStreamConnect), 1
  // message received, 2 message has arrived, 3 data received, 4 data has arrived, 5 connection
  // ended, 6 chance to send more data.
  virtual void SetCB(void (*callback)(int event, int code, long stream, unsigned char* data,
                                      int length)) = 0;

  // Creates a stream that uses several network cards.
  virtual IMultCardTcp* CreateMultCard() = 0;

  // These two methods store a number for the application. They and LowCost exist only in version 2.
  virtual void SetUserData(long long data) = 0;
  virtual long long GetUserData() = 0;

  // Version 2 only: makes the endpoint use fewer threads. New streams can't send messages and don't
  // report when data has arrived. Call it before Create.
  virtual void LowCost() = 0;
};

// --- Tools --------------------------------------------------------------------------------------
// These classes are for applications that don't want to write such tools themselves. The library
// doesn't require them.

class IRuxTools {
 public:
  // Combines an address and a number into one number.
  virtual unsigned long long Addr2Int64(sockaddr* address, unsigned long value) = 0;

  // Writes an address to the library's log.
  virtual void TraceAddr(sockaddr* address) = 0;

  // Writes a number of bytes as text, such as "1.50MB", to the buffer. Returns the length of the
  // text.
  virtual int GetSpeedStr(char* text, long long bytes) = 0;

  // Writes a text to the library's log.
  virtual void Trace(const char* text) = 0;

  // Writes the MD5 digest of the data to "text", which must have room for 33 characters. Returns
  // 32.
  virtual int GetMD5(unsigned char* data, int length, char* text) = 0;

  // Returns a hash value of a text.
  virtual unsigned GetHashLong(char* text) = 0;
};

// A buffer that grows as needed.
class IRuxBuff {
 public:
  // Sets the length and returns the buffer's memory.
  virtual unsigned char* ChangePoint(int length) = 0;
  virtual unsigned char* GetBuff() = 0;
  virtual int GetLen() = 0;

  // Returns how many bytes fit into the memory that the buffer has now.
  virtual int GetMaxLen() = 0;

  // Sets all bytes to 0.
  virtual void Zero() = 0;

  // Frees the memory and sets the length to 0.
  virtual void FreeMem() = 0;
  virtual void Reset() = 0;  // does nothing

  // Replaces the content with a copy of this data.
  virtual void Bind(unsigned char* data, int length) = 0;

  // Removes the first "length" bytes and copies them to "to". Returns 0 if there are fewer bytes.
  virtual int Pop(unsigned char* to, int length) = 0;
  virtual void AppendBuff(unsigned char* data, int length) = 0;

  // Frees the buffer if Destroy has been called once more often than AddLife.
  virtual void Destroy() = 0;
  virtual void AddLife() = 0;
};

// A mutex that a thread can lock several times.
class IRuxLock {
 public:
  virtual void Lock() = 0;
  virtual void Unlock() = 0;
  virtual void Destroy() = 0;
};

// Wakes waiting threads. If no thread is waiting, SetEvent has no effect.
class IRuxEvent {
 public:
  // Wakes all threads that are waiting.
  virtual void SetEvent() = 0;
  virtual void ResetEvent() = 0;  // does nothing

  // Returns 1 if SetEvent was called in time. "ms" -1 waits without a limit.
  virtual int Wait(int ms) = 0;
  virtual void Destroy() = 0;
};

class IRuxTime {
 public:
  // Returns the time in milliseconds since an arbitrary moment.
  virtual unsigned GetTickCount() = 0;
  virtual void Destroy() = 0;
};

class IRuxThreadSink {
 public:
  // Does the work of the thread, which ends when this method returns.
  virtual void OnRun() = 0;
};

// A thread that runs IRuxThreadSink::OnRun.
class IRuxThread {
 public:
  virtual void Start() = 0;

  // Waits until OnRun has returned.
  virtual void Stop() = 0;
  virtual void SetCB(IRuxThreadSink* sink) = 0;

  // Waits until OnRun has returned, and frees the object.
  virtual void Destroy() = 0;
};

// A reference counter that starts at 0.
class IRuxRef {
 public:
  virtual long AddRef() = 0;

  // Reduces the counter and returns it. The object is freed when the counter is 0.
  virtual long Release() = 0;
};

// A queue of buffers, for several threads.
class IRuxFifoList {
 public:
  // Adds a buffer, which then belongs to the queue.
  virtual void AddBuff(IRuxBuff* buffer) = 0;

  // Removes the first buffer, which then belongs to the caller. Returns null if the queue is empty.
  virtual IRuxBuff* GetBuff() = 0;

  // Adds a buffer with a copy of this data.
  virtual void AddBuff(unsigned char* data, int length) = 0;

  // Removes the first buffer and returns a copy of its content. The caller must free it with
  // FreeBuff.
  virtual int GetBuff(unsigned char** data, int& length) = 0;
  virtual void FreeBuff(unsigned char* data) = 0;

  // Removes up to "size" bytes from the queue and copies them to "to". Returns the number of bytes.
  virtual int GetBuff(unsigned char* to, int size) = 0;

  // Returns the number of bytes in the queue.
  virtual int GetBuffSize() = 0;

  // Returns the number of buffers in the queue.
  virtual int GetBuffCount() = 0;

  // Must be called before Wait, unless SetWaitEvent is used.
  virtual void EnableEvent(int unused) = 0;

  // Waits until a buffer is added. Returns 0 if that doesn't happen in time.
  virtual int Wait(int ms) = 0;
  virtual void Clear() = 0;
  virtual void Destroy() = 0;

  // Sets the event that is used to wait. It is also set when a buffer is added.
  virtual void SetWaitEvent(IRuxEvent* event) = 0;
};

// A file on this machine.
class IRuxFile {
 public:
  // These methods open a file that exists, for reading (0) or for reading and writing (1).
  virtual int OpenFile(char* path, int forWriting) = 0;
  virtual int OpenFileW(wchar_t* path, int forWriting) = 0;

  // Creates an empty file, and replaces a file that exists.
  virtual int CreateFile(char* path) = 0;

  // Returns 0 if the file was closed without an error.
  virtual int Close() = 0;
  virtual int IsOpen() = 0;

  // Returns the file's length, and moves the position to the beginning.
  virtual long long GetFileLength() = 0;

  // These methods return the number of bytes that were written or read.
  virtual int Write(unsigned char* data, int length) = 0;
  virtual int Read(unsigned char* to, int length) = 0;

  // These methods move the position, counted from the beginning (0) or the end (1) of the file.
  // They return 0 if they succeed.
  virtual int Seek(int toEnd) = 0;
  virtual int SeekTo(int fromEnd, long long offset) = 0;
  virtual void Destroy() = 0;
};

// --- Functions ----------------------------------------------------------------------------------
// Both versions have the same functions, which this macro declares:
//   CreateRivaRoz      creates an endpoint
//   GetRuxGlobalCfg    returns the settings of this version
//   RuxGlobalInit      resets these settings and returns them
//   RuxInit            resets them, too; the first endpoint does this itself
//   DebugStr           writes a text to the library's log
//   all others         return the tools above, or create one of them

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

// The events of files in version 2. Some methods have other names than in version 1, but do the
// same: OnFileReadRequest is OnFileOffer, OnFileResume is OnFilePosition, OnFileReadBytes is
// OnFileReadProgress, OnFileSendBytes is OnFileSendProgress, and OnFileOffer is OnFileCheck.
class IRuxFSink : public ::IRuxFSink {
 public:
  virtual int OnFileReadRequest(FileOffer* /*offer*/, int /*canBeResumed*/) { return 0; }
  virtual void OnFileResume(long long /*position*/, int /*isSent*/) {}
  virtual void OnFileReadBytes(long long /*bytes*/) {}
  virtual void OnFileSendBytes(long long /*bytes*/) {}
  virtual int OnFileOffer(FileOffer* /*offer*/) { return 0; }

 private:
  int OnFileOffer(FileOffer* offer, int resumable) final {
    return OnFileReadRequest(offer, resumable);
  }
  void OnFilePosition(long long position, int isSend) final { OnFileResume(position, isSend); }
  void OnFileReadProgress(long long bytes) final { OnFileReadBytes(bytes); }
  void OnFileSendProgress(long long bytes) final { OnFileSendBytes(bytes); }
  int OnFileCheck(FileOffer* offer) final { return OnFileOffer(offer); }
};

// Receives the results of IRuxP2pClient in version 2. OnP2pResult does the same as
// OnP2pConnectResult in version 1.
class IRuxP2pSink : public ::IRuxP2pSink {
 public:
  virtual void OnP2pResult(sockaddr /*address*/, int /*result*/, char* /*localName*/,
                           char* /*remoteName*/, long long /*userData*/) {}

 private:
  void OnP2pConnectResult(sockaddr address, int result, char* local, char* remote,
                          long long userData) final {
    OnP2pResult(address, result, local, remote, userData);
  }
};

RUX_FUNCTIONS

int Revision();  // always returns 5

}  // namespace RUX2

#undef RUX_FUNCTIONS
