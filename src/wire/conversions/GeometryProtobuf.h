// Points, rotations and rigid transforms as the protocol carries them. An absent message reads as zeros.
#pragma once

#include "data/Matrix4f.h"
#include "data/ZellRecords.h"
#include "wire/protocol/Enumerations.h"

void Vector_ToPB(zell::Message::Vector& message, const ZellVector& vector);
ZellVector Vector_FromPB(const zell::Message::Vector& message);

void Quaternion_ToPB(zell::Message::Vector& message, const ZellQuaternion& quaternion);
ZellQuaternion Quaternion_FromPB(const zell::Message::Vector& message);

// A rotation that travels as its matrix. A mirrored matrix comes back as that with its first column negated.
void Rotation_ToPB(zell::Message::MatrixD& message, const ZellQuaternion& rotation);
ZellQuaternion Rotation_FromPB(const zell::Message::MatrixD& message);

// Nothing but the upper three rows travels.
void TransformToPB(zell::Message::Vector& translation, zell::Message::MatrixD& rotation,
                   const zell::Matrix4f& transform);
zell::Matrix4f TransformFromPB(const zell::Message::Vector& translation, const zell::Message::MatrixD& rotation);
