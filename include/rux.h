// Reliable streams over UDP, for applications in C++. An endpoint owns a UDP socket. It connects
// streams to other endpoints and accepts streams from them. The streams can also transfer files,
// live video and sound, and reach peers behind routers.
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
// The peer creates its endpoint in the same way. Its sink receives the new stream with
// OnStreamConnect, and the data with OnStreamRead.
//
// Versions: there are two versions of the protocol, and endpoints of different versions can't
// connect to each other. The functions in the global namespace create objects of version 1, and the
// functions in the namespace RUX2 create objects of version 2. The classes are the same.
//
// Events: an application derives its sink from IRuxTcpSink. The library calls the sink's methods to
// report events. A sink must exist until the Destroy of its endpoint has returned. Data is valid
// until the method returns.
//
// Threads: all methods can be called from any thread. Events run on several threads of the library.
// Events of different streams can run at the same time, so protect the data that they share. The
// library's threads can't wait for each other. Inside an event, Create and Attach of an endpoint
// therefore fail, Connect doesn't wait, and Dettach and Destroy finish in the background.
//
// Locks: Create, Attach, Dettach, Destroy and ReleaseLife can wait for a running event, or call an
// event themselves. Don't hold a lock that an event needs while calling them.
//
// Results: unless a comment says otherwise, methods that return an int return 1 for success or
// "yes", and 0 for failure or "no". Parameters that turn something on or off are also 1 or 0.
//
// Memory: an application frees objects with their method Destroy. Streams are an exception, which
// the comment of IRuxTcp explains.
#pragma once

#include <netinet/in.h>

class IMultCardTcp;
class IRivaRoz;
class IRuxTcp;

// --- Events -------------------------------------------------------------------------------------
// The methods of all sinks do nothing by default. An application overrides those that it needs.

// Receives the events of an endpoint's streams.
class IRuxTcpSink {
 public:
  // This method is never called.
  virtual void OnStreamPreConnect(sockaddr*, IRuxTcp*, int) {}

  // A peer has connected a stream to this endpoint, or an attempt of this endpoint to connect has
  // ended. "result" is 0 if the stream is connected, and 3 if the attempt has failed.
  virtual void OnStreamConnect(IRuxTcp* /*stream*/, int /*result*/) {}

  // The peer wants to send a file over this stream for the first time. To accept files, call the
  // stream's method SetSaveFileDir, SetSaveFileName or SetFSink here.
  virtual void OnFileStreamConnect(IRuxTcp* /*stream*/, int /*always 0*/) {}

  // The peer has closed the stream, or no data has arrived from the peer for 10 seconds.
  // IRuxTcp::SetTimeOut changes this time.
  virtual void OnStreamBroken(IRuxTcp* /*stream*/) {}

  // Receives the data that the peer has sent with one call of SendBuff.
  virtual void OnStreamRead(IRuxTcp* /*stream*/, unsigned char* /*data*/, int /*length*/) {}

  // The data of one call of SendBuff has arrived at the peer.
  virtual void OnStreamWrite(IRuxTcp* /*stream*/, unsigned char* /*data*/, int /*length*/) {}

  // Receives a message that the peer has sent with SendMsg.
  virtual void OnStreamMsgRead(IRuxTcp* /*stream*/, unsigned char* /*data*/, int /*length*/) {}

  // A message that was sent with SendMsg has arrived at the peer.
  virtual void OnStreamMsgWrite(IRuxTcp* /*stream*/, unsigned char* /*data*/, int /*length*/) {}

  // The peer has acknowledged data. "room" is how many bytes now fit into the send buffer. It is
  // negative if the buffer contains more bytes than its size allows.
  virtual void OnStreamNeedMoreData(IRuxTcp* /*stream*/, int /*room*/) {}

  // One of the endpoint's threads has ended, because the endpoint is being closed.
  virtual void OnInteranlThreadExit() {}

  // The peer has sent a keep-alive message, because it has no data to send.
  virtual void OnStreamLinkIdle(IRuxTcp* /*stream*/) {}

  // Called every 50 ms while the stream is connected. The application can send more data here.
  virtual void OnStreamChancetoFillBuff(IRuxTcp* /*stream*/) {}

  // Version 1 only: the stream's IMediaPush still has frames to send, because the connection is too
  // slow. "kind" is 0 if audio frames are waiting, and 1 if only video frames are. "audioFrames" is
  // the number of waiting audio frames.
  virtual void OnMediaPushFrameEvent(int /*always 0*/, int /*kind*/, int /*audioFrames*/) {}

  // The last event of a stream. The library frees the stream when this method has returned. This
  // method isn't called for streams that still exist when IRivaRoz::Destroy is called.
  virtual void OnStreamFinalRelease(IRuxTcp* /*stream*/) {}

  // A stream that uses several network cards is connected. "members" is the number of network cards
  // in use.
  virtual void OnMultCardConnect(IMultCardTcp* /*stream*/, int /*always 0*/, int /*members*/) {}

  // A stream that uses several network cards couldn't be connected, or its connection has ended.
  virtual void OnMultCardBroken(IMultCardTcp* /*stream*/) {}

  // Receives data that the peer has sent over a stream that uses several network cards.
  virtual void OnMultCardRead(IMultCardTcp* /*stream*/, unsigned char* /*data*/, int /*length*/) {}
};

// Receives the packets of other protocols that arrive at an endpoint's socket.
class IRuxUnkownPackSink {
 public:
  // Receives one UDP packet that doesn't belong to this library's protocol, and the address of its
  // sender. For example, __DSendRuxBuff sends such packets.
  virtual void OnUnkownData(sockaddr* /*from*/, unsigned char* /*data*/, long /*length*/) {}

