// Short names for the protocol's enumerations: PauseResumeAction is the type, PauseResumeActionScope::Pause a value and
// PauseResumeActionScope::PauseResumeAction_Name(value) its text.
#pragma once

#include "wire/protocol/Message.pb.h"

namespace zell::Message {

using MessageKind = MessageKindScope::MessageKind;
using RequestType = RequestTypeScope::RequestType;
using ResponseType = ResponseTypeScope::ResponseType;
using ResponseStatus = ResponseStatusScope::ResponseStatus;
using EventType = EventTypeScope::EventType;
using PolicyFlag = PolicyFlagScope::PolicyFlag;
using PauseResumeAction = PauseResumeActionScope::PauseResumeAction;
using ImagesStatus = ImagesStatusScope::ImagesStatus;
using FrameDropStage = FrameDropStageScope::FrameDropStage;
using ImuCapability = ImuCapabilityScope::ImuCapability;
using ClientCapability = ClientCapabilityScope::ClientCapability;
using CoordinateOrigin = CoordinateOriginScope::CoordinateOrigin;
using PipelineStatus = PipelineStatusScope::PipelineStatus;
using ImageVariant = ImageVariantScope::ImageVariant;
using PerformanceMode = PerformanceModeScope::PerformanceMode;
using PointableKind = PointableKindScope::PointableKind;
using TouchState = TouchStateScope::TouchState;
using GestureType = GestureTypeScope::GestureType;
using GestureState = GestureStateScope::GestureState;

}  // namespace zell::Message
