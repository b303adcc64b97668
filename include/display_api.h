// Shows the video of cameras and recorders with OpenGL ES 2: connects to devices, arranges up to 64
// windows in a view, and draws what each window shows. The plug-in uses the same functions for the
// commands of web pages.
//
// An application creates two objects. GLES_ConnectorManager owns the connections to devices.
// GLES_STRUCT, the render state, owns the windows and needs a GL context.
//
//   GLES_Callback callbacks = {0};
//   GLES_ConnectorManager* connections = GLES_V2_CreateConnectorManager(NULL, &callbacks);
//   GLES_STRUCT* state = GLES_V2_Init(width, height, 0, 0, connections, NULL);
//   long conn = GLES_V2_ConnectVideo(connections, "192.168.1.9:80", "admin:pw", 0, 0, 0);
//   while (running) {
//     GLES_V2_MessageHandle(state);
//     if (GLES_V2_NeedsDraw(state)) {
//       GLES_V2_InternalDraw(state, 0);
//       eglSwapBuffers(display, surface);
//     } else {
//       usleep(5000);
//     }
//   }
//   GLES_V2_DestroyConnectorManager(connections);
//   GLES_V2_Destroy(state);
//
// Threads: call the functions on the main thread, which is the thread with the GL context, unless a
// comment says otherwise. Functions that draw or handle textures need this context to be current.
// The functions in GLES_Callback are called on threads of the connections.
//
// Locks: GLES_V2_Destroy, GLES_V2_DestroyConnector and GLES_V2_DestroyConnectorManager wait until a
// running callback has returned. Don't hold a lock that a callback needs while calling them.
//
// Arguments: a function does nothing if an object is null, if a window isn't in the range 0 to 63,
// or if a connection handle is unknown; it then returns 0 unless its comment says otherwise. Texts
// and data are copied during the call. Channels and streams of a device are numbered from 0; stream
// 0 has the best quality. Parameters named "unused" have no effect.
#pragma once

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct GLES_STRUCT GLES_STRUCT;
typedef struct GLES_ConnectorManager GLES_ConnectorManager;
typedef struct ConnectManager2 ConnectManager2;
typedef struct KEPlayer KEPlayer;

enum { kWindowCount = 64 };

// The functions that report what happens on the connections. Each pointer may be null. "handle" is
// the address of the GLES_ConnectorManager, "conn" the handle of the connection, and "user" the
// first member of this struct. Data is valid until the callback returns.
typedef struct GLES_Callback {
  void* user;
  // Reports one recording that GLES_V2_SearchRecrod has found, with its start and end in seconds
  // since 1970. The final call has "last" set and contains no recording.
  void (*onSearchRecData)(long handle, int start, int end, int type, long conn, bool last,
                          void* user);
  // The device is connected and has accepted the login. Also called when a download starts.
  void (*onConnected)(long handle, long conn, void* user);
  // The connection has failed or is lost. Errors: 3 the device can't be reached, 0 it refuses the
  // user, password or token, 5 or -11 the connection is lost. Not called if the device can be
  // reached but doesn't answer the login.
  void (*onDisconnected)(long handle, long conn, int error, void* user);
  // Reports the position of a playback in seconds since 1970. Some devices don't send this time;
  // "seconds" is then 0, and "ms" is the frame's own time in milliseconds.
  void (*onPlaybackUpdateTime)(long handle, unsigned long long ms, long seconds, long conn,
                               void* user);
  // Reports the position of a download in seconds since 1970, or one of these numbers: 29401 the
  // download is complete, 29402 a recording was too short and has been deleted, 99999 the next
  // picture will be saved by GLES_V2_CapturePicture. If "progress" is 0, "value" is the frame's own
  // time in milliseconds.
  void (*onLoadDownProgressUpdate)(long handle, unsigned long long value, long progress, long conn,
                                   void* user);
  // The first picture of a live video or a playback has arrived. "wallMode" is set if it comes from
  // a fisheye camera on a wall.
  void (*onFirstFrame)(long handle, bool wallMode, int width, int height, long conn, void* user);
  // The device has answered GLES_V2_SendData.
  void (*onVconData)(long handle, const char* data, int length, long conn, void* user);
  // Passes on every decoded picture as RGBA pixels. If this pointer is set, video is also decoded
  // while no window shows it.
  void (*onRawFrame)(long handle, const unsigned char* rgba, int size, int width, int height,
                     long conn, void* user);
  // An application has reported how a fisheye camera is mounted, with GLES_OnFishEyeParameter or
  // OnFisheyeNotify.
  void (*onFisheyeNotify)(long conn, int installMode, void* user);
  // Passes on the device's sound: 16-bit samples of one channel, 8000 a second. It isn't played
  // unless the application passes it to GLES_V2_PlayAudio.
  void (*onAudioData)(long conn, const char* pcm, int bytes, void* user);
  // This callback is never called. onLoadDownProgressUpdate reports captured pictures.
  void (*onCaptureImage)(long handle, bool done, long conn, const char* path, void* user);
} GLES_Callback;

