// The display and connection API behind the page commands: windows and their layouts, what they
// show, and the device connections whose pictures they show.
//
// Two objects belong to one embed of the plug-in. The holder (GLES_ConnectorManager) has its device
// connections; it is made first and outlives a lost GL context. The render state (GLES_STRUCT) has
// its 64 windows and the surfaces that draw them.
//
// The functions are called on the main thread unless said otherwise; those that draw or make
// textures need the embed's GL context to be current. Each of them does nothing for a null object,
// for a window outside 0 to 63 and for a connection handle that isn't one of the holder's. Who doesn't
// want to know a press's window or a texture's size passes null.
//
// GLES_V2_Destroy, GLES_V2_DestroyConnector and GLES_V2_DestroyConnectorManager wait for a callback that
// is under way: hold no lock then that the callback takes.
//
// The modes of windows, install modes and error codes are those of pages: page.md lists them.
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

// What the page's side hears of its connections, on the connections' own threads. "handle" is the
// holder's address, "conn" the connection's handle. A null entry is skipped, and the last one is
// never called: a picture that is being captured is told as the download progress 99999.
typedef struct GLES_Callback {
  void* user;
  void (*onSearchRecData)(long handle, int start, int end, int type, long conn, bool last,
                          void* user);
  void (*onConnected)(long handle, long conn, void* user);
  void (*onDisconnected)(long handle, long conn, int error, void* user);
  void (*onPlaybackUpdateTime)(long handle, unsigned long long ms, long seconds, long conn,
                               void* user);
  void (*onLoadDownProgressUpdate)(long handle, unsigned long long value, long progress, long conn,
                                   void* user);
  void (*onFirstFrame)(long handle, bool wallMode, int width, int height, long conn, void* user);
  void (*onVconData)(long handle, const char* data, int length, long conn, void* user);
  void (*onRawFrame)(long handle, const unsigned char* rgba, int size, int width, int height,
                     long conn, void* user);
  void (*onFisheyeNotify)(long conn, int installMode, void* user);
  void (*onAudioData)(long conn, const char* pcm, int bytes, void* user);
  void (*onCaptureImage)(long handle, bool done, long conn, const char* path, void* user);
} GLES_Callback;

typedef struct GLES_InitParam {
  char resourceFolder[1024];  // not needed
  char logoPath[1024];        // shown by every window without video; "" for none
  void* user;
  void (*onInitCompleted)(long renderState, void* user);  // never called: GLES_V2_Init waits
  void (*onCaptureDone)(void* rgba, int x, int y, int width, int height, void* user);
} GLES_InitParam;

// One sample of a lens's distortion curve.
typedef struct distortion_num {
  float x;  // degrees from the lens axis
  float y;  // image radius there, in the unit of the table's key
} distortion_num;

// The whole numbers of a camera with one lens, the fractions of one with two.
typedef union FisheyeValue {
  int32_t whole;
  float fraction;
} FisheyeValue;

typedef struct FisheyeCircle {
  FisheyeValue lenses[2][6];  // of each: x and y of its centre, its radius, three angles
  int32_t installMode;        // 0 to 2
} FisheyeCircle;

typedef void (*GLES_AnimationEnd)(void* null, void* user, int window);
typedef void (*GLES_PlayProgress)(int progress, int duration, int);

// --- Life of the two objects -------------------------------------------------------------------

GLES_ConnectorManager* GLES_V2_CreateConnectorManager(void* instance, GLES_Callback* callbacks);
// Closes every connection and waits for its threads: no callback comes afterwards.
void GLES_V2_DestroyConnectorManager(GLES_ConnectorManager*);

// Null without a current GL context.
GLES_STRUCT* GLES_V2_Init(int width, int height, int, int, GLES_ConnectorManager*, GLES_InitParam*);
void GLES_V2_Destroy(GLES_STRUCT*);  // connections and players that it shows may live on
// The GL context is gone, and a new one is current: makes anew what lived in it. Layout, windows
// and connections stay as they are.
void GLES_V2_ContextRestored(GLES_STRUCT*, int width, int height);

