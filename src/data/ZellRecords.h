/* The records in which hands, motion samples and poses travel as plain memory, in the server and in applications.
   Valid C. Little-endian, without padding; fields are aligned to 4 bytes, so copy an 8-byte
   field before passing it by reference. */
#ifndef ZELL_RECORDS_H
#define ZELL_RECORDS_H

#include <stdint.h>

#pragma pack(push, 4)

typedef struct ZellVector {
  float x, y, z;
} ZellVector;

typedef struct ZellQuaternion {
  float x, y, z, w;
} ZellQuaternion;

typedef struct ZellBone {
  ZellVector start;
  ZellVector end;
  float width;
  ZellQuaternion rotation;
} ZellBone;

typedef struct ZellDigit {
  uint32_t digit_index; /* 0 is the thumb */
  ZellBone bones[4];    /* from the palm to the tip; each starts where the one before it ends */
  uint32_t flag;        /* 1 when the digit is extended */
} ZellDigit;

typedef struct ZellPalm {
  ZellVector position;
  ZellVector filtered_position;
  ZellVector velocity;
  ZellVector normal; /* unit vector */
  float width;
  ZellVector direction; /* unit vector */
  ZellQuaternion orientation;
} ZellPalm;

typedef struct ZellHand {
  uint32_t id;
  uint32_t flags;
  uint32_t type;         /* 0 left, 1 right */
  float confidence;      /* 0 to 1 */
  uint64_t tracked_time; /* microseconds */
  float distance;        /* between the pinching fingertips */
  float angle;           /* of the curled fingers, radians */
  float ratio_1;         /* strength of the pinch, 0 to 1 */
  float ratio_2;         /* strength of the grip, 0 to 1 */
  ZellPalm palm;
  ZellDigit digits[5];
  ZellBone arm;
} ZellHand;

typedef struct ZellFrameStatistics {
  float values[3];
} ZellFrameStatistics;

typedef struct ZellTrackingEvent {
  ZellFrameStatistics* statistics; /* may be null */
  int64_t frame_id;
  int64_t timestamp; /* microseconds */
  int64_t tracking_frame_id;
  uint32_t hand_count;
  ZellHand* hands;
  float frame_rate; /* frames per second */
} ZellTrackingEvent;

typedef struct ZellIMUEvent {
  int64_t timestamp; /* microseconds */
  int64_t timestamp_2;
  uint32_t flags; /* which values are there: 1 accelerometer, 2 gyroscope, 4 temperature */
  ZellVector accelerometer;
  ZellVector gyroscope;
  float temperature;
} ZellIMUEvent;

typedef struct ZellHeadPoseEvent {
  int64_t time;
  ZellVector position;
  ZellQuaternion orientation;
  ZellVector vector_4;
  ZellVector vector_5;
} ZellHeadPoseEvent;

typedef struct ZellFiducialPoseEvent {
  uint32_t id;
  uint8_t reserved[12];
  int64_t time;
  float value;
  ZellVector translation;
  ZellQuaternion rotation;
} ZellFiducialPoseEvent;

#pragma pack(pop)

#endif