// Optional settings for GLES_V2_Init.
typedef struct GLES_InitParam {
  char resourceFolder[1024];  // not used
  char logoPath[1024];        // picture file shown by windows without video; "" for no picture
  void* user;                 // passed to onCaptureDone
  void (*onInitCompleted)(long renderState, void* user);  // never called
  // Called on the main thread when GLES_V2_GetScreenRawData has filled its buffer.
  void (*onCaptureDone)(void* rgba, int x, int y, int width, int height, void* user);
} GLES_InitParam;

// One point of a lens's distortion curve: where the lens shows what it sees at a certain angle.
typedef struct distortion_num {
  float x;  // angle from the lens axis in degrees
  float y;  // distance from the centre of the lens's image, in the same unit as the table's key
} distortion_num;

// A number that a camera reports about a lens. Cameras with one lens use "whole", cameras with two
// lenses use "fraction".
typedef union FisheyeValue {
  int32_t whole;
  float fraction;
} FisheyeValue;

// The lens data that a fisheye camera reports.
typedef struct FisheyeCircle {
  FisheyeValue lenses[2][6];  // for each lens: x and y of the centre, the radius, three angles
  int32_t installMode;        // how the camera is mounted: see GLES_V2_SetInstallMode
} FisheyeCircle;

typedef void (*GLES_AnimationEnd)(void* null, void* user, int window);
typedef void (*GLES_PlayProgress)(int progress, int duration, int unused);

// --- Creating and drawing ----------------------------------------------------------------------

// Creates the object that owns the connections. It needs no GL context. "callbacks" is copied and
// may be null.
GLES_ConnectorManager* GLES_V2_CreateConnectorManager(void* unused, GLES_Callback* callbacks);

// Closes all connections. No callback runs after this returns.
void GLES_V2_DestroyConnectorManager(GLES_ConnectorManager* connections);

// Creates the windows, which show the video of these connections. "param" may be null. Returns null
// if no GL context is current.
GLES_STRUCT* GLES_V2_Init(int width, int height, int unused1, int unused2,
                          GLES_ConnectorManager* connections, GLES_InitParam* param);

// Destroys the windows. The connections stay open, and file players continue.
void GLES_V2_Destroy(GLES_STRUCT* state);

// Creates the GL objects again after the GL context was lost and a new context is current. The
// layout, the windows and the connections don't change.
void GLES_V2_ContextRestored(GLES_STRUCT* state, int width, int height);

// Sets the size of the whole view in pixels.
void GLES_V2_ResizeView(GLES_STRUCT* state, int width, int height);

// Uploads new pictures to the windows and runs what other threads have requested. Call it before
// each draw.
void GLES_V2_MessageHandle(GLES_STRUCT* state);

// Draws all visible windows into the current GL surface.
void GLES_V2_InternalDraw(GLES_STRUCT* state, int unused);

// Makes the next GLES_V2_NeedsDraw return true. May be called from any thread.
void GLES_V2_RequestDraw(GLES_STRUCT* state, int unused);

// Returns whether the view may have changed since this function was last called.
bool GLES_V2_NeedsDraw(GLES_STRUCT* state);