  // One of the threads that receive packets has ended, because the endpoint is being closed.
  virtual void OnThreadExit() {}
};

// Describes a file that the peer wants to send. The three samples are copied from the file's
// content. The receiver compares them with a file that it already has, to find out whether both are
// the same. If the file has less than 20 bytes, the samples are empty.
struct FileOffer {
  long long filelen;  // length of the file in bytes
  char name[256];
  char headsample[10];  // the first 10 bytes of the file
  char midsample[10];   // 10 bytes from the middle of the file
  char tailsample[10];  // the last 10 bytes of the file
} __attribute__((packed));

// Receives the events of the files that a stream sends and receives. "isSent" is 1 for a file that
// this side sends, and 0 for a file that this side receives.
class IRuxFSink {
 public:
  // Decides whether to accept a file that the peer offers. Returns 0 to refuse the file, and 1 to
  // receive it from its beginning. If "canBeResumed" is 1, an earlier transfer of this file was
  // interrupted. The method can then return 2 to receive only the rest of the file.
  virtual int OnFileOffer(FileOffer* /*offer*/, int /*canBeResumed*/) { return 0; }

  // The peer has accepted the file that this side sends. On the receiving side, this method is only
  // called if the file already exists there and needn't be sent.
  virtual void OnFileStart(const char* /*path*/, int /*isSent*/) {}

  // A transfer has ended before the file was complete. "isReceived" is 1 for a file that this side
  // receives, and 0 for a file that this side sends. The returned value isn't used.
  virtual int OnFileBroken(int /*isReceived*/) { return 0; }

  // A file has been transferred completely.
  virtual void OnFileDone(const char* /*path*/, int /*isSent*/) {}

  // An interrupted transfer continues at this position of the file.
  virtual void OnFilePosition(long long /*position*/, int /*isSent*/) {}

  // Reports how many bytes of a file this side has received since the last call. If an interrupted
  // transfer continues, the first call reports the bytes that were received before.
  virtual void OnFileReadProgress(long long /*bytes*/) {}

  // Reports how many bytes of a file have arrived at the peer since the last call. If an
  // interrupted transfer continues, the first call reports the bytes that had arrived before.
  virtual void OnFileSendProgress(long long /*bytes*/) {}

  // Called with each part of a file's content that this side sends.
  virtual void OnFileSendData(const unsigned char* /*data*/, long long /*length*/) {}

  // Called with each part of a file's content that this side receives.
  virtual void OnFileReadData(const unsigned char* /*data*/, long long /*length*/) {}

  // Called before OnFileOffer. Returns 0 if the library may look for an existing copy of the file,
  // so that it needn't be sent again. Returns 1 to receive the complete file in any case.
  virtual int OnFileCheck(FileOffer* /*offer*/) { return 0; }

  // The receiving side can't write the file. Both sides are notified.
  virtual void OnFileError(int /*always 20*/) {}

  // This side has cancelled a transfer, and the peer has acknowledged this.
  virtual void OnFileCancelAck(int /*isSent*/) {}
};

// Receives the results of IRuxP2pClient.
class IRuxP2pSink {
 public:
  // An attempt of IRuxP2pClient::ConnectServer has ended. "result" is 0 if the other client can be
  // reached: then pass "address" to IRivaRoz::Connect. "result" is 1 if the attempt has failed. The
  // last three parameters are those of ConnectServer.
  virtual void OnP2pConnectResult(sockaddr /*address*/, int /*result*/, char* /*localName*/,
                                  char* /*remoteName*/, long long /*userData*/) {}
};

// --- Settings and statistics --------------------------------------------------------------------

// Two numbers that an application can choose when it connects a stream, for example to say what the
// stream is for. The peer reads them with IRuxTcp::GetLinkType and IRuxTcp::GetLinkIndex.
struct RuxConnectInfo {
  unsigned short linkType;
  unsigned short linkIndex;
};

// The settings of a stream. IRuxTcp::GetRuxCfg returns them. They can be changed at any time.
struct RuxTcpCfg {
  // 1 makes new streams start with these settings. This only has an effect in the settings that
  // IRivaRoz::GetPreCreateRuxTcpCfg returns.
  int applyToNewStreams = 0;
  int msgWindowSize = 256;  // how many packets of messages can be unacknowledged
  // How many packets of data can be unacknowledged. In version 1, this is initially 8192.
  int dataWindowSize = 4096;
  int maxDatagramSize = 1024;  // size of the largest packets in bytes
  int lossPerMille = 50;       // how many of 1000 packets can get lost before the rate is reduced
  int fixedRate = 0;  // how many bytes to send per second, or 0 to adapt this to the network
  int maxRate = 0;    // how many bytes to send per second at most, or 0 for no limit
  int minRate = 0;    // version 2 only: how many bytes to send per second at least
  int unused8 = 0;
  int packMode = 1;    // whether several small messages can share a packet
  int keepPieces = 0;  // whether messages that fit into one packet are never split between packets
  int unused11[2] = {};
  int fileMode = 0;  // 1 after SendFile was called. Applications needn't change it
  int unused14 = 0;
  int lossThreshold = 3;  // a packet counts as lost when this number of later packets has arrived
  int ackEvery = 0;  // how many packets are acknowledged together, or 0 to adapt this to the rate
  int maxAckDelay = 50;  // how many milliseconds an acknowledgement can wait for more packets
  // Version 1 only: how early the stream reduces its rate when packets are delayed in the network.
  // A lower number allows longer delays.
  int detectorDivisor = 50;
  int msgChannelOn = 1;   // whether the stream can send and receive messages
  int writeEventsOn = 1;  // whether OnStreamWrite and OnStreamMsgWrite are called
  int unused21 = 0;
};