void GLES_V2_ResizeView(GLES_STRUCT*, int width, int height);
void GLES_V2_MessageHandle(GLES_STRUCT*);      // does what other threads have queued for GL
void GLES_V2_InternalDraw(GLES_STRUCT*, int);  // draws every window of the layout
void GLES_V2_RequestDraw(GLES_STRUCT*, int window);
bool GLES_V2_NeedsDraw(GLES_STRUCT*);  // since the last time it was asked
// From another thread: waits for the next draw, for a second at most.
void GLES_V2_ForceDraw(GLES_STRUCT*, int window);

// --- Connections -------------------------------------------------------------------------------
// None of them waits for a device. Requests for one connection are carried out in the order in
// which they are made; what comes of them is reported through GLES_Callback.

long GLES_V2_CreateConnector(GLES_ConnectorManager*);  // 0 without a holder or a thread to spare
void GLES_V2_DestroyConnector(GLES_ConnectorManager*, long conn);
void GLES_V2_ConnectDevice(GLES_ConnectorManager*, long conn, const char* connstr,
                           const char* verify);
void GLES_V2_DisconnectDevice(GLES_ConnectorManager*, long conn);
// A new connection that shows live video at once; 0 when the layout hasn't the window.
long GLES_V2_ConnectVideo(GLES_ConnectorManager*, const char* connstr, const char* verify,
                          int channel, int stream, int window);
void GLES_V2_DisconnectVideo(GLES_ConnectorManager*, int channel, int stream, int window,
                             long conn);
void GLES_V2_OpenVideo(GLES_ConnectorManager*, int channel, int stream, int window, long conn);
void GLES_V2_CloseVideo(GLES_ConnectorManager*, int channel, int stream, long conn);
void GLES_V2_ChangeStreamVideo(GLES_ConnectorManager*, int channel, int oldStream, int newStream,
                               int window, long conn);

void GLES_V2_SearchRecrod(GLES_ConnectorManager*, int start, int end, int channel, long conn);
void GLES_V2_StartPlayback(GLES_ConnectorManager*, int start, int end, int channel, int window,
                           long conn);
void GLES_V2_StopPlayback(GLES_ConnectorManager*, int channel, int window, long conn);
void GLES_V2_PausePlayback(GLES_ConnectorManager*, int channel, long conn);
void GLES_V2_ContinuePlayback(GLES_ConnectorManager*, int channel, long conn);
void GLES_V2_PausePlaybackEx(GLES_ConnectorManager*, int channel, int window, long conn);
void GLES_V2_ContinuePlaybackEx(GLES_ConnectorManager*, long conn);
void GLES_V2_StartDownloadPlayback(GLES_ConnectorManager*, int channel, long conn, long start,
                                   long end);
void GLES_V2_StopDownloadPlayback(GLES_ConnectorManager*, int channel, long conn);
void GLES_V2_PauseDownloadPlayback(GLES_ConnectorManager*, int channel, long conn);
void GLES_V2_ContinueDownloadPlayback(GLES_ConnectorManager*, int channel, long conn);

// The file is there a moment after the progress 99999.
void GLES_V2_CapturePicture(GLES_ConnectorManager*, long conn, const char* path);
void GLES_V2_StartRecord(GLES_ConnectorManager*, long conn, const char* path);
void GLES_V2_StopRecord(GLES_ConnectorManager*, long conn);
void GLES_V2_(GLES_ConnectorManager*, long conn);  // another name for it
void GLES_V2_SendData(GLES_ConnectorManager*, const char* data, int length, long conn, int type);
void GLES_V2_EnableAudio(GLES_ConnectorManager*, ...);  // nothing: who takes the sound plays it

// The holder can be passed as the manager's address: its first field is the manager.
int GLES_V2_PtzCtrl(ConnectManager2** manager, int channel, int command, long conn);
int GLES_V2_PtzCtrl2(ConnectManager2** manager, int channel, int command, int param1, int param2,
                     long conn);
int GLES_V2_StopPtz(ConnectManager2** manager, int channel, long conn);

void GLES_V2_PlayAudio(const char* pcm, int bytes);  // 16-bit mono, 8000 Hz; from any thread
void GLES_V2_StopAudio(void);

// --- Split layout, page and selection ----------------------------------------------------------
// Layouts 0 to 12 show 1, 4, 6, 8, 9, 13, 16, 4, 2, 25, 36, 49 and 64 windows. A new layout is
// taken at the end of the next draw.

