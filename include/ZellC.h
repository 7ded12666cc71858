/* libZellC: tracked hands for applications.

   An application makes a connection, opens it and polls it in a loop; each poll returns at most one event. A connection
   that is lost is opened again by the polls that follow.

     ZellConnectionHandle connection;
     ZellConnectionMessage message;
     ZellCreateConnection(NULL, &connection);
     ZellOpenConnection(connection);
     while (running) {
       if (ZellPollConnection(connection, 100, &message) != eZellResult_Success) continue;
       if (message.type == eZellEventType_Tracking) use((const ZellTrackingEvent*)message.payload);
     }
     ZellDestroyConnection(connection);

   Results. Functions that can fail return an eZellResult. After a failure the output arguments are as they were, unless
   the function says otherwise. The functions that choose devices, give them hints or tell their frame rates,
   temperatures and raw calibrations answer eZellResult_InternalError also while there is no server.

   Memory. What an event points to belongs to the library and stays valid until the next poll of the same connection.
   What a function writes goes into memory of the caller. Texts end with a zero byte.

   Threads. One thread at a time polls a connection. All other functions may be called from any thread, also while
   another one polls, unless they say otherwise. A handle must not be used any more, by any thread, once it is given to
   the function that ends it.

   Devices. Functions ending in Ex take a device; with a null device, and in their form without Ex, they mean the
   primary device of the connection or, where that is said, no particular device.

   Times are microseconds since the Unix epoch as ZellGetNow counts them. Positions are given in the coordinates that
   the connection asked for.

   Records have no padding and fields aligned to 4 bytes: copy an 8-byte field before passing its address on. */
#ifndef ZELL_C_H
#define ZELL_C_H

#include <stdbool.h>
#include <stdint.h>

#include "ZellRecords.h"

#define ZELL_API __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

#pragma pack(push, 4)

/* ---- Results ---- */

typedef uint32_t eZellResult;

#define eZellResult_Success ((eZellResult)0)
#define eZellResult_InternalError ((eZellResult)0xE2010000)    /* any other failure; the log file may say more */
#define eZellResult_InvalidArgument ((eZellResult)0xE2010001)  /* a null pointer, or a value out of its range */
#define eZellResult_BufferTooSmall ((eZellResult)0xE2010003)   /* the caller's record or buffer */
#define eZellResult_Timeout ((eZellResult)0xE2010004)          /* no event, or no answer, within the given time */
#define eZellResult_NotConnected ((eZellResult)0xE2010005)     /* not opened yet, or the server isn't reached yet */
#define eZellResult_NotAuthenticated ((eZellResult)0xE2010006) /* the server has not welcomed the client yet */
#define eZellResult_ProtocolError ((eZellResult)0xE2010008)    /* a malformed message, or a server of another version */
#define eZellResult_NoConnectionId ((eZellResult)0xE2010009)   /* the server refused the client */
#define eZellResult_WriteFailed ((eZellResult)0xE201000A)      /* the server could not be told */
#define eZellResult_NoFrameForTime ((eZellResult)0xE201000D)   /* no frame yet, or the time is too far ahead */
#define eZellResult_FrameTooOld ((eZellResult)0xE201000E)      /* the time is before the oldest frame that is kept */
#define eZellResult_ConcurrentPoll ((eZellResult)0xE201000F)   /* another thread polls this connection */
#define eZellResult_NotAvailable ((eZellResult)0xE7010002)     /* there is no such data (yet) */
#define eZellResult_UnknownDevice ((eZellResult)0xE7010005)
#define eZellResult_Unsupported ((eZellResult)0xE7010006)    /* not possible now, or not for this device */
#define eZellResult_ConnectionLost ((eZellResult)0xE7030004) /* only as ZellConnectionInfo.status */
#define eZellResult_DeviceFailure ((eZellResult)0xE8010000)  /* only as ZellDeviceEvent.status */

/* ---- Handles ---- */

typedef struct ZellConnectionBox* ZellConnectionHandle;
typedef struct ZellDevice* ZellDeviceHandle;

/* Names a device of a connection. Holds nothing: it needs no release, and opening it fails once the device or the
   connection is gone. */
typedef struct ZellDeviceRef {
  void* handle;
  uint32_t id;
} ZellDeviceRef;

/* ---- Connections ---- */

/* Bits of ZellConnectionConfig.flags. */
enum {
  eZellConnectionFlag_MultiDeviceAware = 1, /* subscribe to devices yourself; otherwise one is chosen for you */
  eZellConnectionFlag_FiducialTracking = 2  /* receive the poses of markers */
};