// The statistics of a stream. "isSend" is 1 for sent data and 0 for received data. Speeds are in
// bytes per second. Sent data counts towards them when it has arrived at the peer.
class IRuxInfo {
 public:
  // Writes a speed as text, such as "1.50MB", to the buffer "text". If "current" is 1, this is the
  // speed of the last second, otherwise the average.
  virtual void GetSpeedStr(char* text, int isSend, int current) = 0;

  // Returns how many bytes were sent ("isSend" 1) or received (0) in the last second.
  virtual unsigned long long GetCurrentSpeed(int isSend) = 0;

  // Returns how many bytes per second were sent ("isSend" 1) or received (0) on average, since the
  // stream was created or Reset was called.
  virtual unsigned long long GetSpeed(int isSend) = 0;

  // Always returns an empty string.
  virtual char* GetInfo() = 0;

  // Sets all counters to 0, and starts to calculate the average speeds again.
  virtual void Reset() = 0;

  // Calculates the current speed again. The library does this itself while the stream is connected.
  virtual void UpDateCurrentSpeed() = 0;

  // Returns the share of packets that had to be sent again, from 0 (none) to 1 (all).
  virtual float GetLostRate() = 0;

  // The following members are only useful for debugging. "spare" and "spare2" are always 0, and
  // "text" is the string that GetInfo returns.

  long long bytesRead = 0;  // received bytes
  long long bytesSent = 0;  // sent bytes that the peer has received
  long long spare = 0;
  long long packetsAcknowledged = 0;  // sent packets that arrived, up to the first missing one
  long long packetsSent = 0;          // all sent packets, including those that were sent again
  long long packetsResent = 0;        // how often a packet was sent again, because it seemed lost
  long long duplicates = 0;           // packets that were received more than once
  long long outOfWindow = 0;          // packets ignored because too many earlier ones were missing
  long long start = 0;                // when the counters were last set to 0, in milliseconds
  // Packets of data are numbered. The next five members are such numbers.
  long long sendBase = 0;   // the first packet that the peer hasn't acknowledged
  long long sendEnd = 0;    // the first packet that can't be sent yet
  long long readBase = 0;   // the next packet to receive
  long long readEnd = 0;    // packets from this number on are ignored until readBase increases
  long long nextIndex = 0;  // the next new packet to send
  long long acksReceived = 0;
  long long readSpeed = 0;  // received bytes per second
  long long sendSpeed = 0;  // sent bytes per second
  long long speedTick = 0;  // when both speeds were last calculated, in milliseconds
  int rtt = 0;              // the latest round-trip time in milliseconds
  int minRtt = 0;           // the shortest round-trip time in milliseconds
  // The library adapts sendRate to the share of lost data. For this, it counts the bytes that were
  // sent and those that were lost, and often starts again from 0.
  int roundSent = 0;
  int roundLost = 0;
  long long ackCounterA = 0;  // number of acknowledged packets, as a negative number
  long long ackCounterB = 0;  // number of acknowledged packets that come after a missing packet
  long long spare2 = 0;
  long long inFlight = 0;         // number of sent packets that the peer hasn't acknowledged yet
  long long sendRate = 0;         // how many bytes per second the stream may send
  long long credit = 0;           // how many KB the stream may send immediately
  int notifies = 0;               // how many packets were sent only to request an acknowledgement
  long long messagesSent = 0;     // calls of SendMsg
  long long dataSent = 0;         // calls of SendBuff
  long long messagesWritten = 0;  // how many messages (SendMsg) have arrived at the peer
  long long dataWritten = 0;      // how many blocks of data (SendBuff) have arrived at the peer
  long long messagesRead = 0;     // how many messages were received
  long long dataRead = 0;         // how many blocks of data were received
  long long lastSent = 0;         // bytesSent when the speeds were last calculated
  long long lastRead = 0;         // bytesRead when the speeds were last calculated
  char text[1024] = "";
};

// Receives the library's log.
class IRuxLogSink {
 public:
  // Receives one line of the log. Must not call any function of the library.
  virtual void OnLog(const char* line) = 0;
};

// The settings of one version of the library. GetRuxGlobalCfg returns them. Whenever an endpoint is
// created while there is no other, the settings are reset to their initial values. So change them
// after creating the endpoint.
#pragma pack(push, 1)
struct IRuxGlobalCfg {
  int initialised;
  int versionMajor;
  int versionMinor;
  int timerTick;  // how many milliseconds new streams wait between two packets. Initially 5
  int reservedA;
  int reservedB;
  int maxRttSample;
  int reservedC;
  int reservedD;
  long long reservedE;
  char tempFileSuffix[10];  // added to the names of incomplete files. Initially ".TRUX"
  IRuxLogSink* logSink;     // receives the log, in addition to standard error. Can be null
  int logSilent;            // 1 turns the log off
};
#pragma pack(pop)

// --- Streams ------------------------------------------------------------------------------------

// Lets a thread wait until a stream is connected and can accept more data. IRuxTcp::GetWaitEvent
// returns this object.
class IWaitEvent {
 public:
  // Waits until the stream can accept data, for at most "ms" milliseconds. Returns 1 if it can
  // accept data, otherwise 0.
  //
  // Call this method on a thread of the application. Inside an event of the library, it can return
  // too early, and other streams stop while it waits.
  virtual int Wait(unsigned long ms) = 0;