void GLES_V2_SetSplitMode(GLES_STRUCT*, int layout, int);
int GLES_V2_GetSplitMode(GLES_STRUCT*);
void GLES_V2_MouseDblClick(GLES_STRUCT*);  // selected window alone, or back to the layout before
void GLES_V2_SetPage(GLES_STRUCT*, int page, bool animate);
int GLES_V2_GetPage(GLES_STRUCT*);
void GLES_V2_SetScreenCount(GLES_STRUCT*, int, bool);
void GLES_V2_SetSelected(GLES_STRUCT*, int window);
int GLES_V2_GetSelected(GLES_STRUCT*);
int GLES_V2_GetSubIndexSelected(GLES_STRUCT*);
int GLES_V2_GetCurrentModeSelected(GLES_STRUCT*, int window);

// --- What one window shows ---------------------------------------------------------------------

void GLES_V2_SwitchMode(GLES_STRUCT*, int mode, int window, bool animate);
int GLES_V2_GetScreenMode(GLES_STRUCT*, int window);
void GLES_V2_SetInstallMode(GLES_STRUCT*, int mode, int window);
int GLES_V2_GetInstallMode(GLES_STRUCT*, int window);
void GLES_V2_UpdateViewAngle(GLES_STRUCT*, int window, float degrees);
void GLES_V2_EnableGrid(GLES_STRUCT*, bool on, int window);
void GLES_V2_SetDualMode(GLES_STRUCT*, int dualMode, int window);
int GLES_V2_LoadLogoPath(GLES_STRUCT*, const char* path);
void GLES_V2_StartLoadingAnimation(GLES_STRUCT*, int window);
void GLES_V2_StopLoadingAnimation(GLES_STRUCT*, int window);

// kind: 0 position, 1 scale, 2 rotation. set: transform set 0 or 1. A step takes a hundredth of a
// second, whatever the duration says. The result is the animation's handle, 0 when it was refused; end
// is called on the animations' thread and only when the animation reaches its target.
long GLES_V2_StartAnimation(GLES_STRUCT*, int steps, int duration, int continuous, int kind,
                            int set, float x, float y, float z, int subView, int ease,
                            GLES_AnimationEnd end, void* user, int window);
void GLES_V2_StopAnimation(GLES_STRUCT*, long handle, int window);
void GLES_V2_CleanAnimation(GLES_STRUCT*, int window);
void GLES_V2_StopMouseAnimation(GLES_STRUCT*, int window);
void GLES_V2_TransformObject(GLES_STRUCT*, int kind, int set, int subView, int window, float x,
                             float y, float z);
// Where a sub-view heads for while a window changes into a display mode with an animation. In the end
// it stands where that mode has it.
void GLES_V2_InvisibleTransformObject(GLES_STRUCT*, int mode, int kind, int set, int subView,
                                      int window, float x, float y, float z);
void GLES_V2_GetObjectPosition(GLES_STRUCT*, float* x, float* y, float* z, int kind, int set,
                               int window, int subView);
// As above, but the sub-view comes before the window.
void GLES_V2_GetObjectPositionWeb(GLES_STRUCT*, float* xyz, int kind, int set, int subView,
                                  int window);

// --- Pointer, in pixels from the embed's top left corner ---------------------------------------

void GLES_V2_MouseDown(GLES_STRUCT*, int x, int y, int* window);  // -1 where no window is
void GLES_V2_MouseMove(GLES_STRUCT*, int x, int y, int installMode);
void GLES_V2_MouseUp(GLES_STRUCT*, int x, int y, int installMode);
void GLES_V2_MouseWheel(GLES_STRUCT*, int delta, int x, int y);

// --- Lenses, stitching and motion tracking -----------------------------------------------------

void GLES_V2_SetFishEyeParameter(GLES_STRUCT*, int lens, int window, float x, float y, float radius,
                                 float angle1, float angle2, float angle3);
void GLES_V2_SetDistortionParameter(GLES_STRUCT*, const distortion_num* table, int count,
                                    int window, float key);
void GLES_V2_FM_EnabledCircle(GLES_STRUCT*, int mode, int window);
void GLES_V2_FM_GetCircleOptions(GLES_STRUCT*, float* x, float* y, float* radius, int lens,
                                 int window);