typedef enum eZellCoordinateOrigin {
  eZellCoordinateOrigin_DeviceCenter = 0,
  eZellCoordinateOrigin_PrimaryCamera = 1
} eZellCoordinateOrigin;

typedef struct ZellConnectionConfig {
  uint32_t size; /* sizeof(ZellConnectionConfig) */
  uint32_t flags;
  /* Null, or a JSON object that says where the server is. Its members win over client_config.json:
     "tracking_server_ip", "tracking_server_port" and "tracking_server_pipe_name". */
  const char* server_settings;
  uint32_t coordinate_origin; /* an eZellCoordinateOrigin */
} ZellConnectionConfig;

typedef enum eZellConnectionStatus {
  eZellConnectionStatus_NotConnected = 0,
  eZellConnectionStatus_Connected = 1,
  eZellConnectionStatus_HandshakeIncomplete = 2
} eZellConnectionStatus;

typedef struct ZellConnectionInfo {
  uint32_t size;   /* sizeof(ZellConnectionInfo) */
  uint32_t status; /* an eZellConnectionStatus, or eZellResult_ConnectionLost */
} ZellConnectionInfo;

typedef enum eZellVersionPart {
  eZellVersionPart_ClientLibrary = 0,
  eZellVersionPart_ClientProtocol = 1,
  eZellVersionPart_ServerLibrary = 2,
  eZellVersionPart_ServerProtocol = 3
} eZellVersionPart;

typedef struct ZellVersion {
  int32_t major;
  int32_t minor;
  int32_t patch;
} ZellVersion;

/* What memory is asked for. Treat values you don't know like the first. */
typedef uint32_t eZellAllocatorType;
enum { eZellAllocatorType_Bytes = 1 };

/* Where the library gets memory for images. Both functions are called on the polling thread, and when the connection is
   closed; they must not call the library. */
typedef struct ZellAllocator {
  void* (*allocate)(uint32_t size, eZellAllocatorType type, void* state); /* null when there is no memory */
  void (*deallocate)(void* memory, void* state);
  void* state; /* handed to both functions */
} ZellAllocator;

/* ---- Events ---- */

/* The server of this version sends no ConfigResponse, ConfigChange, DroppedFrame, PointMappingChange, LogEvents and
   HeadPose. */
typedef enum eZellEventType {
  eZellEventType_None = 0,
  eZellEventType_Connection = 1,              /* ZellConnectionEvent */
  eZellEventType_ConnectionLost = 2,          /* ZellConnectionLostEvent */
  eZellEventType_Device = 3,                  /* ZellDeviceEvent: a new device */
  eZellEventType_Policy = 5,                  /* ZellPolicyEvent */
  eZellEventType_Tracking = 256,              /* ZellTrackingEvent */
  eZellEventType_LogEvent = 259,              /* ZellLogEvent */
  eZellEventType_DeviceFailure = 260,         /* ZellDeviceEvent: the device is gone */
  eZellEventType_ConfigResponse = 261,        /* ZellConfigResponseEvent */
  eZellEventType_ConfigChange = 262,          /* ZellConfigChangeEvent */
  eZellEventType_DeviceStatusChange = 263,    /* ZellDeviceStatusChangeEvent */
  eZellEventType_DroppedFrame = 264,          /* ZellDroppedFrameEvent */
  eZellEventType_Image = 265,                 /* ZellImageEvent */
  eZellEventType_PointMappingChange = 266,    /* ZellPointMappingChangeEvent */
  eZellEventType_TrackingMode = 267,          /* ZellTrackingModeEvent */
  eZellEventType_LogEvents = 268,             /* ZellLogEvents */
  eZellEventType_HeadPose = 269,              /* ZellHeadPoseEvent */
  eZellEventType_IMU = 271,                   /* ZellIMUEvent */
  eZellEventType_DeviceTransformChange = 272, /* no payload */
  eZellEventType_Fiducial = 273               /* ZellFiducialPoseEvent */
} eZellEventType;

/* What a poll returns. */
typedef struct ZellConnectionMessage {
  uint32_t size;
  uint32_t type;       /* an eZellEventType; says which record the payload is */
  const void* payload; /* valid until the next poll of the connection */
  uint32_t device_id;  /* as in ZellDeviceRef; 0 when the event concerns no device */
} ZellConnectionMessage;

typedef struct ZellConnectionEvent {
  uint32_t flags;
} ZellConnectionEvent;