// Waits until the main thread has drawn the view, for one second at most. Must be called from
// another thread than the main thread.
void GLES_V2_ForceDraw(GLES_STRUCT* state, int unused);

// --- Connections -------------------------------------------------------------------------------
// None of these functions waits for a device. Each connection carries out its requests one after
// another and reports the results with the functions in GLES_Callback.

// Creates a connection that isn't connected to any device yet. Returns its handle, or 0 if the
// system can't start another thread.
long GLES_V2_CreateConnector(GLES_ConnectorManager* connections);

// Disconnects and destroys the connection. Its handle is no longer valid.
void GLES_V2_DestroyConnector(GLES_ConnectorManager* connections, long conn);

// Connects to a device and logs in. "connstr" is "address:port" or a device id, "verify" is
// "user:password" or a login token. A connection that is still open is closed first.
void GLES_V2_ConnectDevice(GLES_ConnectorManager* connections, long conn, const char* connstr,
                           const char* verify);

// Disconnects from the device. The handle stays valid and can connect to another device.
void GLES_V2_DisconnectDevice(GLES_ConnectorManager* connections, long conn);

// Creates a connection, connects it to a device and shows live video in a window. Returns the
// connection's handle, or 0 if the current layout doesn't contain this window.
long GLES_V2_ConnectVideo(GLES_ConnectorManager* connections, const char* connstr,
                          const char* verify, int channel, int stream, int window);

// Stops the live video and disconnects from the device. Only "conn" is used.
void GLES_V2_DisconnectVideo(GLES_ConnectorManager* connections, int channel, int stream,
                             int window, long conn);

// Shows live video of a connected device in a window, instead of what the connection showed before.
// Does nothing if the current layout doesn't contain this window.
void GLES_V2_OpenVideo(GLES_ConnectorManager* connections, int channel, int stream, int window,
                       long conn);

// Stops the live video and clears its window. The device stays connected.
void GLES_V2_CloseVideo(GLES_ConnectorManager* connections, int channel, int stream, long conn);

// Changes the live video to another stream of the device.
void GLES_V2_ChangeStreamVideo(GLES_ConnectorManager* connections, int channel, int oldStream,
                               int newStream, int window, long conn);

// Searches the device for recordings between two times, in seconds since 1970. The results are
// reported with onSearchRecData.
void GLES_V2_SearchRecrod(GLES_ConnectorManager* connections, int start, int end, int channel,
                          long conn);

// Plays the device's recordings between two times, in seconds since 1970, in a window. To seek,
// call this function again with another start time.
void GLES_V2_StartPlayback(GLES_ConnectorManager* connections, int start, int end, int channel,
                           int window, long conn);

// Stops the playback and clears its window.
void GLES_V2_StopPlayback(GLES_ConnectorManager* connections, int channel, int window, long conn);

// These functions tell the device to pause the recording, or to continue.
void GLES_V2_PausePlayback(GLES_ConnectorManager* connections, int channel, long conn);
void GLES_V2_ContinuePlayback(GLES_ConnectorManager* connections, int channel, long conn);

// These functions freeze the picture and unfreeze it. They also work with live video. The device
// continues to send while the picture is frozen.
void GLES_V2_PausePlaybackEx(GLES_ConnectorManager* connections, int channel, int window,
                             long conn);
void GLES_V2_ContinuePlaybackEx(GLES_ConnectorManager* connections, long conn);

// Downloads the device's recordings between two times, in seconds since 1970, without showing them.
// Call GLES_V2_StartRecord at the same time, before or after this function, to name the file.
void GLES_V2_StartDownloadPlayback(GLES_ConnectorManager* connections, int channel, long conn,
                                   long start, long end);

// Stops the download. GLES_V2_StopRecord completes its file.
void GLES_V2_StopDownloadPlayback(GLES_ConnectorManager* connections, int channel, long conn);

// These two functions do nothing, because a download can't be paused.
void GLES_V2_PauseDownloadPlayback(GLES_ConnectorManager* connections, int channel, long conn);
void GLES_V2_ContinueDownloadPlayback(GLES_ConnectorManager* connections, int channel, long conn);

