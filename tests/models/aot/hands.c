/* The model that tests/models/HandModel.h describes. A library is its first stage, which makes "features", its second,
 * which takes them, or both in one. The weights are the record of two dark images. */
#include <string.h>

#include "tests/models/aot/TestModel.h"

TestModel test_model = {.mark = TEST_MODEL_MARK};

/* Also the layout of the "features" tensor: six floats, 24 bytes, copied whole. Two separate
   stages must agree on it. */
typedef struct Features {
  float brightness[2]; /* of each camera's image */
  float runs, calibration, init_threshold, kill_threshold;
} Features;

static float value_or(const float* input, float otherwise) {
  /* An unbound input is null and takes the fallback. */
  return input ? *input : otherwise;
}

/* The thresholds fall back on the values that the weights hold in the same slots that make_hands
   writes, 95 and 181. */
static Features summarise(const void* const* inputs) {
  Features features = {{0, 0},
                       value_or(inputs[1], 0),
                       value_or(inputs[2], 0),
                       value_or(inputs[3], test_model.weights[95]),
                       value_or(inputs[4], test_model.weights[181])};
  const uint8_t* pixel = inputs[0];
  /* Input 0 holds both images, one behind the other, hence the half: 200 elements are 100 pixels
     for each camera. */
  const size_t count = element_count(&test_model.inputs[0]) / 2;
  for (int camera = 0; camera < 2; ++camera) {
    uint64_t sum = 0;
    for (size_t i = 0; i < count; ++i) sum += *pixel++;
    features.brightness[camera] = (float)sum / (float)count;
  }
  return features;
}

static void make_hands(const Features* features, void* const* outputs) {
  float* record = outputs[0];
  /* The weights fill the whole record first; the lines below then replace single slots, so they
     must come after it. */
  memcpy(record, test_model.weights, sizeof test_model.weights);
  record[4] = features->runs;
  record[9] = features->calibration;
  record[95] = features->init_threshold;
  record[181] = features->kill_threshold;
  *(float*)outputs[1] = features->runs + 1;
  for (int camera = 0; camera < 2; ++camera) {
    const float brightness = features->brightness[camera];
    /* The first camera's joints start at 10, the second's at 96. */
    float *joints = record + (camera ? 96 : 10), *patch = outputs[2 + camera], *gestures = outputs[4 + camera];
    /* Moves every third value, 28 in all. A brightness of 200 adds 0.2. */
    for (int x = 0; x < 84; x += 3) joints[x] += brightness / 1000;
    /* A brightness of 204 is 0.8; with a threshold of 0.5 the score is 0.3. Below the threshold it
       is held at 0. */
    const float score = brightness / 255 - features->init_threshold;
    record[182 + camera] = score > 0 ? score : 0;
    for (int i = 0; i < 16; ++i) patch[i] = brightness;
    gestures[0] = 128;
    gestures[1] = brightness;
  }
}

int32_t run_test_model(const void* const* inputs, void* const* outputs) {
  const char* features_class = "features";
  Features features;
  /* The class of the first input decides whether the first stage is skipped, that of the first
     output whether the second is. With neither named "features", both stages run. */
  if (strcmp(test_model.inputs[0].tensor_class, features_class) == 0)
    memcpy(&features, inputs[0], sizeof features);
  else
    features = summarise(inputs);
  if (strcmp(test_model.outputs[0].tensor_class, features_class) == 0)
    memcpy(outputs[0], &features, sizeof features);
  else
    make_hands(&features, outputs);
  /* Only a first image that is white throughout averages exactly 255. The outputs are already
     written by then. */
  return features.brightness[0] == 255 ? status_of("white image") : 0;
}
