#include "client/session/PointMappingStore.h"

#include "client/clocks/TimestampCorrection.h"

namespace zell {
namespace {

// The points follow the record, and the ids follow them at a multiple of 16 bytes.
uint64_t IdsOffset(size_t point_count) {
  return (sizeof(ZellPointMapping) + point_count * sizeof(ZellVector) + 15) & ~uint64_t{15};
}

uint64_t MappingSize(size_t point_count) {
  return IdsOffset(point_count) + point_count * sizeof(uint32_t);
}

bool HasPoints(const Message::PointMapping& change) {
  return change.point_dimension() == 3 && change.point_format() == 1 &&
         change.point_coordinates_size() == int64_t{3} * change.point_ids_size();
}

}  // namespace

bool PointMappingStore::Update(const Message::PointMapping& change, const TimestampCorrection& clock,
                               ZellPointMappingChangeEvent& event) {
  const MutexLock lock(mutex_);
  for (const uint32_t id : change.removed_point_ids()) points_.erase(id);
  if (!HasPoints(change)) return false;
  for (int i = 0; i < change.point_ids_size(); ++i) {
    const float* point = change.point_coordinates().data() + 3 * i;
    points_[change.point_ids(i)] = {point[0], point[1], point[2]};
  }
  frame_id_ = static_cast<int64_t>(change.frame_id());
  timestamp_ = clock.Apply(change.timestamp());
  event = {frame_id_, timestamp_, static_cast<uint32_t>(points_.size())};
  return true;
}

eZellResult PointMappingStore::GetPointMappingSize(uint64_t* size) const {
  if (!size) return eZellResult_InvalidArgument;
  const MutexLock lock(mutex_);
  *size = MappingSize(points_.size());
  return eZellResult_Success;
}

eZellResult PointMappingStore::GetPointMapping(ZellPointMapping* mapping, uint64_t* size) const {
  if (!size) return eZellResult_InvalidArgument;
  const MutexLock lock(mutex_);
  if (frame_id_ == -1) return eZellResult_NotAvailable;
  const uint64_t capacity = *size;
  *size = MappingSize(points_.size());
  if (!mapping || capacity < *size) return eZellResult_BufferTooSmall;

  uint8_t* const record = reinterpret_cast<uint8_t*>(mapping);
  auto* point = reinterpret_cast<ZellVector*>(mapping + 1);
  auto* id = reinterpret_cast<uint32_t*>(record + IdsOffset(points_.size()));
  mapping->frame_id = frame_id_;
  mapping->timestamp = timestamp_;
  mapping->point_count = static_cast<uint32_t>(points_.size());
  mapping->points = point;
  mapping->ids = id;
  for (const auto& [point_id, position] : points_) {
    *point++ = position;
    *id++ = point_id;
  }
  return eZellResult_Success;
}

}  // namespace zell
