#include "tracking/evaluator/ImageInput.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <string>

#include "foundation/log/Logger.h"
#include "foundation/metrics/ScopeProfiler.h"

namespace zell {

namespace {

ImageLayout layout_of(const std::string& format) {
  if (format.find("nhwc") != std::string::npos) return ImageLayout::NHWC;
  if (format.find("nchw") != std::string::npos) return ImageLayout::NCHW;
  throw std::runtime_error("Unsupported image tensor format: " + format);
}

}  // namespace

ImageInput::Way ImageInput::way_into(const ModelInputEvaluator& stage, bool is_only_stage) {
  if (stage.inputImageMode() >= 2) return Way::ReadSingly;
  return stage.is_aot() && is_only_stage ? Way::ReadStacked : Way::Copied;
}

ImageInput::ImageInput(ModelInputEvaluator& stage, TensorMap& tensors, ImageShape shape, bool is_only_stage,
                       bool takes_frame_set)
    : stage_(stage), shape_(shape), way_(way_into(stage, is_only_stage)), takes_frame_set_(takes_frame_set) {
  const auto descriptions = stage.GetInputTensorInfo("input_image");
  const std::string& format = descriptions.front().format;
  for (const TensorDescription& description : descriptions)
    if (description.format != format) throw std::runtime_error("Mismatch between format of input image tensors");
  ZELL_LOG(console, debug, "Input format is: {}", format);
  layout_ = layout_of(format);

  if (format.find("var") != std::string::npos)
    stage.reshapeTensor(make_unique_identifier(descriptions.front()),
                        tensor_shape(way_ == Way::Copied ? shape.channels : 2));
  for (const TensorDescription& description : descriptions) {
    const std::string identifier = make_unique_identifier(description);
    const Tensor& tensor = image_tensors_.emplace_back(tensors.at(identifier))->tensor;
    if (tensor.data) std::memset(tensor.data, 0, tensor.byte_size());
    ZELL_LOG(console, debug, "Set {} tensor. Image tensor: {}", description.name, identifier);
  }
  if (way_ == Way::Copied &&
      image_tensors_.front()->tensor.element_count < size_t(shape.width) * shape.height * shape.channels)
    throw std::runtime_error("The camera images don't fit the model's image tensor");
  find_shape_tensor(tensors);
}

std::vector<int32_t> ImageInput::tensor_shape(int32_t channels) const {
  if (layout_ == ImageLayout::NHWC) return {1, shape_.height, shape_.width, channels};
  return {1, channels, shape_.height, shape_.width};
}

void ImageInput::find_shape_tensor(const TensorMap& tensors) {
  const ITensorMetadata& metadata = stage_.metadata();
  const auto shapes = metadata.GetTensors("image_input_shape", TensorDirection::Input);
  if (shapes.size() > 1) ZELL_LOG(console, warning, "Multiple tensors matching class {}!", "image_input_shape");
  auto found = shapes.empty() ? tensors.end() : tensors.find(make_unique_identifier(shapes[0]));
  if (found == tensors.end()) {
    found = tensors.find(metadata.GetUniqueIdentifier("image_input_shape_2"));
    if (found == tensors.end()) {
      ZELL_LOG(console, debug, "Model doesn't have a input shape tensor");
      return;
    }
    ZELL_LOG(console, warning, "Using an out-of-date model, got image input tensor by name");
  }
  shape_tensor_ = found->second;
}

void ImageInput::write_shape() {
  if (!shape_tensor_) return;
  const std::vector<int32_t> shape = tensor_shape(shape_.channels);
  for (size_t i = 0; i < shape.size(); ++i) shape_tensor_->tensor.set_element(i, shape[i]);
}

ImageInput::Images ImageInput::images_of(const ImageFrame& frame) const {
  const int32_t count = frame.image_count();
  if (count == 0 || frame.width() != shape_.width || frame.height() != shape_.height * count)
    throw std::runtime_error("The frame's size is not that of the model");
  const auto images = frame.camera_images();
  return {images.begin(), way_ == Way::ReadStacked ? images.begin() + 1 : images.end()};
}

// How many pixels an engine may read from each pointer.
size_t ImageInput::largest_readable(const Frames& frames) const {
  const size_t camera_pixels = static_cast<size_t>(shape_.width) * shape_.height;
  return way_ == Way::ReadStacked ? camera_pixels * frames[0]->image_count() : camera_pixels;
}

void ImageInput::write(const Frames& frames) {
  const ProfiledScope scope("inputPreProcessedImage");
  const bool takes_all = way_ == Way::ReadSingly || (way_ == Way::Copied && takes_frame_set_);
  Images images;
  for (size_t i = 0; i < (takes_all ? frames.size() : 1); ++i) {
    const Images of_frame = images_of(*frames.at(i));
    images.insert(images.end(), of_frame.begin(), of_frame.end());
  }

  if (way_ == Way::Copied) {
    if (images.size() < static_cast<size_t>(shape_.channels))
      throw std::runtime_error("Too few camera images for the model");
    images.resize(shape_.channels);
    const ProfiledScope copying("write_image_to_tensor");
    copy_images(images, static_cast<size_t>(shape_.width) * shape_.height, layout_, image_tensors_.front()->tensor);
    return;
  }
  const size_t readable = largest_readable(frames);
  if (std::any_of(image_tensors_.begin(), image_tensors_.end(),
                  [=](const auto& tensor) { return tensor->tensor.element_count > readable; }))
    throw std::runtime_error("Too few camera images for the model");
  stage_.setInputImages(images);
}

}  // namespace zell