  // Makes Wait return 1, as if the stream could accept data.
  virtual void SetEvent() = 0;
};

// Sends live audio and video of several sources over one stream. If the connection is too slow,
// discards frames that have waited for a second, except for the latest key frame of each source.
// The peer receives each frame with one call of OnStreamRead, in this format:
//   4 bytes  number of the source (big-endian)
//   1 byte   tag << 2 | type
//   the rest is the frame
class IMediaPush {
 public:
  // Queues a frame. "source" is any number that the application has chosen for the source, and
  // "tag" any number from 0 to 63. "type" is 0 for audio, 1 for a key frame, 2 for another video
  // frame and 3 for other data.
  virtual void SendFrame(unsigned source, unsigned char* frame, int length, int type, int tag) = 0;

  // Sets how many audio frames of each source can be queued. A number below 50 counts as 50.
  // Returns the number that is now set.
  virtual int SetAudioFrameMaxCount(int count) = 0;

  // Sends as many of the queued frames as the stream accepts. The library also does this itself.
  // Returns 0.
  virtual int SendFrames() = 0;

  // Discards all queued frames. The next video frame must be a key frame.
  virtual void Reset() = 0;
};

// Sends and receives files over a stream, one file at a time in each direction. After its first
// file, a stream can't be used for other data: SendBuff always returns 0. SendMsg still works.
// "isSend" is 1 for the file that this side sends, and 0 for the file that this side receives.
class IRuxFileTransmitor {
 public:
  // Returns how much of the file has been transferred, from 0 (nothing) to 1 (everything).
  virtual float GetPercent(int isSend) = 0;

  // Offers a file to the peer, and sends it when the peer accepts it. Returns immediately. Returns
  // 0 if the file can't be read, or if another file is still being sent.
  virtual int SendFile(char* path) = 0;

  // Returns whether the complete file has been transferred.
  virtual int IsDone(int isSend) = 0;

  // Sets the folder in which received files are saved. Also call SetFSink to decide about each
  // file. Otherwise every peer that connects to this endpoint can replace files in the folder.
  virtual void SetSaveFileDir(char* folder) = 0;

  // Sets the complete path under which every received file is saved. To decide about each file,
  // also call SetFSink. Otherwise all files are accepted.
  virtual void SetSaveFileName(char* path) = 0;

  // Sets the object that decides which files to accept, and receives the progress of transfers.
  virtual void SetFSink(IRuxFSink* sink) = 0;

  // Cancels the transfer of the current file.
  virtual void Cancel(int isSend) = 0;

  // These methods return the size of the file that is being sent or received, in bytes.
  virtual long long GetTotalSendfileLen() = 0;
  virtual long long GetTotalReadfileLen() = 0;

  // Sets the size of the blocks in which a received file is written to the disk. The smallest size
  // is 1024 bytes. An interrupted transfer can later continue after the last complete block.
  virtual void SetBPLength(long length) = 0;

  // Returns the size of the blocks in which a received file is written to the disk, in bytes.
  // Initially this is 2 MB.
  virtual long GetBPLength() = 0;

  // These methods return the path of the file that is being sent or received. The string is valid
  // until the next transfer begins.
  virtual const char* GetSendFileName() = 0;
  virtual const char* GetReadFileName() = 0;

  // Does the same as SendFile, for a path of wide characters.
  virtual int SendFileW(wchar_t* path) = 0;
};

// A reliable stream: everything that one side sends arrives at the other side completely and in
// order. A stream has two channels. Channel 0 carries messages, which are sent first, and channel 1
// carries data.
//
// The library frees a stream one second after its connection has ended. To use a stream for longer,
// call AddLife as soon as you get it from Connect or OnStreamConnect. The stream then exists until
// Destroy or ReleaseLife has been called as often as AddLife.
class IRuxTcp : public IRuxFileTransmitor {
 public:
  // Keeps the stream in memory until Destroy or ReleaseLife is called.
  virtual void AddLife() = 0;

  // Closes the stream, and undoes one call of AddLife. When all calls of AddLife are undone, the
  // library frees the stream.
  virtual void Destroy() = 0;

  // Returns 1 while the stream is connected. Returns 0 while it is still connecting, and after one
  // side has closed it or the connection was lost.
  virtual int IsConnected() = 0;

  // Returns 1 if the channel can't accept more data at the moment, otherwise 0.
  virtual int IsFullBuffs(int channel) = 0;

  // Does nothing. Use SetFloatDataSize.
  virtual void SetBuffWindow(int channel, unsigned long size) = 0;

  // Sets how many packets of a channel can be sent before the peer acknowledges them.
  virtual void SetMaxDataWindowSize(int channel, unsigned long packets) = 0;

  // Sends data of up to 64 MB over channel 1. Returns immediately. Returns 0 if the send buffer is
  // full: then wait with GetWaitEvent, and try again. Always returns 0 if the stream is used for
  // files.
  //
  // The receiving endpoint stores at most 256 MB of incomplete blocks from each address, and closes
  // streams that send more. Divide large blocks if you send many of them at the same time.
  virtual int SendBuff(unsigned char* data, int length) = 0;

  // Sends a message of up to 64 MB over channel 0. Returns immediately. Returns 0 if the stream
  // isn't connected. The size of the send buffer doesn't limit messages, and all of them stay in
  // memory until they have arrived. So before sending many messages, wait for OnStreamMsgWrite.
  virtual int SendMsg(unsigned char* data, int length) = 0;

  // Returns the stream's statistics, which the library updates continuously.
  virtual IRuxInfo* GetRuxInfo() = 0;

  // Returns the stream's settings. The application can change them at any time.
  virtual RuxTcpCfg* GetRuxCfg() = 0;

