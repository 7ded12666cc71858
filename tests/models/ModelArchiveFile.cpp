/*
 * Turns a map of files into the bytes of an archive, with one resource per file and the same
 * version and choice of encryption throughout, and turns text into bytes for such a map.
 */
#include "tests/models/ModelArchiveFile.h"

#include <sstream>

#include "foundation/packages/ZellResourceFile.h"
#include "foundation/serialization/OArchiveZellSerial.h"
#include "foundation/streams/StreamAdapters.h"
#include "tracking/model/ArchiveEntry.h"

namespace test_models {

std::string model_archive(const ModelFiles& files, bool encrypted) {
  ZellResourceFile package;
  for (const auto& [path, bytes] : files) {
    ZellResource resource;
    // The last slash splits the path: "metadata/model-info.json" gives the type "metadata" and the
    // name "model-info.json". Without a slash both would be the whole path.
    const size_t slash = path.rfind('/');
    resource.type = path.substr(0, slash);
    resource.name = path.substr(slash + 1);
    resource.version = SemVersion("1.0.0");
    resource.encryption = encrypted ? ZellResource::EncryptionAes256Cfb : ZellResource::EncryptionNone;
    resource.key = zell::ArchivePayloadKey();
    resource.source = std::make_shared<std::istringstream>(std::string(bytes.begin(), bytes.end()));
    package.resources.push_back(std::move(resource));
  }
  package.PrepareForWrite();
  std::ostringstream text;
  zell::OutputStreamAdapter stream(text);
  zell::OArchiveZellSerial(stream).write_root(zell::serializer_of<ZellResourceFile>(), &package);
  return text.str();
}

std::vector<uint8_t> bytes_of(const std::string& text) {
  return {text.begin(), text.end()};
}

}  // namespace test_models