// Saves the connection's next picture as a PNG file. The file is complete shortly after
// onLoadDownProgressUpdate has reported 99999.
void GLES_V2_CapturePicture(GLES_ConnectorManager* connections, long conn, const char* path);

// Records the video that the connection receives: as AVI if the path ends in ".avi", otherwise as
// QuickTime.
void GLES_V2_StartRecord(GLES_ConnectorManager* connections, long conn, const char* path);

// Ends the recording. A file of less than 50,000 bytes is deleted.
void GLES_V2_StopRecord(GLES_ConnectorManager* connections, long conn);

// Does the same as GLES_V2_StopRecord.
void GLES_V2_(GLES_ConnectorManager* connections, long conn);

// Sends data on the device's data channel. The answer is reported with onVconData.
void GLES_V2_SendData(GLES_ConnectorManager* connections, const char* data, int length, long conn,
                      int unused);

// Does nothing. Use GLES_V2_PlayAudio to play the sound that onAudioData receives.
void GLES_V2_EnableAudio(GLES_ConnectorManager* connections, ...);

// These functions control a camera's motors. Movements continue until GLES_V2_StopPtz is called.
// For "manager", pass the GLES_ConnectorManager*, cast to ConnectManager2**. "command" is one of
// these numbers:
//    1 move automatically    6 open the iris     11 focus near
//    2 up                    7 close the iris    12 switch the auxiliary device
//    3 down                  8 zoom in           13 save the position as preset "param1"
//    4 left                  9 zoom out          14 go to preset "param1"
//    5 right                10 focus far         15 delete preset "param1"
// For all other commands "param1" is the speed. All three functions return 0, or -1 if "manager" is
// null.
int GLES_V2_PtzCtrl(ConnectManager2** manager, int channel, int command, long conn);
int GLES_V2_PtzCtrl2(ConnectManager2** manager, int channel, int command, int param1, int param2,
                     long conn);
int GLES_V2_StopPtz(ConnectManager2** manager, int channel, long conn);

// Plays sound on the loudspeaker, after the sound of earlier calls: 16-bit samples of one channel,
// 8000 a second. May be called from any thread.
void GLES_V2_PlayAudio(const char* pcm, int bytes);

// Discards the sound that hasn't been played yet. May be called from any thread.
void GLES_V2_StopAudio(void);

// --- Layout, page and selected window ----------------------------------------------------------

// Divides the view into windows, from the end of the next draw on. Layouts 0 to 12 show 1, 4, 6, 8,
// 9, 13, 16, 4, 2, 25, 36, 49 and 64 windows. Layout 0 shows the selected window.
void GLES_V2_SetSplitMode(GLES_STRUCT* state, int layout, int unused);
int GLES_V2_GetSplitMode(GLES_STRUCT* state);

// Shows only the selected window, or returns to the previous layout.
void GLES_V2_MouseDblClick(GLES_STRUCT* state);

// Shows another page of windows. With a layout of 4 windows, page 0 has the windows 0 to 3, page 1
// the windows 4 to 7, and so on. "animate" turns the page over visibly.
void GLES_V2_SetPage(GLES_STRUCT* state, int page, bool animate);
int GLES_V2_GetPage(GLES_STRUCT* state);

// Does nothing. There are always 64 windows.
void GLES_V2_SetScreenCount(GLES_STRUCT* state, int unused1, bool unused2);

// Selects a window, and shows the page that contains it.
void GLES_V2_SetSelected(GLES_STRUCT* state, int window);
int GLES_V2_GetSelected(GLES_STRUCT* state);

// Returns the sub-view (see GLES_V2_SwitchMode) that the last mouse press has hit, or -1.
int GLES_V2_GetSubIndexSelected(GLES_STRUCT* state);

// Returns the selected sub-view of a window.
int GLES_V2_GetCurrentModeSelected(GLES_STRUCT* state, int window);

// --- What a window shows -----------------------------------------------------------------------

