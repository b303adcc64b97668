// Shows the video of cameras and recorders with OpenGL ES 2. The library connects to the devices,
// divides the application's GL surface into up to 64 windows, and draws a video in each window. It
// also records video, plays recordings, and shows fisheye pictures in many ways.
//
// An application creates two objects: a GLES_ConnectorManager, which owns the connections to
// devices, and a GLES_STRUCT, which owns the windows and needs a GL context.
//
//   GLES_Callback callbacks = {0};
//   GLES_ConnectorManager* connections = GLES_V2_CreateConnectorManager(NULL, &callbacks);
//   GLES_STRUCT* state = GLES_V2_Init(width, height, 0, 0, connections, NULL);
//   GLES_V2_SetSplitMode(state, 0, 0);  // show only one window. Initially, four are visible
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
// Threads: call the functions on the main thread, unless a comment says otherwise. This is the
// thread on which the GL context is current. The functions in GLES_Callback are called on threads
// of the connections.
//
// Locks: GLES_V2_Destroy, GLES_V2_DestroyConnector and GLES_V2_DestroyConnectorManager wait until a
// running callback has returned. Don't hold a lock that a callback needs while calling them.
//
// Log: the library writes what it does to standard error. ke_p2p_set_debug_level(0) turns this off;
// it is declared in ke_p2p.h.
//
// Parameters:
//   state        the GLES_STRUCT
//   connections  the GLES_ConnectorManager
//   conn         the handle of a connection. GLES_V2_CreateConnector returns it
//   window       the number of a window, from 0 to 63
//   channel      the number of a camera on the device, counted from 0
//   stream       the number of a video stream of the camera. Stream 0 has the best quality
//   unused       has no effect
// If an object is null, or if a window or connection doesn't exist, a function does nothing. It
// then returns 0 unless its comment says otherwise. Strings and data are copied during the call.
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

// The functions that the application provides to receive events and data of the connections. Each
// pointer may be null. "handle" is the address of the GLES_ConnectorManager, "conn" the handle of
// the connection, and "user" the first member of this struct. Data is valid until the callback
// returns.
typedef struct GLES_Callback {
  void* user;
  // Reports one recording that GLES_V2_SearchRecrod has found. "start" and "end" are in seconds
  // since 1970, and "type" is the device's number for the type of recording. When the search is
  // complete, the function is called once more with "last" true and without a recording.
  void (*onSearchRecData)(long handle, int start, int end, int type, long conn, bool last,
                          void* user);
  // The device is connected and has accepted the login. Also called when a download starts.
  void (*onConnected)(long handle, long conn, void* user);
  // The connection couldn't be established, or it was lost. "error" is the reason: 3 the device
  // can't be reached, 0 the device refuses the user, the password or the token, 5 or -11 the
  // connection was lost. Not called if the device can be reached but doesn't answer the login.
  // If the network is cut, up to a minute can pass before this is called.
  // After a loss, the library doesn't reconnect, and the last picture stays in the window. To show
  // live video again, call GLES_V2_ConnectDevice and GLES_V2_OpenVideo.
  void (*onDisconnected)(long handle, long conn, int error, void* user);
  // Reports the position of a playback. "seconds" is when the current picture was recorded, in
  // seconds since 1970. Some devices don't send this time. "seconds" is then 0, and "ms" is the
  // frame's timestamp in milliseconds.
  // No callback reports the end of a playback: the calls just stop. The last "seconds" is usually
  // one second before the end of the last recording, or before the end time that was given to
  // GLES_V2_StartPlayback.
  void (*onPlaybackUpdateTime)(long handle, unsigned long long ms, long seconds, long conn,
                               void* user);
  // Reports the position of a download: "progress" is a time in seconds since 1970. If the device
  // doesn't send this time, "progress" is 0, and "value" is the frame's timestamp in milliseconds.
  // "progress" can also be one of these numbers:
  //   29401  the download is complete
  //   29402  a recorded or downloaded file was deleted, because it had less than 50,000 bytes
  //   99999  the library has accepted GLES_V2_CapturePicture
  void (*onLoadDownProgressUpdate)(long handle, unsigned long long value, long progress, long conn,
                                   void* user);
  // The first picture of a live video or a playback has arrived. "wallMode" is true if it comes
  // from a fisheye camera on a wall.
  void (*onFirstFrame)(long handle, bool wallMode, int width, int height, long conn, void* user);
  // Receives the device's answer to GLES_V2_SendData.
  void (*onVconData)(long handle, const char* data, int length, long conn, void* user);
  // Receives every decoded picture. "rgba" contains width x height pixels of 4 bytes, "size" bytes
  // in total. If this pointer is set, video is decoded even while no window shows it.
  void (*onRawFrame)(long handle, const unsigned char* rgba, int size, int width, int height,
                     long conn, void* user);
  // Reports how a fisheye camera is mounted, after the application has called
  // GLES_OnFishEyeParameter or OnFisheyeNotify. GLES_V2_SetInstallMode explains "installMode".
  void (*onFisheyeNotify)(long conn, int installMode, void* user);
  // Receives the device's sound as 16-bit samples of one channel, 8000 a second. To play the sound,
  // pass it to GLES_V2_PlayAudio.
  void (*onAudioData)(long conn, const char* pcm, int bytes, void* user);
  // This callback is never called. onLoadDownProgressUpdate reports captured pictures.
  void (*onCaptureImage)(long handle, bool done, long conn, const char* path, void* user);
} GLES_Callback;