typedef struct ZellConnectionLostEvent {
  uint32_t flags;
} ZellConnectionLostEvent;

/* Bits of a device's status. */
enum {
  eZellDeviceStatus_Streaming = 1,
  eZellDeviceStatus_Bit2 = 4,
  eZellDeviceStatus_Bit3 = 8,
  eZellDeviceStatus_Bit4 = 16
};

typedef struct ZellDeviceEvent {
  uint32_t flags;
  ZellDeviceRef device;
  uint32_t status; /* eZellResult_DeviceFailure when the device is gone */
} ZellDeviceEvent;

typedef struct ZellDeviceStatusChangeEvent {
  ZellDeviceRef device;
  uint32_t previous_status;
  uint32_t status;
} ZellDeviceStatusChangeEvent;

/* Bits of the policies that an application asks for. */
enum {
  eZellPolicyFlag_Images = 0x2, /* receive camera images */
  eZellPolicyFlag_HeadMountedTracking = 0x4,
  eZellPolicyFlag_AllowPauseResume = 0x8, /* needed by ZellSetPause */
  eZellPolicyFlag_SendProfiling = 0x10,   /* frames carry statistics */
  eZellPolicyFlag_RawImages = 0x40,
  eZellPolicyFlag_MapPoints = 0x80, /* receive point mappings */
  eZellPolicyFlag_ScreenTopTracking = 0x100,
  eZellPolicyFlag_ForceAllFrames = 0x8000
};

typedef struct ZellPolicyEvent {
  uint32_t reserved;
  uint32_t current_policy; /* the policies now in force */
} ZellPolicyEvent;

typedef enum eZellTrackingMode {
  eZellTrackingMode_Desktop = 0,
  eZellTrackingMode_HMD = 1, /* head-mounted */
  eZellTrackingMode_ScreenTop = 2,
  eZellTrackingMode_Unknown = 3 /* never reported */
} eZellTrackingMode;

typedef struct ZellTrackingModeEvent {
  uint32_t reserved;
  uint32_t current_tracking_mode; /* an eZellTrackingMode */
} ZellTrackingModeEvent;

typedef enum eZellValueType {
  eZellValueType_None = 0,
  eZellValueType_Boolean = 1,
  eZellValueType_Int32 = 2,
  eZellValueType_Float = 3,
  eZellValueType_String = 4
} eZellValueType;

typedef struct ZellVariant {
  uint32_t type; /* an eZellValueType */
  union {
    bool boolean;
    int32_t int32;
    float float32;
    const char* string;
  } value;
} ZellVariant;

/* The answer to ZellRequestConfigValue. */
typedef struct ZellConfigResponseEvent {
  uint32_t request_id;
  ZellVariant value; /* of type eZellValueType_None when the server has none */
} ZellConfigResponseEvent;

/* The answer to ZellSaveConfigValue. */
#pragma pack(push, 1)
typedef struct ZellConfigChangeEvent {
  uint32_t request_id;
  bool status; /* whether the value was saved */
} ZellConfigChangeEvent;
#pragma pack(pop)

typedef struct ZellLogEvent {
  uint32_t severity;
  int64_t timestamp;
  const char* message;
} ZellLogEvent;

typedef struct ZellLogEvents {
  uint32_t count;
  const ZellLogEvent* events;
} ZellLogEvents;

typedef enum eZellDropStage {
  eZellDropStage_PreprocessingQueue = 0,
  eZellDropStage_TrackingQueue = 1,
  eZellDropStage_Other = 2
} eZellDropStage;

typedef struct ZellDroppedFrameEvent {
  int64_t frame_id;
  uint32_t stage; /* an eZellDropStage */
} ZellDroppedFrameEvent;

typedef struct ZellPointMappingChangeEvent {
  int64_t frame_id;
  int64_t timestamp;
  uint32_t point_count;
} ZellPointMappingChangeEvent;

typedef struct ZellImageProperties {
  uint32_t type;
  uint32_t format; /* 0x00317249 for infrared images, 0x49425247 for Bayer images, else 0 */
  uint32_t bytes_per_pixel;
  uint32_t width;
  uint32_t height;
  float x_scale;
  float y_scale;
  float x_offset;
  float y_offset;
} ZellImageProperties;

/* An image comes as the lens draws it; the pairs at `distortion` tell where to find the pixel of a direction. That of
   the ray through x and y at distance 1 lies in column 64 * (x * x_scale + x_offset) and row 64 * (y * y_scale +
   y_offset), counted from the outer edge. It is a position in the image: from the left as a fraction of the width, and
   from below as a fraction of the height. */