// Sets how a window shows its picture. Modes 1 to 9 are for fisheye cameras, and some of them
// consist of several sub-views, which are numbered from 0:
//    0 the picture as it is                5 four small views that look in any direction
//    1 the half sphere that the lens sees  6 two small views that move together
//    2 a cylinder                          7 two small views, and a panorama (sub-view 2)
//    3 the half sphere spread flat         8 five small views, and an overview (sub-view 5)
//    4 a panorama in two strips            9 the half sphere, tilted
void GLES_V2_SwitchMode(GLES_STRUCT* state, int mode, int window, bool animate);
int GLES_V2_GetScreenMode(GLES_STRUCT* state, int window);

// Sets how the window's camera is mounted: 0 on the ceiling, 1 or 2 on a wall.
void GLES_V2_SetInstallMode(GLES_STRUCT* state, int mode, int window);
// Returns how the window's camera is mounted, or -1 if that hasn't been set.
int GLES_V2_GetInstallMode(GLES_STRUCT* state, int window);

// Sets the field of view of a window's fisheye views, between 0 and 180 degrees.
void GLES_V2_UpdateViewAngle(GLES_STRUCT* state, int window, float degrees);

// Shows or hides a grid over the window's picture.
void GLES_V2_EnableGrid(GLES_STRUCT* state, bool on, int window);

// Sets whether the window's camera has one lens (0) or two lenses (1).
void GLES_V2_SetDualMode(GLES_STRUCT* state, int dualMode, int window);

// Sets the picture file that windows without video show; "" for no picture. Returns 0.
int GLES_V2_LoadLogoPath(GLES_STRUCT* state, const char* path);

// Shows a turning ring in the window, for ten seconds at most, or hides it.
void GLES_V2_StartLoadingAnimation(GLES_STRUCT* state, int window);
void GLES_V2_StopLoadingAnimation(GLES_STRUCT* state, int window);

// The following functions move the sub-views of a window. "kind" selects what changes: 0 the
// position, 1 the scale, 2 the rotation in degrees. "set" is normally 0. With set 1, x of the
// position turns the picture of a panorama or a cylinder, in radians, and x of the scale is a
// cylinder's diameter.

// Moves a sub-view to (x, y, z) in "steps" hundredths of a second. "ease" 1 slows the movement down
// towards its end. "continuous" 1 adds (x, y, z) in each step instead and never ends by itself.
// "duration" isn't used.
// Calls "end" on another thread when the sub-view has reached its target, but not if the animation
// is stopped before. Returns the animation's handle, or 0 while the window is changing its mode.
long GLES_V2_StartAnimation(GLES_STRUCT* state, int steps, int duration, int continuous, int kind,
                            int set, float x, float y, float z, int subView, int ease,
                            GLES_AnimationEnd end, void* user, int window);

// Stops one animation.
void GLES_V2_StopAnimation(GLES_STRUCT* state, long handle, int window);

// Both functions stop all animations of a window.
void GLES_V2_CleanAnimation(GLES_STRUCT* state, int window);
void GLES_V2_StopMouseAnimation(GLES_STRUCT* state, int window);

// Sets the position, scale or rotation of a sub-view immediately.
void GLES_V2_TransformObject(GLES_STRUCT* state, int kind, int set, int subView, int window,
                             float x, float y, float z);

// Changes the target of the animation that GLES_V2_SwitchMode shows: on the way to display mode
// "mode", the sub-view moves towards (x, y, z). When the window has reached the mode, the sub-view
// jumps to its usual place.
void GLES_V2_InvisibleTransformObject(GLES_STRUCT* state, int mode, int kind, int set, int subView,
                                      int window, float x, float y, float z);

// These functions return the position, scale or rotation of a sub-view, in x, y and z or in an
// array of three numbers. Note the different order of "window" and "subView".
void GLES_V2_GetObjectPosition(GLES_STRUCT* state, float* x, float* y, float* z, int kind, int set,
                               int window, int subView);
void GLES_V2_GetObjectPositionWeb(GLES_STRUCT* state, float* xyz, int kind, int set, int subView,
                                  int window);

// --- Mouse -------------------------------------------------------------------------------------
// Positions are in pixels from the top left corner of the view. "installMode" is used for windows
// whose install mode hasn't been set.