// Optional settings for GLES_V2_Init.
typedef struct GLES_InitParam {
  char resourceFolder[1024];  // not used
  char logoPath[1024];        // picture file for windows without video, or "" for no picture
  void* user;                 // passed to onCaptureDone
  void (*onInitCompleted)(long renderState, void* user);  // never called
  // Called on the main thread when GLES_V2_GetScreenRawData has filled its buffer.
  void (*onCaptureDone)(void* rgba, int x, int y, int width, int height, void* user);
} GLES_InitParam;

// One point of a lens's distortion curve. The curve says how far from the centre of the round
// picture an object appears, depending on the object's direction.
typedef struct distortion_num {
  float x;  // angle between the lens's axis and the object, in degrees
  // Distance between the centre of the round picture and the object in this picture. Any unit is
  // possible, such as pixels or millimetres, if all points and the parameter "key" of
  // GLES_V2_SetDistortionParameter use the same one.
  float y;
} distortion_num;

// A number that a camera reports about a lens. Cameras with one lens use "whole", cameras with two
// lenses use "fraction".
typedef union FisheyeValue {
  int32_t whole;
  float fraction;
} FisheyeValue;

// The lens data that a fisheye camera reports, for GLES_OnFishEyeParameter.
typedef struct FisheyeCircle {
  // For each lens: x, y, radius and the three angles that GLES_V2_SetFishEyeParameter explains.
  FisheyeValue lenses[2][6];
  int32_t installMode;  // how the camera is mounted: see GLES_V2_SetInstallMode
} FisheyeCircle;

// Called when an animation of GLES_V2_StartAnimation has reached its end. The first argument is
// always null.
typedef void (*GLES_AnimationEnd)(void* null, void* user, int window);

// Called with each picture that GLES_V2_TF_PlayFile shows. "progress" is the position in the file
// and "duration" the file's length, both in seconds.
typedef void (*GLES_PlayProgress)(int progress, int duration, int unused);

// --- Creating and drawing ----------------------------------------------------------------------

// Creates the object that owns the connections. This needs no GL context. "callbacks" is copied and
// may be null.
GLES_ConnectorManager* GLES_V2_CreateConnectorManager(void* unused, GLES_Callback* callbacks);

// Closes all connections. No callback runs after this returns.
void GLES_V2_DestroyConnectorManager(GLES_ConnectorManager* connections);

// Creates the windows, which show the video of these connections. "width" and "height" are the size
// of the GL surface in pixels. "param" may be null. Returns null if no GL context is current.
GLES_STRUCT* GLES_V2_Init(int width, int height, int unused1, int unused2,
                          GLES_ConnectorManager* connections, GLES_InitParam* param);

// Destroys the windows. The connections stay open, and file players continue.
void GLES_V2_Destroy(GLES_STRUCT* state);

// Creates all GL objects again. Call this after the GL context was lost and a new context is
// current. The layout, the windows and the connections don't change.
void GLES_V2_ContextRestored(GLES_STRUCT* state, int width, int height);

// Must be called when the GL surface has a new size. The size is in pixels.
void GLES_V2_ResizeView(GLES_STRUCT* state, int width, int height);