typedef struct ZellImage {
  ZellImageProperties properties;
  uint64_t calibration_version; /* changes with the calibration; 0 and 1 while there is none */
  const float* distortion;      /* 64 x 64 pairs, row by row */
  const void* data;             /* the pixels begin at data + offset, row by row */
  uint32_t offset;
} ZellImage;

typedef struct ZellImageEvent {
  uint64_t reserved;
  int64_t frame_id;
  int64_t timestamp;
  ZellImage images[2]; /* of the left and the right camera */
} ZellImageEvent;

/* ---- Connecting and polling ---- */

/* Makes a connection, which knows where the server is but does not look for it yet. The config may be null. The new
   handle is the caller's to give to ZellDestroyConnection; it is null after a failure. */
ZELL_API eZellResult ZellCreateConnection(const ZellConnectionConfig* config, ZellConnectionHandle* connection);

/* Lets the following polls connect to the server. Not while another thread polls the connection. */
ZELL_API eZellResult ZellOpenConnection(ZellConnectionHandle connection);

/* Waits up to timeout_ms milliseconds for the next event. eZellResult_Timeout means that there was none; that is also
   the answer as long as no server is found. The event's payload stays valid until the next poll. Poll often: what the
   application does not fetch for 2 seconds may be dropped together with images. One thread at a time; a second one gets
   eZellResult_ConcurrentPoll at once. After any failure but eZellResult_NotConnected just poll again. */
ZELL_API eZellResult ZellPollConnection(ZellConnectionHandle connection, uint32_t timeout_ms,
                                        ZellConnectionMessage* message);

/* Fills info->status. Set info->size first. Any thread. */
ZELL_API eZellResult ZellGetConnectionInfo(ZellConnectionHandle connection, ZellConnectionInfo* info);

/* The version of an eZellVersionPart. The library's own versions need no connection: pass null. The server's are known
   once it has welcomed the client; before that the result is eZellResult_NotAuthenticated. Any thread. */
ZELL_API eZellResult ZellGetVersion(ZellConnectionHandle connection, uint32_t part, ZellVersion* version);

/* Tells the server more about the application: a JSON object of `length` bytes, copied. Only before the connection is
   opened for the first time, later the result is eZellResult_Unsupported. */
ZELL_API eZellResult ZellSetConnectionMetadata(ZellConnectionHandle connection, const char* metadata, uint32_t length);

/* Takes the memory for images from the application. The record is copied. Null, or a record without both functions,
   brings back the library's own memory. Any thread; memory taken before is still given back where it came from. */
ZELL_API eZellResult ZellSetAllocator(ZellConnectionHandle connection, const ZellAllocator* allocator);

/* Disconnects and forgets all devices; ZellOpenConnection opens the connection again. Waits for a running poll. */
ZELL_API void ZellCloseConnection(ZellConnectionHandle connection);

/* Closes the connection and frees it. No thread may use the handle any more. Does nothing for null. */
ZELL_API void ZellDestroyConnection(ZellConnectionHandle connection);

/* ---- Devices ---- */

typedef struct ZellDeviceInfo {
  uint32_t size;   /* sizeof(ZellDeviceInfo) */
  uint32_t status; /* bits as eZellDeviceStatus_Streaming */
  uint32_t reserved;
  uint32_t product_id;    /* see ZellDevicePIDToString */
  uint32_t baseline;      /* distance of the cameras in micrometres */
  uint32_t serial_length; /* in: the size of the buffer at `serial`; out: the size it needs, with the zero byte */
  char* serial;           /* a buffer of the caller, or null to learn its size */
  float info_1;
  float info_2;
  uint32_t info_3;
} ZellDeviceInfo;

/* Seven values for the server's statistics. Both texts must be there. */
typedef struct ZellTelemetryRecord {
  uint32_t member_1;
  uint64_t member_2;
  uint64_t member_3;
  uint32_t member_4;
  const char* member_5;
  uint32_t member_6;
  const char* member_7;
} ZellTelemetryRecord;

/* Writes the devices into an array of *count elements and their number into *count. A null array with a count of 0
   only asks for the number; eZellResult_BufferTooSmall gives the number, too. Any thread. */
ZELL_API eZellResult ZellGetDeviceList(ZellConnectionHandle connection, ZellDeviceRef* devices, uint32_t* count);