  // These methods return the numbers by which this endpoint and the peer identify the stream.
  virtual unsigned short GetStreamID() = 0;
  virtual unsigned short GetDesStreamID() = 0;

  // These methods get and set any number that the application wants to store in the stream.
  virtual long long GetUserData() = 0;
  virtual void SetUserData(long long data) = 0;

  // Returns an object with which a thread can wait until the stream is connected and can accept
  // data.
  virtual IWaitEvent* GetWaitEvent() = 0;

  // Returns the peer's address.
  virtual sockaddr* GetRemoteAddr() = 0;

  // Sends a UDP packet to any address through the endpoint's socket. The packet isn't part of the
  // stream and can get lost.
  virtual int __DSendRuxBuff(sockaddr* to, unsigned char* data, int length) = 0;

  // Returns how many bytes of data the peer hasn't acknowledged yet. Data that wasn't sent yet is
  // included.
  virtual unsigned long GetAppBuffAndRuxWndBuffSize() = 0;

  // Returns how many bytes of a channel can't be sent yet, because the peer must first acknowledge
  // earlier packets.
  virtual unsigned long GetBuffWindow(int channel) = 0;

  // Sets the stream's timeouts, in seconds. 0 leaves a timeout unchanged.
  //   connect  how long the stream tries to connect. Initially 10
  //   tick     how long the stream sends nothing before it sends a keep-alive message. Initially 3
  //   link     how long the stream receives nothing before it counts as broken. Initially 10
  virtual void SetTimeOut(int connect, int tick, int link) = 0;

  // Returns a buffer of 240 bytes in which the application can store data of its own.
  virtual unsigned char* GetRuxTrackData() = 0;

  // Sets the size of the send buffer. SendBuff returns 0 while more bytes are unacknowledged or
  // waiting to be sent. In version 2, the library changes this size when the speed of the
  // connection changes, unless EnableAutoAjustBuffs(0) is called.
  virtual void SetFloatDataSize(int size) = 0;

  // Returns how many bytes the send buffer can hold: the size that SetFloatDataSize or the library
  // has set.
  virtual int GetFloatDataSize() = 0;

  // Closes the stream immediately. Data that the peer hasn't acknowledged can get lost. To be sure
  // that data has arrived, wait for OnStreamWrite or OnStreamMsgWrite before closing the stream.
  virtual void Close() = 0;

  // Undoes one call of AddLife without closing the stream. When all calls of AddLife are undone,
  // the library frees the stream after its connection has ended.
  virtual void ReleaseLife() = 0;

  // Reports the progress of large blocks of data that are being transferred. "read" is how many
  // bytes of an incomplete block were received, and "written" how many bytes of a sent block have
  // arrived at the peer.
  virtual void DetectReadedBuffSize(long& read, long& written) = 0;

  // Returns an object that sends live audio and video over this stream.
  virtual IMediaPush* GetMediaPush() = 0;

  // Returns the endpoint of the stream, or null if the endpoint has been closed.
  virtual IRivaRoz* GetRivaRoz() = 0;

  // Returns whether the stream uses a relay.
  virtual int IsTransLink() = 0;

  // Returns the relay's address.
  virtual sockaddr* GetTransServerAddr() = 0;

  // These methods return the two numbers that the application can choose when it connects a stream:
  // see RuxConnectInfo. Both sides of the stream get the same numbers.
  virtual unsigned short GetLinkType() = 0;
  virtual unsigned short GetLinkIndex() = 0;

  // Version 2 only: sets whether the library adapts the size of the send buffer to the speed of the
  // connection (1) or not (0).
  virtual void EnableAutoAjustBuffs(int isOn) = 0;
};

// --- Endpoints ----------------------------------------------------------------------------------

// Connects two endpoints over a relay, if they can't reach each other directly. Any endpoint that
// both sides can reach works as a relay, without further settings. Both sides open a channel with
// the same name at this relay. Then one of them connects a stream, and passes the name to
// IRivaRoz::Connect.
class IRuxTrans {
 public:
  // Opens a channel at the relay with this address. "name" can be any string. Connect the stream
  // within 15 seconds, before the channel closes by itself.
  virtual void OpenChannel(char* ip, unsigned short port, char* name) = 0;

  // Closes a channel. Only "name" is used.
  virtual void CloseChannel(char* ip, unsigned short port, char* name) = 0;

  // Closes all channels that this endpoint has opened.
  virtual void CloseAllChannels() = 0;
};

// Finds the address at which another client behind a router can be reached. Both clients call
// ConnectServer and then punch holes: they send packets to each other at the same time, so that
// their routers accept the packets. A broker tells each client the other's address. Any endpoint
// that both clients can reach works as a broker, without further settings.
class IRuxP2pClient {
 public:
  // Sets the object that is notified when an attempt to reach another client has succeeded or
  // failed.
  virtual void SetSink(IRuxP2pSink* sink) = 0;

  // Sets the address of the broker. The client sends its requests to "port" and to "port" + 1. If
  // the broker also uses the second port (IRivaRoz::AddBinding), hole punching works with more
  // routers.
  virtual void SetNatServer(char* host, long port) = 0;

  // Sets how long the following attempts can take, in milliseconds. Initially this is 30 seconds in
  // version 1, and 10 seconds in version 2.
  virtual void SetTimeOut(unsigned long ms) = 0;

  // Starts an attempt to reach another client. Both clients must call this method. The localName of
  // one client must be the remoteName of the other. Names can have up to 25 characters. The sink
  // receives the result, together with "userData".
  virtual int ConnectServer(char* localName, char* remoteName, long long userData) = 0;