// Updates the pictures of the windows, and runs the tasks that other threads have queued for the
// main thread. Call this function regularly, and before each GLES_V2_InternalDraw.
void GLES_V2_MessageHandle(GLES_STRUCT* state);

// Draws all visible windows into the current GL surface.
void GLES_V2_InternalDraw(GLES_STRUCT* state, int unused);

// Makes the next GLES_V2_NeedsDraw return true. Can be called from any thread.
void GLES_V2_RequestDraw(GLES_STRUCT* state, int unused);

// Returns whether the windows must be drawn because something may have changed since the last call
// of this function.
bool GLES_V2_NeedsDraw(GLES_STRUCT* state);

// Makes the main thread draw all windows in the next GLES_V2_MessageHandle. Waits until this is
// done, for at most one second. Must not be called on the main thread.
void GLES_V2_ForceDraw(GLES_STRUCT* state, int unused);

// --- Connections -------------------------------------------------------------------------------
// None of these functions waits for a device. Each connection carries out its requests one after
// another and reports the results with the functions in GLES_Callback.
//
// Live video can be opened in every window that is visible or hidden behind an enlarged window. If
// the layout shows N windows at once, live video can also be opened in the windows 0 to N.
// GLES_V2_SetSplitMode lists the layouts.

// Creates a connection for GLES_V2_ConnectDevice. Returns its handle, or 0 if the system can't
// start another thread.
long GLES_V2_CreateConnector(GLES_ConnectorManager* connections);

// Disconnects from the device and frees the connection's handle.
void GLES_V2_DestroyConnector(GLES_ConnectorManager* connections, long conn);

// Connects to a device and logs in. "connstr" is "address:port" or a device id, "verify" is
// "user:password" or a login token. If the connection still has another device, disconnects from
// that device first.
void GLES_V2_ConnectDevice(GLES_ConnectorManager* connections, long conn, const char* connstr,
                           const char* verify);

// Disconnects from the device. The handle stays valid and can connect to another device.
void GLES_V2_DisconnectDevice(GLES_ConnectorManager* connections, long conn);

// Creates a connection, connects it to a device as GLES_V2_ConnectDevice does, and shows live video
// in a window. Returns the connection's handle, or 0 if live video can't be opened in this window.
// Free the handle with GLES_V2_DestroyConnector, even if the device can't be reached or refuses the
// login.
long GLES_V2_ConnectVideo(GLES_ConnectorManager* connections, const char* connstr,
                          const char* verify, int channel, int stream, int window);

// Stops the live video and disconnects from the device. The handle stays valid, as after
// GLES_V2_DisconnectDevice. Only the parameter "conn" has an effect.
void GLES_V2_DisconnectVideo(GLES_ConnectorManager* connections, int channel, int stream,
                             int window, long conn);

// Shows live video of a connected device in a window. A connection has only one video at a time, so
// its previous video ends. Does nothing if live video can't be opened in this window.
void GLES_V2_OpenVideo(GLES_ConnectorManager* connections, int channel, int stream, int window,
                       long conn);

// Stops the live video of a connection and clears its window. The device stays connected.
void GLES_V2_CloseVideo(GLES_ConnectorManager* connections, int channel, int stream, long conn);

// Changes the live video of a connection to the stream "newStream". The last picture stays visible
// until the new stream has a picture.
void GLES_V2_ChangeStreamVideo(GLES_ConnectorManager* connections, int channel, int oldStream,
                               int newStream, int window, long conn);

// Searches the device for recordings between "start" and "end", in seconds since 1970. The callback
// onSearchRecData receives the results.
void GLES_V2_SearchRecrod(GLES_ConnectorManager* connections, int start, int end, int channel,
                          long conn);

// Plays the device's recordings between "start" and "end", in seconds since 1970, in a window. To
// seek, call this function again with another start time.
void GLES_V2_StartPlayback(GLES_ConnectorManager* connections, int start, int end, int channel,
                           int window, long conn);

// Stops a playback and clears its window.
void GLES_V2_StopPlayback(GLES_ConnectorManager* connections, int channel, int window, long conn);

// These functions make the device pause a playback, and continue it.
void GLES_V2_PausePlayback(GLES_ConnectorManager* connections, int channel, long conn);
void GLES_V2_ContinuePlayback(GLES_ConnectorManager* connections, int channel, long conn);