/* Gives a handle for the device, to be given back with ZellCloseDevice. It stays usable when the device is unplugged or
   the connection ends. Any thread. */
ZELL_API eZellResult ZellOpenDevice(ZellDeviceRef device, ZellDeviceHandle* handle);

/* Once for each ZellOpenDevice. Does nothing for null. Any thread. */
ZELL_API void ZellCloseDevice(ZellDeviceHandle device);

/* Describes the device. Set info->size, info->serial and info->serial_length first. Any thread. */
ZELL_API eZellResult ZellGetDeviceInfo(ZellDeviceHandle device, ZellDeviceInfo* info);

/* Where the device is mounted: a 4x4 matrix, column by column. eZellResult_Unsupported, and 16 zeros, when the server
   does not say. Any thread. */
ZELL_API eZellResult ZellGetDeviceTransform(ZellDeviceHandle device, float* transform);

/* Whether ZellGetDeviceTransform gives a transform that somebody has set. False for null. Any thread. */
ZELL_API bool ZellDeviceTransformAvailable(ZellDeviceHandle device);

/* Any thread. */
ZELL_API eZellResult ZellGetDeviceCameraCount(ZellDeviceHandle device, uint8_t* camera_count);

/* Makes this the device that functions without a device mean, and subscribes to it; unsubscribes from all others if
   asked to. Any thread. */
ZELL_API eZellResult ZellSetPrimaryDevice(ZellConnectionHandle connection, ZellDeviceHandle device,
                                          bool unsubscribe_others);

/* Subscribes to the events of a device or ends that. For clients that are multi-device aware. Any thread. */
ZELL_API eZellResult ZellSubscribeEvents(ZellConnectionHandle connection, ZellDeviceHandle device);
ZELL_API eZellResult ZellUnsubscribeEvents(ZellConnectionHandle connection, ZellDeviceHandle device);

/* Asks for tracking that suits what is seen, by an array of up to 100 texts that ends with null. A null device means
   the one that was subscribed to first. The texts are copied. Any thread. */
ZELL_API eZellResult ZellSetDeviceHints(ZellConnectionHandle connection, ZellDeviceHandle device,
                                        const char* const* hints);

/* Frames per second that the device delivers; 0 when it is not known. Any thread. */
ZELL_API eZellResult ZellGetDeviceFrameRate(ZellConnectionHandle connection, float* frame_rate);
ZELL_API eZellResult ZellGetDeviceFrameRateEx(ZellConnectionHandle connection, ZellDeviceHandle device,
                                              float* frame_rate);

/* The latest temperatures, in an array of the library that stays valid until a later poll. Use it on the polling
   thread. eZellResult_NotAvailable when the device has sent none. */
ZELL_API eZellResult ZellGetDeviceTemperatures(ZellConnectionHandle connection, const float** temperatures,
                                               int32_t* count);
ZELL_API eZellResult ZellGetDeviceTemperaturesEx(ZellConnectionHandle connection, ZellDeviceHandle device,
                                                 const float** temperatures, int32_t* count);

/* The name of a device model, a static text; null for an id that is not known. Any thread. */
ZELL_API const char* ZellDevicePIDToString(uint32_t product_id);

/* Any thread. */
ZELL_API eZellResult ZellTelemetryProfiling(ZellConnectionHandle connection, const ZellTelemetryRecord* record);
ZELL_API uint64_t ZellTelemetryGetNow(void); /* always 0 */

/* ---- Policies, tracking mode and settings ---- */

/* Asks for some policies and gives up others, bits as eZellPolicyFlag_Images. A bit must not be in both. The server
   answers with eZellEventType_Policy. The library asks for images again whenever it has found a server, also when there
   was none yet and the result was eZellResult_NotConnected; ask for all else again after eZellEventType_Connection.
   Any thread. */
ZELL_API eZellResult ZellSetPolicyFlags(ZellConnectionHandle connection, uint64_t set, uint64_t clear);
ZELL_API eZellResult ZellSetPolicyFlagsEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint64_t set,
                                          uint64_t clear);

/* Sets an eZellTrackingMode. The server answers with eZellEventType_TrackingMode when the mode has changed. Without a
   device it may be called before a server is reached: the wish is sent then. It changes the devices that the client is
   subscribed to, so one that is multi-device aware subscribes first. Any thread. */
ZELL_API eZellResult ZellSetTrackingMode(ZellConnectionHandle connection, uint32_t mode);
ZELL_API eZellResult ZellSetTrackingModeEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t mode);

