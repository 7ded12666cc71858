// The way from camera frames into a model's first stage.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "data/ImageFrame.h"
#include "tracking/evaluator/ImageCopy.h"
#include "tracking/evaluator/ModelStageEvaluator.h"

namespace zell {

// What a model takes as images.
struct ImageShape {
  int32_t width, height;  // of one camera
  int32_t channels;       // all images of one run
};

// Decides once, from the model, how the pixels travel. Borrows the stage; belongs to its evaluator.
class ImageInput {
 public:
  using Frames = std::vector<std::shared_ptr<const ImageFrame>>;

  // Binds and clears the image tensors. Throws std::runtime_error when the model can't take such images. A run takes one
  // frame, or several when `takes_frame_set`.
  ImageInput(ModelInputEvaluator& stage, TensorMap& tensors, ImageShape shape, bool is_only_stage,
             bool takes_frame_set);

  // Tells the model the images' size, where it asks for it.
  void write_shape();
  // Throws std::runtime_error when the frames don't fit the model.
  void write(const Frames& frames);

 private:
  using Images = std::vector<const uint8_t*>;
  enum class Way {
    Copied,       // into the one image tensor, each image a channel
    ReadStacked,  // the engine reads a frame's whole stack of images
    ReadSingly,   // the engine reads each camera's image
  };
  static Way way_into(const ModelInputEvaluator& stage, bool is_only_stage);

  void find_shape_tensor(const TensorMap& tensors);
  std::vector<int32_t> tensor_shape(int32_t channels) const;
  Images images_of(const ImageFrame& frame) const;
  size_t largest_readable(const Frames& frames) const;

  ModelInputEvaluator& stage_;
  const ImageShape shape_;
  const Way way_;
  const bool takes_frame_set_;
  ImageLayout layout_ = ImageLayout::NHWC;
  std::vector<std::shared_ptr<OwningTensor>> image_tensors_;
  std::shared_ptr<OwningTensor> shape_tensor_;  // empty when the model doesn't ask
};

}  // namespace zell