// These functions freeze the picture of a playback or a live video, and unfreeze it. The device
// isn't notified and continues to send.
void GLES_V2_PausePlaybackEx(GLES_ConnectorManager* connections, int channel, int window,
                             long conn);
void GLES_V2_ContinuePlaybackEx(GLES_ConnectorManager* connections, long conn);

// Downloads the device's recordings between "start" and "end", in seconds since 1970, without
// showing them. Call GLES_V2_StartRecord immediately before or after this function, to say in which
// file they are saved.
void GLES_V2_StartDownloadPlayback(GLES_ConnectorManager* connections, int channel, long conn,
                                   long start, long end);

// Stops a download. Call GLES_V2_StopRecord before this function to complete the file.
void GLES_V2_StopDownloadPlayback(GLES_ConnectorManager* connections, int channel, long conn);

// These two functions do nothing, because a download can't be paused.
void GLES_V2_PauseDownloadPlayback(GLES_ConnectorManager* connections, int channel, long conn);
void GLES_V2_ContinueDownloadPlayback(GLES_ConnectorManager* connections, int channel, long conn);

// Saves the current picture of a playback, or the next picture of live video, as a PNG file. The
// file is complete shortly after onLoadDownProgressUpdate has reported 99999.
void GLES_V2_CapturePicture(GLES_ConnectorManager* connections, long conn, const char* path);

// Starts to record the connection's video in a file. The file has the AVI format if "path" ends in
// ".avi", otherwise the QuickTime format. If the file can't be created, for example because its
// folder doesn't exist, the library tries again every second until GLES_V2_StopRecord is called. No
// callback reports this, so check after a few seconds whether the file exists.
void GLES_V2_StartRecord(GLES_ConnectorManager* connections, long conn, const char* path);

// Ends the recording. If the file has less than 50,000 bytes, deletes it.
void GLES_V2_StopRecord(GLES_ConnectorManager* connections, long conn);

// Does the same as GLES_V2_StopRecord.
void GLES_V2_(GLES_ConnectorManager* connections, long conn);

// Sends data to the device, in a format that the device's documentation describes. The callback
// onVconData receives the answer.
void GLES_V2_SendData(GLES_ConnectorManager* connections, const char* data, int length, long conn,
                      int unused);

// Does nothing. Use GLES_V2_PlayAudio to play the sound that onAudioData receives.
void GLES_V2_EnableAudio(GLES_ConnectorManager* connections, ...);

// These functions move a camera that has motors, and its lens. A movement continues until
// GLES_V2_StopPtz is called. For "manager", pass the GLES_ConnectorManager*, cast to
// ConnectManager2**. "command" is one of these numbers:
//    1 move automatically    6 open the iris     11 focus near
//    2 up                    7 close the iris    12 switch the auxiliary device
//    3 down                  8 zoom in           13 save the position as preset "param1"
//    4 left                  9 zoom out          14 go to preset "param1"
//    5 right                10 focus far         15 delete preset "param1"
// For all other commands "param1" is the speed. "param2" is normally 0. GLES_V2_PtzCtrl does the
// same as GLES_V2_PtzCtrl2 with "param1" 1. All three functions return 0, or -1 if "manager" is
// null.
int GLES_V2_PtzCtrl(ConnectManager2** manager, int channel, int command, long conn);
int GLES_V2_PtzCtrl2(ConnectManager2** manager, int channel, int command, int param1, int param2,
                     long conn);
int GLES_V2_StopPtz(ConnectManager2** manager, int channel, long conn);

// Plays sound on the loudspeaker, after the sound of earlier calls. "pcm" contains 16-bit samples
// of one channel, 8000 a second. May be called from any thread.
void GLES_V2_PlayAudio(const char* pcm, int bytes);

// Discards all sound of GLES_V2_PlayAudio that hasn't been played yet. May be called from any
// thread.
void GLES_V2_StopAudio(void);

// --- Layout, page and selected window ----------------------------------------------------------

// Sets how the GL surface is divided into windows. The new layout is visible after the next draw.
// The initial layout is 1. Layout 0 shows only the selected window. The others show the following
// numbers of windows:
//   layout    1  2  3  4   5   6  7  8   9  10  11  12
//   windows   4  6  8  9  13  16  4  2  25  36  49  64
void GLES_V2_SetSplitMode(GLES_STRUCT* state, int layout, int unused);