/* Asks for the tracking mode; it arrives as eZellEventType_TrackingMode. Any thread. */
ZELL_API eZellResult ZellGetTrackingMode(ZellConnectionHandle connection);
ZELL_API eZellResult ZellGetTrackingModeEx(ZellConnectionHandle connection, ZellDeviceHandle device);

/* Pauses or resumes tracking for everybody. eZellResult_InvalidArgument unless the policy
   eZellPolicyFlag_AllowPauseResume is in force. Any thread. */
ZELL_API eZellResult ZellSetPause(ZellConnectionHandle connection, bool pause);

/* How sure the tracker must be, from 0 to 1, to begin with a hand and to keep it. A null device means the one that was
   subscribed to first. Any thread. */
ZELL_API eZellResult ZellSetClassifierThresholds(ZellConnectionHandle connection, float acquire, float release);
ZELL_API eZellResult ZellSetClassifierThresholdsEx(ZellConnectionHandle connection, ZellDeviceHandle device,
                                                   float acquire, float release);

/* Asks for a setting of the server; it arrives as eZellEventType_ConfigResponse with the request id, which may be null
   here. The server of this version answers neither this nor the next request. Any thread. */
ZELL_API eZellResult ZellRequestConfigValue(ZellConnectionHandle connection, const char* key, uint32_t* request_id);

/* Changes a setting of the server; eZellEventType_ConfigChange with the request id, which may be null here, tells the
   outcome. The value is copied. Any thread. */
ZELL_API eZellResult ZellSaveConfigValue(ZellConnectionHandle connection, const char* key, const ZellVariant* value,
                                         uint32_t* request_id);

/* ---- Frames at any time ---- */

/* The library keeps the last 100 frames of each device. The frame for any time between them, or a little later, takes
   one buffer: first the ZellTrackingEvent, then its hands. Only `statistics`, where it isn't null, points into the
   library; read it before the frames of that time are forgotten. */

/* The size of that buffer in bytes. A frame that arrives meanwhile may change it. Any thread. */
ZELL_API eZellResult ZellGetFrameSize(ZellConnectionHandle connection, int64_t time, uint64_t* size);
ZELL_API eZellResult ZellGetFrameSizeEx(ZellConnectionHandle connection, ZellDeviceHandle device, int64_t time,
                                        uint64_t* size);

/* Fills the buffer of `size` bytes with the frame at that time. Any thread. */
ZELL_API eZellResult ZellInterpolateFrame(ZellConnectionHandle connection, int64_t time, ZellTrackingEvent* frame,
                                          uint64_t size);
ZELL_API eZellResult ZellInterpolateFrameEx(ZellConnectionHandle connection, ZellDeviceHandle device, int64_t time,
                                            ZellTrackingEvent* frame, uint64_t size);

/* The same for target_time, but the hands move there from where they were at source_time. Any thread. */
ZELL_API eZellResult ZellInterpolateFrameFromTime(ZellConnectionHandle connection, int64_t target_time,
                                                  int64_t source_time, ZellTrackingEvent* frame, uint64_t size);
ZELL_API eZellResult ZellInterpolateFrameFromTimeEx(ZellConnectionHandle connection, ZellDeviceHandle device,
                                                    int64_t target_time, int64_t source_time, ZellTrackingEvent* frame,
                                                    uint64_t size);

/* Not possible: always eZellResult_Unsupported. Head poses arrive as events. Any thread. */
ZELL_API eZellResult ZellInterpolateHeadPose(ZellConnectionHandle connection, int64_t time, ZellHeadPoseEvent* pose);
ZELL_API eZellResult ZellInterpolateHeadPoseEx(ZellConnectionHandle connection, ZellDeviceHandle device, int64_t time,
                                               ZellHeadPoseEvent* pose);
ZELL_API eZellResult ZellInterpolateEyePositions(ZellConnectionHandle connection, int64_t time, void* eyes);

/* ---- Cameras ---- */

/* Functions ending in ByIndex take the camera's index, counted from 0; the others take an eZellCamera. */
typedef enum eZellCamera {
  eZellCamera_Left = 1, /* the camera of index 0 */
  eZellCamera_Right = 2 /* the camera of index 1 */
} eZellCamera;

/* Where the camera is: a 4x4 matrix, column by column, into 16 floats; the identity when there is no calibration yet.
   Any thread. */
ZELL_API void ZellExtrinsicCameraMatrix(ZellConnectionHandle connection, int32_t camera, float* matrix);
ZELL_API void ZellExtrinsicCameraMatrixEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera,
                                          float* matrix);