  // Returns the local address of the endpoint.
  virtual sockaddr GetLocalAddr() = 0;

  // Starts the client, which can then reach other clients. If ConnectServer was called before, its
  // attempt begins now.
  virtual void Start() = 0;

  // Stops the client and cancels all attempts. Their results aren't reported.
  virtual void Stop() = 0;

  // Cancels all attempts, but doesn't stop the client. Their results aren't reported.
  virtual void Clear() = 0;

  // Sets a function that receives the results of all attempts, in addition to the sink. Its
  // parameters are those of IRuxP2pSink::OnP2pConnectResult. "address" points to a sockaddr.
  virtual void SetCB(void (*callback)(void* address, int result, char* local, char* remote,
                                      long long userData)) = 0;
};

// A stream that uses several network cards at the same time. The side that connects the stream
// creates it with IRivaRoz::CreateMultCard. The other side receives it with
// IRuxTcpSink::OnMultCardConnect.
class IMultCardTcp {
 public:
  // Adds a network card of this machine to the stream. "ip" is the card's IP address, and "port"
  // the local port, or 0 for any free port.
  virtual int AddBinding(int unused, char* ip, unsigned short port) = 0;

  // Starts to connect to an endpoint with this address, over all network cards that were added.
  // Returns 0 if there are none. OnMultCardConnect or OnMultCardBroken reports the result.
  virtual int Connect(char* ip, unsigned short port) = 0;

  // Closes the stream.
  virtual void Close() = 0;

  // Closes the stream and frees the object.
  virtual void Destroy() = 0;

  // Sends data. Returns immediately. Returns 0 if the send buffer is full.
  virtual int SendBuff(unsigned char* data, int length) = 0;

  // Keeps a stream from OnMultCardConnect in memory until Destroy is called. Not needed for a
  // stream from CreateMultCard.
  virtual void AddLife() = 0;

  // Returns whether the stream is connected over at least one network card.
  virtual int IsConnected() = 0;

  // These methods return the numbers by which this endpoint and the peer identify the stream.
  virtual unsigned short GetMultCardID() = 0;
  virtual unsigned short GetMultCardDesID() = 0;

  // Sets the size of the send buffer in bytes.
  virtual void SetFloatSize(int size) = 0;

  // Both methods fill "text", a buffer of "size" bytes, with zeros, and return 0.
  virtual int GetRemoteIPList(char* text, int& size) = 0;
  virtual int GetLocalIPList(char* text, int& size) = 0;

  // Returns an object with which a thread can wait until the stream can accept data.
  virtual IWaitEvent* GetWaitEvent() = 0;
};

// An endpoint: a UDP socket, and the streams that use it.
class IRivaRoz {
 public:
  // Opens the endpoint's socket. "ip" is the IP address of one of this machine's network cards, or
  // null for all of them. "port" is the local port, or 0 for any free port.
  virtual int Create(char* ip, unsigned short port) = 0;

  // Opens another socket, on which the endpoint also accepts streams. The parameters are those of
  // Create.
  virtual int AddBinding(char* ip, unsigned short port) = 0;

  // Connects a stream to another endpoint. Never returns null.
  //   ip, port      address of the other endpoint
  //   wait          1 to wait until the stream is connected or the attempt has failed: then call
  //                 IsConnected. With 0, OnStreamConnect reports the result
  //   userData      any number: see IRuxTcp::GetUserData
  //   fixedRate     normally 0: see RuxTcpCfg
  //   lossPerMille  normally 50: see RuxTcpCfg
  //   relayChannel  name of a channel that was opened with GetRuxTrans, or null to connect directly
  //   card          must be null
  //   info          two numbers for the peer, or null
  virtual IRuxTcp* Connect(char* ip, unsigned short port, int wait, long long userData,
                           long long fixedRate, int lossPerMille, char* relayChannel,
                           IMultCardTcp* card, RuxConnectInfo* info) = 0;

  // Opens the endpoint with a UDP socket that the application has already opened. Call either this
  // method or Create. Destroy also closes the socket.
  virtual int Attach(int socket) = 0;

  // Closes the endpoint and all its streams, but not a socket that was passed to Attach. Returns 0.
  virtual int Dettach() = 0;

  // Closes the endpoint and all its streams, and frees the endpoint. Doesn't report this to the
  // sink. If you need OnStreamFinalRelease and OnInteranlThreadExit, first release all streams and
  // call Dettach.
  virtual void Destroy() = 0;

  // Sets the object that receives packets of other protocols. Must be called before Create.
  virtual void SetUnkownPackSink(IRuxUnkownPackSink* sink) = 0;

  // Sets the object that receives the events of the endpoint's streams.
  virtual void SetSink(IRuxTcpSink* sink) = 0;

  // Makes the endpoint run its streams on "size" + 2 threads. The default size is 8. Must be called
  // before Create.
  virtual int SetServerBlockSize(int size) = 0;

  // Returns the local address of the endpoint's socket, or null if the endpoint isn't open.
  virtual sockaddr* GetLocalAddr() = 0;

  // Returns the object that finds other clients behind routers.
  virtual IRuxP2pClient* GetP2pClient() = 0;

  // Sends a UDP packet to any address through the endpoint's socket. The packet isn't part of a
  // stream and can get lost. Returns 0.
  virtual int __DSendRuxBuff(sockaddr* to, unsigned char* data, int length) = 0;

  // Returns the object that opens channels at relays.
  virtual IRuxTrans* GetRuxTrans() = 0;