// Returns the number of the visible layout. GLES_V2_SetSplitMode lists the layouts.
int GLES_V2_GetSplitMode(GLES_STRUCT* state);

// Enlarges the selected window to the size of the GL surface. If it is already enlarged, returns to
// the previous layout.
void GLES_V2_MouseDblClick(GLES_STRUCT* state);

// Shows another page of windows, counted from 0. For example, with a layout of 4 windows, page 0
// contains the windows 0 to 3, and page 1 the windows 4 to 7. If "animate" is true, the change is
// animated. Does nothing if the page doesn't exist, or if it is the last page and has fewer windows
// than the others. To show such a page, select one of its windows with GLES_V2_SetSelected.
void GLES_V2_SetPage(GLES_STRUCT* state, int page, bool animate);

// Returns the number of the page of windows that is visible now, counted from 0.
int GLES_V2_GetPage(GLES_STRUCT* state);

// Does nothing. There are always 64 windows.
void GLES_V2_SetScreenCount(GLES_STRUCT* state, int unused1, bool unused2);

// Selects a window, and shows the page that contains it.
void GLES_V2_SetSelected(GLES_STRUCT* state, int window);

// Returns the number of the selected window.
int GLES_V2_GetSelected(GLES_STRUCT* state);

// Returns the number of the sub-view that the user has clicked last, or -1 if the last click has
// hit no sub-view. GLES_V2_SwitchMode explains sub-views.
int GLES_V2_GetSubIndexSelected(GLES_STRUCT* state);

// Returns the number of a window's selected sub-view.
int GLES_V2_GetCurrentModeSelected(GLES_STRUCT* state, int window);

// --- What a window shows -----------------------------------------------------------------------

// Sets how a window shows its picture. If "animate" is true, the view changes gradually. Modes 1 to
// 9 are for fisheye cameras. Some of these modes divide the window into sub-views, which are
// numbered from 0:
//   0  the complete picture, stretched to the size of the window
//   1  the half sphere that the lens sees
//   2  a cylinder
//   3  the half sphere spread flat
//   4  a panorama in two strips: 0 is the upper strip, 1 the lower strip
//   5  four small views that look in any direction: 0 and 1 at the bottom, 2 and 3 at the top
//   6  two small views that move together: 0 on the left, 1 on the right
//   7  two small views (0 on the left, 1 on the right) above a panorama (2)
//   8  five small views (0 and 1 on the right, 2 to 4 at the bottom) around an overview (5)
//   9  the half sphere, tilted
// GLES_V2_CloseVideo, GLES_V2_StopPlayback and GLES_V2_DestroyConnector set the mode back to 0.
void GLES_V2_SwitchMode(GLES_STRUCT* state, int mode, int window, bool animate);

// Returns the mode that GLES_V2_SwitchMode has set for a window.
int GLES_V2_GetScreenMode(GLES_STRUCT* state, int window);

// Sets how the window's camera is mounted: 0 on the ceiling, 1 or 2 on a wall.
void GLES_V2_SetInstallMode(GLES_STRUCT* state, int mode, int window);

// Returns how the window's camera is mounted, or -1 if GLES_V2_SetInstallMode hasn't been called.
int GLES_V2_GetInstallMode(GLES_STRUCT* state, int window);

// Sets the field of view of a window's fisheye views, between 0 and 180 degrees. A smaller number
// enlarges the picture.
void GLES_V2_UpdateViewAngle(GLES_STRUCT* state, int window, float degrees);

// Shows or hides a grid over the window's picture.
void GLES_V2_EnableGrid(GLES_STRUCT* state, bool on, int window);

// Sets whether the window's camera has one lens (0) or two lenses (1).
void GLES_V2_SetDualMode(GLES_STRUCT* state, int dualMode, int window);

// Sets the picture file that windows without video show. "" stands for no picture. Returns 0.
int GLES_V2_LoadLogoPath(GLES_STRUCT* state, const char* path);

// These functions show and hide a turning ring in a window. The ring disappears by itself after ten
// seconds.
void GLES_V2_StartLoadingAnimation(GLES_STRUCT* state, int window);
void GLES_V2_StopLoadingAnimation(GLES_STRUCT* state, int window);