ZELL_API void ZellExtrinsicCameraMatrixByIndex(ZellConnectionHandle connection, uint32_t camera, float* matrix);
ZELL_API void ZellExtrinsicCameraMatrixByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device,
                                                 uint32_t camera, float* matrix);

/* Focal lengths and centre: a 3x3 matrix, row by row, into 9 floats; all NaN when there is no calibration yet. They are
   pixels or, for the oldest kind of calibration, halves of the image's width and height. Any thread. */
ZELL_API void ZellCameraMatrix(ZellConnectionHandle connection, int32_t camera, float* matrix);
ZELL_API void ZellCameraMatrixEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera,
                                 float* matrix);
ZELL_API void ZellCameraMatrixByIndex(ZellConnectionHandle connection, uint32_t camera, float* matrix);
ZELL_API void ZellCameraMatrixByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t camera,
                                        float* matrix);

/* From rectilinear coordinates to the undistorted image: a 4x4 matrix, column by column, into 16 floats; the identity
   when there is no calibration yet. Any thread. */
ZELL_API void ZellScaleOffsetMatrix(ZellConnectionHandle connection, int32_t camera, float* matrix);
ZELL_API void ZellScaleOffsetMatrixEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera,
                                      float* matrix);
ZELL_API void ZellScaleOffsetMatrixByIndex(ZellConnectionHandle connection, uint32_t camera, float* matrix);
ZELL_API void ZellScaleOffsetMatrixByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t camera,
                                             float* matrix);

/* The lens distortion into an array of 8 floats, of which some models fill only 4; all 0 when there is no calibration
   yet. Any thread. */
ZELL_API void ZellDistortionCoeffs(ZellConnectionHandle connection, int32_t camera, float* coefficients);
ZELL_API void ZellDistortionCoeffsEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera,
                                     float* coefficients);
ZELL_API void ZellDistortionCoeffsByIndex(ZellConnectionHandle connection, uint32_t camera, float* coefficients);
ZELL_API void ZellDistortionCoeffsByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t camera,
                                            float* coefficients);

/* The calibration as JSON, in a text of the library that stays valid until the next call for this connection or until
   the connection is lost. Only for lenses of the model KbRad4; eZellResult_InternalError for others. One thread at a
   time. */
ZELL_API eZellResult ZellGetRawCalibration(ZellConnectionHandle connection, const char** calibration);
ZELL_API eZellResult ZellGetRawCalibrationEx(ZellConnectionHandle connection, ZellDeviceHandle device,
                                             const char** calibration);

/* From a pixel of a camera's image to the ray through it, given by the x and y it has at distance 1, and back. z of the
   argument does not count. z of the result is 1; x and y are NaN without a calibration of the lens, and all three are 0
   after a failure. Any thread. */
ZELL_API ZellVector ZellPixelToRectilinear(ZellConnectionHandle connection, int32_t camera, ZellVector pixel);
ZELL_API ZellVector ZellPixelToRectilinearEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera,
                                             ZellVector pixel);
ZELL_API ZellVector ZellPixelToRectilinearByIndex(ZellConnectionHandle connection, uint32_t camera, ZellVector pixel);
ZELL_API ZellVector ZellPixelToRectilinearByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device,
                                                    uint32_t camera, ZellVector pixel);
ZELL_API ZellVector ZellRectilinearToPixel(ZellConnectionHandle connection, int32_t camera, ZellVector ray);
ZELL_API ZellVector ZellRectilinearToPixelEx(ZellConnectionHandle connection, ZellDeviceHandle device, int32_t camera,
                                             ZellVector ray);
ZELL_API ZellVector ZellRectilinearToPixelByIndex(ZellConnectionHandle connection, uint32_t camera, ZellVector ray);
ZELL_API ZellVector ZellRectilinearToPixelByIndexEx(ZellConnectionHandle connection, ZellDeviceHandle device,
                                                    uint32_t camera, ZellVector ray);

/* ---- Mapped points ---- */

/* The record and its two arrays take one buffer. */
typedef struct ZellPointMapping {
  int64_t frame_id;
  int64_t timestamp;
  uint32_t point_count;
  ZellVector* points;
  uint32_t* ids; /* of the points, ascending */
  uint8_t reserved[12];
} ZellPointMapping;

/* The size of that buffer in bytes. Any thread. */
ZELL_API eZellResult ZellGetPointMappingSize(ZellConnectionHandle connection, uint64_t* size);