  // If "count" is above 3, the endpoint receives packets on two threads instead of one. Must be
  // called before Create.
  virtual void SetUdpSendThreadCount(int count) = 0;

  // Sets how long new streams try to connect. Initially this is 10 seconds.
  virtual void SetConnectTimeOut(int seconds) = 0;

  // Sets whether routers may divide large packets into fragments (0) or must not do so (1).
  virtual void Enable_DONTFRAGMENT(int isOn) = 0;

  // Returns how many streams the endpoint has.
  virtual int GetClientsCount() = 0;

  // Returns the settings with which new streams start. The application can change them. The changes
  // take effect only if it also sets "applyToNewStreams" to 1.
  virtual RuxTcpCfg* GetPreCreateRuxTcpCfg() = 0;

  // Sets a function that receives the events of all streams, in addition to the sink. "stream" is
  // the IRuxTcp*, converted to a number. "event" corresponds to a method of IRuxTcpSink:
  //   0  OnStreamConnect, with "code" as its result    4  OnStreamWrite
  //   1  OnStreamMsgRead                               5  OnStreamBroken
  //   2  OnStreamMsgWrite                              6  OnStreamChancetoFillBuff
  //   3  OnStreamRead
  virtual void SetCB(void (*callback)(int event, int code, long stream, unsigned char* data,
                                      int length)) = 0;

  // Creates a stream that uses several network cards.
  virtual IMultCardTcp* CreateMultCard() = 0;

  // The following three methods are only for version 2.

  // These methods set and get any number that the application wants to store in the endpoint.
  virtual void SetUserData(long long data) = 0;
  virtual long long GetUserData() = 0;

  // Makes the endpoint use fewer threads. Its streams then can't send messages, and don't report
  // that data has arrived. Must be called before Create.
  virtual void LowCost() = 0;
};

// --- Tools --------------------------------------------------------------------------------------
// Applications can use these classes, but don't have to: the library works without them. Objects
// are created with the functions at the end of this file, and freed with Destroy.

// Functions that format, convert and log data. GetRuxTools returns this object, which must not be
// freed.
class IRuxTools {
 public:
  // Combines an IPv4 address, its port and another number into one number.
  virtual unsigned long long Addr2Int64(sockaddr* address, unsigned long value) = 0;

  // Writes an address to the library's log.
  virtual void TraceAddr(sockaddr* address) = 0;

  // Writes a number of bytes in a readable form, such as "1.50MB", to the buffer "text". Returns
  // the length of the string.
  virtual int GetSpeedStr(char* text, long long bytes) = 0;

  // Writes a message to the library's log.
  virtual void Trace(const char* text) = 0;

  // Writes the MD5 digest of the data to "text", as a string of 32 hexadecimal digits. The buffer
  // must have room for 33 characters. Returns 32.
  virtual int GetMD5(unsigned char* data, int length, char* text) = 0;

  // Returns a 32-bit hash value of a string. The two versions of the library return different
  // values for the same string.
  virtual unsigned GetHashLong(char* text) = 0;
};

// A buffer that grows as needed. Only one thread at a time may use it.
class IRuxBuff {
 public:
  // Sets the length of the content in bytes, and returns a pointer to the content.
  virtual unsigned char* ChangePoint(int length) = 0;

  // Returns a pointer to the content, which the application can read and change. The pointer is
  // valid until the content becomes longer or its memory is freed.
  virtual unsigned char* GetBuff() = 0;

  // Returns the length of the content in bytes.
  virtual int GetLen() = 0;

  // Returns the size of the buffer's memory in bytes. The content can be shorter.
  virtual int GetMaxLen() = 0;

  // Sets all bytes of the content to 0.
  virtual void Zero() = 0;

  // Removes the content and frees its memory.
  virtual void FreeMem() = 0;
  virtual void Reset() = 0;  // does nothing

  // Replaces the content with a copy of this data.
  virtual void Bind(unsigned char* data, int length) = 0;

  // Copies the first "length" bytes to "to", and removes them from the buffer. Returns 0 and does
  // nothing if the content is shorter.
  virtual int Pop(unsigned char* to, int length) = 0;

  // Adds a copy of this data at the end of the content.
  virtual void AppendBuff(unsigned char* data, int length) = 0;

  // Destroy frees the buffer. Several owners can share a buffer: each additional owner calls
  // AddLife first, and the buffer is freed when all owners have called Destroy.
  virtual void Destroy() = 0;
  virtual void AddLife() = 0;
};

// A mutex. The same thread can lock it several times, and must then unlock it as many times.
class IRuxLock {
 public:
  virtual void Lock() = 0;
  virtual void Unlock() = 0;
  virtual void Destroy() = 0;
};

// An event on which threads can wait.
class IRuxEvent {
 public:
  // Wakes all threads that are waiting now. Threads that call Wait later aren't affected.
  virtual void SetEvent() = 0;
  virtual void ResetEvent() = 0;  // does nothing

  // Waits until SetEvent is called, for at most "ms" milliseconds. -1 sets no limit. Returns 1 if
  // SetEvent was called, and 0 if the time has passed.
  virtual int Wait(int ms) = 0;
  virtual void Destroy() = 0;
};

// A clock for measuring durations.
class IRuxTime {
 public:
  // Returns how many milliseconds have passed since an arbitrary moment.
  virtual unsigned GetTickCount() = 0;
  virtual void Destroy() = 0;
};

// Contains the function that an IRuxThread runs.
class IRuxThreadSink {
 public:
  // Runs on the new thread. The thread ends when this method returns.
  virtual void OnRun() = 0;
};