// --- Animations --------------------------------------------------------------------------------
// These functions change properties of a window's sub-views. In modes without sub-views, "subView"
// is 0. "kind" selects the property, and (x, y, z) is its value:
//   0  position: x counts to the right, y upwards and z towards the viewer. In mode 0, the unit is
//      half the window's height. In modes 1 and 5 to 9, the viewer is in the centre of the half
//      sphere if z is 3, and in front of it if z is less
//   1  scale: (2, 2, 2) shows everything about twice as large
//   2  rotation in degrees. In modes 1 and 5 to 9, (0, 0, 0) looks along the lens's axis. x tilts
//      the view up, y turns it to the left, and z turns it around the lens's axis
// To find suitable numbers, move a view with the mouse and call GLES_V2_GetObjectPosition.
//
// "set" is normally 0. With "set" 1, the functions change the picture on a panorama or a cylinder:
//   kind 0  turns the picture to the angle x, in radians
//   kind 1  sets the cylinder's diameter to x

// Gradually changes a property of a sub-view to (x, y, z). Returns the animation's handle, or 0
// while the window is changing its mode.
//   steps       length of the animation in hundredths of a second
//   duration    has no effect
//   continuous  1 to add (x, y, z) every hundredth of a second until the animation is stopped
//   ease        1 to slow down towards the end
//   end         called on another thread when the animation is complete, or null
long GLES_V2_StartAnimation(GLES_STRUCT* state, int steps, int duration, int continuous, int kind,
                            int set, float x, float y, float z, int subView, int ease,
                            GLES_AnimationEnd end, void* user, int window);

// Stops an animation that GLES_V2_StartAnimation has started. "handle" is the result of that
// function. The sub-view stays as it is at this moment, and the animation's callback "end" isn't
// called.
void GLES_V2_StopAnimation(GLES_STRUCT* state, long handle, int window);

// Both functions stop all animations of a window.
void GLES_V2_CleanAnimation(GLES_STRUCT* state, int window);
void GLES_V2_StopMouseAnimation(GLES_STRUCT* state, int window);

// Immediately sets a property of a sub-view to (x, y, z). "kind" selects the property: 0 position,
// 1 scale, 2 rotation in degrees.
void GLES_V2_TransformObject(GLES_STRUCT* state, int kind, int set, int subView, int window,
                             float x, float y, float z);

// Changes how the next animated switch to "mode" looks (see GLES_V2_SwitchMode). Normally, each
// property of a sub-view gradually changes to the value that it has in the new mode. After this
// call, one property gradually changes to (x, y, z) instead. When the animation ends, this property
// jumps to its normal value. The call affects all windows, until one of them shows "mode".
void GLES_V2_InvisibleTransformObject(GLES_STRUCT* state, int mode, int kind, int set, int subView,
                                      int window, float x, float y, float z);

// These functions store a property of a sub-view in "x", "y" and "z", or in an array of three
// numbers. Note that their last two parameters have a different order.
void GLES_V2_GetObjectPosition(GLES_STRUCT* state, float* x, float* y, float* z, int kind, int set,
                               int window, int subView);
void GLES_V2_GetObjectPositionWeb(GLES_STRUCT* state, float* xyz, int kind, int set, int subView,
                                  int window);

// --- Mouse -------------------------------------------------------------------------------------
// Call these functions when the user moves the mouse or presses a button. Positions are in pixels
// from the top left corner of the GL surface. "installMode" says how the camera is mounted. It is
// only used if GLES_V2_SetInstallMode hasn't been called for the window.

// The mouse button was pressed. Selects the window at this position and stores its number in
// "window", or -1 if there is no window. "window" may be null.
void GLES_V2_MouseDown(GLES_STRUCT* state, int x, int y, int* window);

// The mouse was moved. While the button is pressed, this turns or moves the view under the mouse.
void GLES_V2_MouseMove(GLES_STRUCT* state, int x, int y, int installMode);

// The mouse button was released. After a quick movement, the view moves on for up to a second.
void GLES_V2_MouseUp(GLES_STRUCT* state, int x, int y, int installMode);

// The mouse wheel was turned. Enlarges the picture at this position if "delta" is positive, and
// reduces it if "delta" is negative.
void GLES_V2_MouseWheel(GLES_STRUCT* state, int delta, int x, int y);

// --- Lenses, stitching and motion tracking -----------------------------------------------------