void GLES_V2_FM_SetCircleOptions(GLES_STRUCT*, int lens, int window, float x, float y,
                                 float radius);
void GLES_V2_SetAutoStitchMode(GLES_STRUCT*, int mode, int window);
void GLES_V2_SetStickOptions(GLES_STRUCT*, int, int, int, float, float, float, float, int,
                             int window);
void GLES_V2_SetStitchBlending(GLES_STRUCT*, float blending, int window);
void GLES_V2_SetStitchDebug(GLES_STRUCT*, int value, int window);
void GLES_V2_UpdateCircle(ConnectManager2** manager, int radius, int x, int y, long conn);

// What a camera tells of its lenses, from any thread: goes to onFisheyeNotify and to the window. The
// table may be null. lensMode: 0 one lens, 1 two.
void GLES_OnFishEyeParameter(long conn, const FisheyeCircle*, const distortion_num* table,
                             int count, int window, int lensMode, GLES_ConnectorManager*);
// The same of a camera with one lens that tells only how it is mounted.
void OnFisheyeNotify(long conn, int installMode, int window, GLES_ConnectorManager*);

// Fisheye views of windows 0 to 15 turn after what moves. Every third picture is compared with the one
// before it: a movement has to change areaThreshold (10) of its 50 x 50 blocks, and is lost after more
// than missLimit (85) comparisons without it. A lower threshold follows slower movements. Only the
// video of connections is followed, not pictures that the application hands over.
void GLES_V2_StartMotionTracking(GLES_STRUCT*, int window);
void GLES_V2_StopMotionTracking(GLES_STRUCT*, int window);
void GLES_V2_SetupMotionTrackingOptions(GLES_STRUCT*, int areaThreshold, int missLimit);

// --- Pictures ----------------------------------------------------------------------------------
// The functions that hand a picture over or read one back wait for the next paint, for a second at
// most: call them from another thread than the main one.

void GLES_V2_DetectCrop(const unsigned char* grey, int width, int height, int* left, int* top,
                        int* right, int* bottom, int threshold);
void GLES_V2_DetectCropRGBA(const unsigned char* rgba, int width, int height,
                            const int* rectangleIn, int* rectangleOut, int threshold);
int GLES_V2_YV12ToRGBA(const void* y, const void* u, const void* v, void* rgba, int yStride,
                       int uvStride, int width, int height);
void GLES_V2_UpdateTextureRGBA(GLES_STRUCT*, const void* rgba, int width, int height, int window);
void GLES_V2_UpdateTextureYUV(GLES_STRUCT*, const void* y, const void* u, const void* v, int width,
                              int height, int window);
void GLES_V2_SetTexture(GLES_STRUCT*, unsigned texture, int width, int height, int window);
unsigned GLES_V2_GetTexture(GLES_STRUCT*, int* width, int* height, int window);
// RGBA, the lowest row first. x and y count from the lower left corner, too.
void GLES_V2_GetScreenRawData(GLES_STRUCT*, void* buffer, int size, int x, int y, int width,
                              int height);

// --- File players ------------------------------------------------------------------------------

// A device's own recording plays in window 0. The result is the player's handle, as record_player.h
// describes it; 0 when the file can't be opened.
long GLES_V2_TF_PlayFile(GLES_STRUCT*, const char* path, GLES_PlayProgress);
int GLES_V2_TF_SeekFile(long player, int seconds);
int GLES_V2_TF_GetFileDuration(long player);
void GLES_V2_TF_EnabledAudio(long player, bool on);
int GLES_V2_TF_CloseFile(long player);

// Other media files have no player here: who has a KEPlayer (media_player.h) has made it himself.
KEPlayer* GLES_V2_PF_PlayFile(GLES_STRUCT*, const char* path, bool, int window, void*, void*);
KEPlayer* GLES_V2_PF_PlayFile2(GLES_STRUCT*, const char* path, bool, int, void*, bool, int, void*);
void GLES_V2_PF_SeekFile(KEPlayer*, int seconds);
int GLES_V2_PF_GetFileDuration(KEPlayer*);
void GLES_V2_PF_EnabledAudio(KEPlayer*, bool on);
void GLES_V2_PF_CloseFile(KEPlayer*);

#ifdef __cplusplus
}  // extern "C"
#endif