// A thread that runs a function of the application.
class IRuxThread {
 public:
  // Starts the thread, which calls the sink's OnRun. SetCB must have been called before.
  virtual void Start() = 0;

  // Waits until OnRun has returned. Doesn't ask OnRun to return.
  virtual void Stop() = 0;

  // Sets the object whose OnRun the thread calls.
  virtual void SetCB(IRuxThreadSink* sink) = 0;

  // Waits until OnRun has returned, and frees the object.
  virtual void Destroy() = 0;
};

// A reference counter that starts at 0.
class IRuxRef {
 public:
  // Adds 1 to the counter, and returns the new number.
  virtual long AddRef() = 0;

  // Subtracts 1 from the counter, and returns the new number. If this is 0, the object is freed.
  virtual long Release() = 0;
};

// A queue of buffers. Several threads can use it at the same time.
class IRuxFifoList {
 public:
  // Adds a buffer at the end. The buffer then belongs to the queue.
  virtual void AddBuff(IRuxBuff* buffer) = 0;

  // Removes the first buffer and returns it. The caller must free it with its method Destroy.
  // Returns null if the queue is empty.
  virtual IRuxBuff* GetBuff() = 0;

  // Adds a new buffer that contains a copy of this data.
  virtual void AddBuff(unsigned char* data, int length) = 0;

  // Removes the first buffer, and stores a copy of its content in "data" and its length in
  // "length". The caller must free the copy with FreeBuff. Returns 0 if the queue is empty.
  virtual int GetBuff(unsigned char** data, int& length) = 0;

  // Frees a copy that GetBuff(unsigned char**, int&) has created.
  virtual void FreeBuff(unsigned char* data) = 0;

  // Copies up to "size" bytes from the beginning of the queue to "to", and removes them from the
  // queue. Returns the number of copied bytes.
  virtual int GetBuff(unsigned char* to, int size) = 0;

  // Returns how many bytes all buffers in the queue contain together.
  virtual int GetBuffSize() = 0;

  // Returns the number of buffers in the queue.
  virtual int GetBuffCount() = 0;

  // Must be called once before Wait can be used.
  virtual void EnableEvent(int unused) = 0;

  // Waits until a buffer is added, for at most "ms" milliseconds. Returns 0 if none was added.
  virtual int Wait(int ms) = 0;

  // Removes and frees all buffers.
  virtual void Clear() = 0;
  virtual void Destroy() = 0;

  // Makes the queue use an event of the application, which is set whenever a buffer is added. Can
  // be called instead of EnableEvent.
  virtual void SetWaitEvent(IRuxEvent* event) = 0;
};

// A file on this machine. Only one thread at a time may use the object.
class IRuxFile {
 public:
  // These methods open an existing file. "forWriting" is 0 to read the file, and 1 to read and
  // write it.
  virtual int OpenFile(char* path, int forWriting) = 0;
  virtual int OpenFileW(wchar_t* path, int forWriting) = 0;

  // Creates an empty file and opens it for writing. Replaces an existing file.
  virtual int CreateFile(char* path) = 0;

  // Closes the file. Returns 0 if there was no error.
  virtual int Close() = 0;

  // Returns 1 if the object has an open file, otherwise 0. Opening another file closes this one.
  virtual int IsOpen() = 0;

  // Returns the file's length in bytes. Also moves the position to the beginning of the file.
  virtual long long GetFileLength() = 0;

  // These methods write or read "length" bytes at the current position, and move the position. They
  // return how many bytes were written or read.
  virtual int Write(unsigned char* data, int length) = 0;
  virtual int Read(unsigned char* to, int length) = 0;

  // Moves the position to the beginning (0) or the end (1) of the file. Returns 0 if this succeeds.
  virtual int Seek(int toEnd) = 0;

  // Moves the position to "offset" bytes from the beginning (0) or the end (1) of the file. Returns
  // 0 if this succeeds.
  virtual int SeekTo(int fromEnd, long long offset) = 0;
  virtual void Destroy() = 0;
};

// --- Functions ----------------------------------------------------------------------------------
// Both versions have the same functions. This macro declares them for one version:
//   CreateRivaRoz    creates an endpoint
//   GetRuxGlobalCfg  returns the settings of this version
//   RuxGlobalInit    resets these settings and returns them
//   RuxInit          resets these settings. Creating the first endpoint also does this
//   DebugStr         writes a message to the library's log, with the parameters of printf
//   GetRuxTools      returns the IRuxTools
// The other functions create an object of the class that their name contains. CreateRuxList creates
// an IRuxFifoList. The parameter "flag" isn't used.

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

// Receives the events of the files that streams of version 2 send and receive. The following five
// methods replace methods that have other names in version 1. All other methods are inherited from
// version 1.
class IRuxFSink : public ::IRuxFSink {
 public:
  // Called instead of OnFileOffer of version 1, with the same meaning.
  virtual int OnFileReadRequest(FileOffer* /*offer*/, int /*canBeResumed*/) { return 0; }

  // Called instead of OnFilePosition of version 1, with the same meaning.
  virtual void OnFileResume(long long /*position*/, int /*isSent*/) {}

  // Called instead of OnFileReadProgress of version 1, with the same meaning.
  virtual void OnFileReadBytes(long long /*bytes*/) {}

  // Called instead of OnFileSendProgress of version 1, with the same meaning.
  virtual void OnFileSendBytes(long long /*bytes*/) {}

  // Called instead of OnFileCheck of version 1, with the same meaning. In version 1, the name
  // OnFileOffer belongs to a different method.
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

// Receives the results of IRuxP2pClient in version 2: OnP2pResult is called instead of
// OnP2pConnectResult, which has the same parameters.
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
