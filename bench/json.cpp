// Reading and writing JSON beside rapidjson, on a settings file and on a list of numbers.
#include <benchmark/benchmark.h>
#include <rapidjson/document.h>
#include <rapidjson/prettywriter.h>
#include <rapidjson/stringbuffer.h>

#include <random>
#include <sstream>

#include "foundation/json/JsonValue.h"

namespace {

using zell::JsonValue;

// Compares parsing and writing by JsonValue with rapidjson on two documents made in memory. The
// reading cases turn a document into text before the timing and parse that text anew each turn,
// while the writing cases serialise a value that is kept. All of them report the bytes of JSON
// text handled, so the rates can be set side by side.
JsonValue make_settings() {
  JsonValue::Hash cameras;
  for (int i = 0; i < 500; ++i) {
    // Gives the distinct keys LP100000 to LP100499, all of the same length.
    cameras["LP" + std::to_string(100'000 + i)] =
        JsonValue::Hash{{"camera_orientation", "fixed-normal"}, {"grey_level", i},
                        {"lower_mask_fraction", 0.25},          {"path", "/var/lib/cameras/recording"},
                        {"tracking_mode", "Desktop"},           {"enabled", true}};
  }
  return JsonValue::Hash{{"cameras", std::move(cameras)}};
}

JsonValue make_numbers() {
  // The fixed seed repeats the same numbers in each run, so that results from different runs can
  // be compared.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> distribution(-10, 10);
  JsonValue::Array numbers;
  for (int i = 0; i < 10'000; ++i) numbers.push_back(distribution(random));
  return numbers;
}

// Both documents are built on the first call and then shared. The index isn't checked: only 0 and
// 1 are valid.
const JsonValue& document(int64_t index) {
  static const JsonValue documents[] = {make_settings(), make_numbers()};
  return documents[index];
}

void count_bytes(benchmark::State& state, size_t size) {
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
}

void ReadText(benchmark::State& state) {
  const std::string text = document(state.range(0)).ToString();
  for (auto _ : state) {
    // A new value each turn, so its destruction is timed along with the parsing.
    JsonValue value;
    benchmark::DoNotOptimize(JsonValue::Parse(text, value));
  }
  count_bytes(state, text.size());
}

void ReadStream(benchmark::State& state) {
  const std::string text = document(state.range(0)).ToString();
  for (auto _ : state) {
    // The stream copies the text, and that copy is part of the time.
    std::istringstream stream(text);
    JsonValue value;
    JsonValue::Read(stream, value);
  }
  count_bytes(state, text.size());
}

void ReadWithRapidjson(benchmark::State& state) {
  const std::string text = document(state.range(0)).ToString();
  for (auto _ : state) {
    rapidjson::Document value;
    // With this flag rapidjson rounds each double correctly. Its default conversion is faster but
    // can be off in the last digits, which would make the comparison uneven for the list of
    // numbers.
    benchmark::DoNotOptimize(value.Parse<rapidjson::kParseFullPrecisionFlag>(text.data(), text.size()).HasParseError());
  }
  count_bytes(state, text.size());
}

void WriteText(benchmark::State& state) {
  const JsonValue& value = document(state.range(0));
  for (auto _ : state) benchmark::DoNotOptimize(value.ToString());
  // Writes the text once more after the timing, just to learn its length.
  count_bytes(state, value.ToString().size());
}

void WriteWithRapidjson(benchmark::State& state) {
  rapidjson::Document value;
  // Goes through the text of JsonValue, so that both writers get the same document.
  value.Parse(document(state.range(0)).ToString().c_str());
  size_t size = 0;
  for (auto _ : state) {
    // A new buffer each turn, as ToString also has to produce a new string each time.
    rapidjson::StringBuffer buffer;
    rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
    value.Accept(writer);
    // Kept outside the loop because the buffer is gone by the time the bytes are counted.
    size = buffer.GetSize();
  }
  count_bytes(state, size);
}

// Argument 0 is the settings file, 1 the list of numbers.
BENCHMARK(ReadText)->DenseRange(0, 1);
BENCHMARK(ReadStream)->DenseRange(0, 1);
BENCHMARK(ReadWithRapidjson)->DenseRange(0, 1);
BENCHMARK(WriteText)->DenseRange(0, 1);
BENCHMARK(WriteWithRapidjson)->DenseRange(0, 1);

}  // namespace