// Sets the centre (x, y) and the radius of the round image that a fisheye lens produces. "lens" is
// 0, or 1 for the second lens of a camera with two lenses.
// One lens: the numbers are in pixels from the top left corner. The angles aren't used.
// Two lenses: x counts to the right and y upwards from the picture's centre. The unit is half the
// picture's height. The angles say how the lens is mounted, in degrees.
void GLES_V2_SetFishEyeParameter(GLES_STRUCT* state, int lens, int window, float x, float y,
                                 float radius, float angle1, float angle2, float angle3);

// Sets the distortion curve of the lenses, for a camera with two lenses. "table" is an array of
// "count" points, ordered by their angle "x". "key" is the radius of the round image, in the same
// unit as the "y" of the points.
void GLES_V2_SetDistortionParameter(GLES_STRUCT* state, const distortion_num* table, int count,
                                    int window, float key);

// Shows one circle (mode 1) or two circles (mode 2) over the picture, or hides them (mode 0). To
// calibrate the lenses, the user moves the circles to the edges of the lenses' pictures.
void GLES_V2_FM_EnabledCircle(GLES_STRUCT* state, int mode, int window);

// These functions get and set the centre and the radius of a calibration circle. x counts to the
// right and y upwards from the picture's centre. The unit is half the picture's height.
void GLES_V2_FM_GetCircleOptions(GLES_STRUCT* state, float* x, float* y, float* radius, int lens,
                                 int window);
void GLES_V2_FM_SetCircleOptions(GLES_STRUCT* state, int lens, int window, float x, float y,
                                 float radius);

// Sets how a window joins the pictures of a camera's two lenses. Mode 0 blends them where they
// overlap. For calibration, mode 1 shows only the picture of one lens, and mode 2 only that of the
// other lens.
void GLES_V2_SetAutoStitchMode(GLES_STRUCT* state, int mode, int window);

// These three functions do nothing. They exist for applications that still call them.
void GLES_V2_SetStickOptions(GLES_STRUCT* state, int unused1, int unused2, int unused3,
                             float unused4, float unused5, float unused6, float unused7,
                             int unused8, int window);
void GLES_V2_SetStitchBlending(GLES_STRUCT* state, float blending, int window);
void GLES_V2_SetStitchDebug(GLES_STRUCT* state, int value, int window);

// Sets the centre (x, y) and the radius of the round fisheye image in the pictures of a connection,
// in pixels. With radius 0, the library finds the round image itself. For "manager", pass the
// GLES_ConnectorManager*, cast to ConnectManager2**.
void GLES_V2_UpdateCircle(ConnectManager2** manager, int radius, int x, int y, long conn);

// Tells a window about the lenses of its fisheye camera, and calls onFisheyeNotify. "table" is an
// array of "count" points of the distortion curve, and may be null. "lensMode" is 0 for a camera
// with one lens, and 1 for a camera with two lenses. May be called from any thread.
void GLES_OnFishEyeParameter(long conn, const FisheyeCircle* circle, const distortion_num* table,
                             int count, int window, int lensMode,
                             GLES_ConnectorManager* connections);

// Tells a window how its fisheye camera with one lens is mounted, and calls onFisheyeNotify.
// GLES_V2_SetInstallMode explains "installMode". May be called from any thread.
void OnFisheyeNotify(long conn, int installMode, int window, GLES_ConnectorManager* connections);

// These functions start and stop motion tracking in a window. Motion tracking turns the fisheye
// views towards moving objects. It works in the windows 0 to 15, and only with the video of
// connections.
void GLES_V2_StartMotionTracking(GLES_STRUCT* state, int window);
void GLES_V2_StopMotionTracking(GLES_STRUCT* state, int window);

// Sets how sensitive motion tracking is. The library divides each picture into 50 rows and 50
// columns of blocks, and compares every third picture with the picture three before it.
//   areaThreshold  how many blocks must have changed to count as motion. Initially 10. A lower
//                  number also detects slower movements
//   missLimit      after how many comparisons without motion an object counts as gone. Initially 85
void GLES_V2_SetupMotionTrackingOptions(GLES_STRUCT* state, int areaThreshold, int missLimit);

// --- Pictures ----------------------------------------------------------------------------------

// Finds the bright part of a picture, such as the round image of a fisheye lens. "grey" has one
// byte for each pixel. Stores the positions of the outermost pixels that are brighter than
// "threshold". If there are none, "left" is greater than "right". May be called from any thread.
void GLES_V2_DetectCrop(const unsigned char* grey, int width, int height, int* left, int* top,
                        int* right, int* bottom, int threshold);