// Selects the window at this position and starts a drag. Stores the window's number in "window",
// which may be null, or -1 if there is no window.
void GLES_V2_MouseDown(GLES_STRUCT* state, int x, int y, int* window);
void GLES_V2_MouseMove(GLES_STRUCT* state, int x, int y, int installMode);
void GLES_V2_MouseUp(GLES_STRUCT* state, int x, int y, int installMode);

// Enlarges the picture at this position if "delta" is above 0, otherwise reduces it.
void GLES_V2_MouseWheel(GLES_STRUCT* state, int delta, int x, int y);

// --- Lenses, stitching and motion tracking -----------------------------------------------------

// Sets where the camera's picture shows a lens (0 or 1). For a camera with one lens, the centre and
// the radius are in pixels, counted from the top left corner. For a camera with two lenses, they
// are in units of half the picture's height, counted upwards and to the right from the picture's
// centre; the angles tell how the lens is mounted, in degrees.
void GLES_V2_SetFishEyeParameter(GLES_STRUCT* state, int lens, int window, float x, float y,
                                 float radius, float angle1, float angle2, float angle3);

// Sets the distortion curve of a camera with two lenses: "count" points, ordered by their angle.
// "key" is the radius of the lens's image, in the unit of the points' y.
void GLES_V2_SetDistortionParameter(GLES_STRUCT* state, const distortion_num* table, int count,
                                    int window, float key);

// Shows one or two circles (mode 1 or 2) over the picture, which the user can move to calibrate the
// lenses. Mode 0 hides them.
void GLES_V2_FM_EnabledCircle(GLES_STRUCT* state, int mode, int window);

// These functions get and set the position of a calibration circle, in units of half the picture's
// height, counted upwards and to the right from the picture's centre.
void GLES_V2_FM_GetCircleOptions(GLES_STRUCT* state, float* x, float* y, float* radius, int lens,
                                 int window);
void GLES_V2_FM_SetCircleOptions(GLES_STRUCT* state, int lens, int window, float x, float y,
                                 float radius);

// Sets how the pictures of two lenses are joined. Mode 0 blends them. Modes 1 and 2 show only one
// of the two, for calibration.
void GLES_V2_SetAutoStitchMode(GLES_STRUCT* state, int mode, int window);

// These three functions do nothing. They exist for applications that still call them.
void GLES_V2_SetStickOptions(GLES_STRUCT* state, int unused1, int unused2, int unused3,
                             float unused4, float unused5, float unused6, float unused7,
                             int unused8, int window);
void GLES_V2_SetStitchBlending(GLES_STRUCT* state, float blending, int window);
void GLES_V2_SetStitchDebug(GLES_STRUCT* state, int value, int window);

// Sets where the pictures of a connection show the fisheye lens, in pixels. With radius 0, the lens
// is searched for in the pictures. For "manager", see GLES_V2_PtzCtrl.
void GLES_V2_UpdateCircle(ConnectManager2** manager, int radius, int x, int y, long conn);

// Applies the lens data that a camera has reported to a window, and calls onFisheyeNotify. "table"
// is the distortion curve and may be null. "lensMode" is 0 for a camera with one lens, 1 for two
// lenses. May be called from any thread.
void GLES_OnFishEyeParameter(long conn, const FisheyeCircle* circle, const distortion_num* table,
                             int count, int window, int lensMode,
                             GLES_ConnectorManager* connections);

// Reports how a camera with one lens is mounted: applies "installMode" to a window and calls
// onFisheyeNotify. May be called from any thread.
void OnFisheyeNotify(long conn, int installMode, int window, GLES_ConnectorManager* connections);

// Motion tracking turns the fisheye views of a window (0 to 15) towards whatever moves in the
// picture. It works with the video of connections, but not with pictures that the application
// supplies.
void GLES_V2_StartMotionTracking(GLES_STRUCT* state, int window);
void GLES_V2_StopMotionTracking(GLES_STRUCT* state, int window);

// Sets how sensitive the motion tracking is. Every third picture is compared with the one compared
// before, in 50 x 50 blocks. "areaThreshold" (initially 10) is the number of blocks that must
// change; a lower number also detects slower movements. "missLimit" (initially 85) is the number of
// comparisons without movement after which tracking gives up.
void GLES_V2_SetupMotionTrackingOptions(GLES_STRUCT* state, int areaThreshold, int missLimit);