/* Fills the buffer of *size bytes and sets *size to what is needed, also when the result is eZellResult_BufferTooSmall.
   eZellResult_NotAvailable before the first eZellEventType_PointMappingChange. Any thread. */
ZELL_API eZellResult ZellGetPointMapping(ZellConnectionHandle connection, ZellPointMapping* mapping, uint64_t* size);

/* ---- Recordings of tracking frames ---- */

/* Recordings need no connection. One thread at a time uses a recording. */
typedef struct ZellRecordingImpl* ZellRecording;

/* Bits of a recording's mode: one of the first two, and any of the others. */
typedef enum eZellRecordingMode {
  ZellRecordingMode_Closed = 0, /* at the end, failed or closed */
  ZellRecordingMode_Read = 1,
  ZellRecordingMode_Write = 2, /* replaces an existing file */
  ZellRecordingMode_FlushEachWrite = 4,
  ZellRecordingMode_Gzip = 8 /* the file is compressed */
} eZellRecordingMode;

typedef struct ZellRecordingStatus {
  uint32_t mode;
} ZellRecordingStatus;

/* Opens the file. The new handle is the caller's to give to ZellRecordingClose. */
ZELL_API eZellResult ZellRecordingOpen(ZellRecording* recording, const char* path, uint32_t mode);

/* Closes the file and frees the handle, also when the result says that the last frames could not be written. The
   application's variable stays as it is. */
ZELL_API eZellResult ZellRecordingClose(ZellRecording* recording);

/* Tells the mode; ZellRecordingMode_Closed once a read or write has failed. */
ZELL_API eZellResult ZellRecordingGetStatus(ZellRecording recording, ZellRecordingStatus* status);

/* Appends a frame. bytes_written may be null. A failure closes the file. */
ZELL_API eZellResult ZellRecordingWrite(ZellRecording recording, const ZellTrackingEvent* frame,
                                        uint64_t* bytes_written);

/* The size in bytes of the buffer that the next frame needs. eZellResult_InternalError at the end of the file. */
ZELL_API eZellResult ZellRecordingReadSize(ZellRecording recording, uint64_t* size);

/* Reads the next frame into a buffer of `size` bytes: first the ZellTrackingEvent, then its hands. When the buffer is
   too small, the frame stays the next one. eZellResult_InternalError at the end of the file. */
ZELL_API eZellResult ZellRecordingRead(ZellRecording recording, ZellTrackingEvent* frame, uint64_t size);

/* ---- The server ---- */

typedef struct ZellServerStatusDevice {
  const char* serial;
  const char* type;
} ZellServerStatusDevice;

typedef struct ZellServerStatus {
  const char* server_version;
  uint32_t device_count;
  const ZellServerStatusDevice* devices;
} ZellServerStatus;

/* Asks the server for its version and devices, without a connection. Waits up to timeout_ms for each of two answers;
   eZellResult_Timeout when one doesn't come. When there is no server, eZellResult_NotAvailable says so after some
   seconds. The record belongs to the library and stays valid until ZellReleaseServerStatus. Any thread. */
ZELL_API eZellResult ZellGetServerStatus(uint32_t timeout_ms, ZellServerStatus** status);

/* Frees the record. Any thread. */
ZELL_API eZellResult ZellReleaseServerStatus(ZellServerStatus* status);

/* ---- Clocks ---- */

/* The clock of all times here: microseconds since the Unix epoch. Any thread. */
ZELL_API int64_t ZellGetNow(void);

/* Learns from pairs of simultaneous times how an application's own clock runs against another, for example ZellGetNow,
   and converts its times. One thread at a time uses a rebaser. */
typedef struct ZellClockRebaser* ZellClockRebaserHandle;

/* The new rebaser is the caller's to give to ZellDestroyClockRebaser. */
ZELL_API eZellResult ZellCreateClockRebaser(ZellClockRebaserHandle* rebaser);

/* Adds a pair. The last 32 count. */
ZELL_API eZellResult ZellUpdateRebase(ZellClockRebaserHandle rebaser, int64_t source_time, int64_t target_time);

/* Converts a time of the source clock. Before the first pair it takes nanoseconds for microseconds. */
ZELL_API eZellResult ZellRebaseClock(ZellClockRebaserHandle rebaser, int64_t source_time, int64_t* target_time);

/* Does nothing for null. */
ZELL_API void ZellDestroyClockRebaser(ZellClockRebaserHandle rebaser);

#pragma pack(pop)

#ifdef __cplusplus
}
#endif

#endif