// Does the same as GLES_V2_DetectCrop for a part of an RGBA picture. "rectangleIn" is the part to
// search, and "rectangleOut" receives the result. Both are arrays of left, top, right and bottom.
void GLES_V2_DetectCropRGBA(const unsigned char* rgba, int width, int height,
                            const int* rectangleIn, int* rectangleOut, int threshold);

// Converts a YUV 4:2:0 picture to RGBA. "yStride" and "uvStride" are the numbers of bytes from one
// row to the next. "rgba" must have room for width x height pixels of 4 bytes. Returns 0. May be
// called from any thread.
int GLES_V2_YV12ToRGBA(const void* y, const void* u, const void* v, void* rgba, int yStride,
                       int uvStride, int width, int height);

// These functions show a picture that the application provides: an RGBA picture, or a YUV 4:2:0
// picture without gaps between its rows. They wait until GLES_V2_MessageHandle has copied the
// picture, for at most one second. They must not be called on the main thread. If the callback of
// a KEPlayer calls them, read the comment of KEPlayer::StopPlay (media_player.h) before you stop this
// player.
void GLES_V2_UpdateTextureRGBA(GLES_STRUCT* state, const void* rgba, int width, int height,
                               int window);
void GLES_V2_UpdateTextureYUV(GLES_STRUCT* state, const void* y, const void* u, const void* v,
                              int width, int height, int window);

// Shows a GL texture of the application in a window. The application must not delete the texture
// while the window shows it.
void GLES_V2_SetTexture(GLES_STRUCT* state, unsigned texture, int width, int height, int window);

// Returns the GL texture that a window shows, and stores the picture's size in "width" and
// "height", which may be null. Returns 0 if the window shows no picture, or if the picture consists
// of several textures.
unsigned GLES_V2_GetTexture(GLES_STRUCT* state, int* width, int* height, int window);

// Copies a part of the GL surface to a buffer of "size" bytes, as RGBA pixels. x and y are counted
// from the lower left corner, and the lowest row comes first. Waits until the main thread has done
// this in GLES_V2_MessageHandle, for one second at most. Must not be called on the main thread.
void GLES_V2_GetScreenRawData(GLES_STRUCT* state, void* buffer, int size, int x, int y, int width,
                              int height);

// --- File players ------------------------------------------------------------------------------

// Plays a file that a recorder has written to its own disk, in window 0. "onProgress" may be null.
// Returns the player's handle, or 0 if the file can't be opened.
long GLES_V2_TF_PlayFile(GLES_STRUCT* state, const char* path, GLES_PlayProgress onProgress);

// In the following functions, "player" is a handle that GLES_V2_TF_PlayFile has returned. The
// functions can be called from any thread. They return -1 if the player doesn't exist.

// Continues at this position, counted in seconds from the beginning. Returns 0.
int GLES_V2_TF_SeekFile(long player, int seconds);

// Returns the length of the file in seconds.
int GLES_V2_TF_GetFileDuration(long player);
void GLES_V2_TF_EnabledAudio(long player, bool on);  // does nothing: the sound is always played

// Stops the player and frees it. Returns 0.
int GLES_V2_TF_CloseFile(long player);

// These two functions can't play any file and always return null. To play other media files, create
// a KEPlayer (media_player.h).
KEPlayer* GLES_V2_PF_PlayFile(GLES_STRUCT* state, const char* path, bool unused1, int window,
                              void* unused2, void* unused3);
KEPlayer* GLES_V2_PF_PlayFile2(GLES_STRUCT* state, const char* path, bool unused1, int window,
                               void* unused2, bool unused3, int unused4, void* unused5);

// Makes a KEPlayer continue at this position, counted in seconds from the beginning.
void GLES_V2_PF_SeekFile(KEPlayer* player, int seconds);

// Always returns 0.
int GLES_V2_PF_GetFileDuration(KEPlayer* player);

// Does nothing.
void GLES_V2_PF_EnabledAudio(KEPlayer* player, bool on);

// Stops a KEPlayer, clears its window and deletes the player. Does nothing if the player was
// created with a window number outside 0 to 63.
void GLES_V2_PF_CloseFile(KEPlayer* player);

#ifdef __cplusplus
}  // extern "C"
#endif