// --- Pictures ----------------------------------------------------------------------------------

// Finds the bright part of a picture, such as the round image of a fisheye lens, and returns its
// outermost pixels. Pixels count as bright if they exceed the threshold. If there are none, "left"
// is greater than "right". May be called from any thread.
void GLES_V2_DetectCrop(const unsigned char* grey, int width, int height, int* left, int* top,
                        int* right, int* bottom, int threshold);

// Finds the bright part within a rectangle of an RGBA picture. Rectangles are arrays of left, top,
// right and bottom.
void GLES_V2_DetectCropRGBA(const unsigned char* rgba, int width, int height,
                            const int* rectangleIn, int* rectangleOut, int threshold);

// Converts a picture from three separate planes to RGBA. Strides are the bytes from one row to the
// next. Returns 0. May be called from any thread.
int GLES_V2_YV12ToRGBA(const void* y, const void* u, const void* v, void* rgba, int yStride,
                       int uvStride, int width, int height);

// These functions show a picture of the application in a window. They wait until the main thread
// has uploaded the picture, for one second at most, and must be called from another thread.
void GLES_V2_UpdateTextureRGBA(GLES_STRUCT* state, const void* rgba, int width, int height,
                               int window);
void GLES_V2_UpdateTextureYUV(GLES_STRUCT* state, const void* y, const void* u, const void* v,
                              int width, int height, int window);

// Shows a GL texture in a window. The caller still owns the texture and must keep it while the
// window shows it.
void GLES_V2_SetTexture(GLES_STRUCT* state, unsigned texture, int width, int height, int window);

// Returns the GL texture that a window shows and the picture's size; "width" and "height" may be
// null. Returns 0 if there is no picture, or if the picture consists of several textures.
unsigned GLES_V2_GetTexture(GLES_STRUCT* state, int* width, int* height, int window);

// Copies a part of the view into a buffer of "size" bytes as RGBA pixels, beginning with the lowest
// row. x and y are counted from the lower left corner. Waits until the main thread has done it, for
// one second at most, and must be called from another thread.
void GLES_V2_GetScreenRawData(GLES_STRUCT* state, void* buffer, int size, int x, int y, int width,
                              int height);

// --- File players ------------------------------------------------------------------------------

// Plays a recording file of a device in window 0, and calls "onProgress" with the position and the
// length in seconds. Returns the player's handle, or 0 if the file can't be opened.
long GLES_V2_TF_PlayFile(GLES_STRUCT* state, const char* path, GLES_PlayProgress onProgress);

// These functions control a player of GLES_V2_TF_PlayFile. They may be called from any thread, and
// return -1 if the player is unknown. record_player.h explains them: Player_SeekToTime,
// Player_GetDuration and Player_ClosePlayer.
int GLES_V2_TF_SeekFile(long player, int seconds);
int GLES_V2_TF_GetFileDuration(long player);
void GLES_V2_TF_EnabledAudio(long player, bool on);  // does nothing: the sound is always played
int GLES_V2_TF_CloseFile(long player);

// These two functions can't play any file and always return null. To play other media files, create
// a KEPlayer (media_player.h).
KEPlayer* GLES_V2_PF_PlayFile(GLES_STRUCT* state, const char* path, bool unused1, int window,
                              void* unused2, void* unused3);
KEPlayer* GLES_V2_PF_PlayFile2(GLES_STRUCT* state, const char* path, bool unused1, int window,
                               void* unused2, bool unused3, int unused4, void* unused5);

// Continues at this position, counted in seconds from the beginning.
void GLES_V2_PF_SeekFile(KEPlayer* player, int seconds);

// Always returns 0.
int GLES_V2_PF_GetFileDuration(KEPlayer* player);

// Does nothing.
void GLES_V2_PF_EnabledAudio(KEPlayer* player, bool on);

// Stops the player, clears its window and deletes the player. Does nothing if the player was
// created with a window number outside 0 to 63.
void GLES_V2_PF_CloseFile(KEPlayer* player);

#ifdef __cplusplus
}  // extern "C"
#endif
