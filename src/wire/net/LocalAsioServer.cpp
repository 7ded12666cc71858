#include "wire/net/LocalAsioServer.h"

#include <filesystem>

namespace vek::net {

LocalAsioServer::LocalAsioServer(std::shared_ptr<AsioContext> context, std::string path, bool world_access)
    : AsioServer(std::move(context)), path_(std::move(path)), world_access_(world_access), endpoint_(path_) {}

void LocalAsioServer::listen() {
  remove_stale_file();
  bool bound = false;
  try {
    acceptor_.open(endpoint_.protocol());
    acceptor_.bind(endpoint_);
    bound = true;
    acceptor_.listen();
  } catch (...) {
    std::error_code ignored;
    acceptor_.close(ignored);
    if (bound) std::filesystem::remove(path_, ignored);
    throw;
  }
  std::error_code ignored;
  if (world_access_) std::filesystem::permissions(path_, std::filesystem::perms::all, ignored);
}

// After a crash the file is still there and would make every bind fail. A file that is no socket, or whose server
// answers, is left alone.
void LocalAsioServer::remove_stale_file() const {
  std::error_code error;
  if (std::filesystem::symlink_status(path_, error).type() != std::filesystem::file_type::socket) return;
  Protocol::socket probe(context_->ioContext(), endpoint_.protocol());
  probe.non_blocking(true);
  probe.connect(endpoint_, error);
  if (error == asio::error::connection_refused) std::filesystem::remove(path_, error);
}

void LocalAsioServer::closeAcceptor() {
  acceptor_.cancel();
  acceptor_.close();
  std::error_code ignored;
  std::filesystem::remove(path_, ignored);
}

}  // namespace vek::net
