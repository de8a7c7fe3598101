/*
 * Tries a path before a run and writes the finished bytes after it, wording failures in both from
 * errno.
 */
#include "engine/base/OutputFile.h"

#include "engine/base/Log.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>

namespace engine::OutputFile {

namespace {

std::string Failure(const std::string& path, int error) {
    return fmt::format("{} cannot be written: {}", path, std::strerror(error));
}

}  // namespace

void ExpectWritable(const std::string& path) {
    // With an error code, a path that can't be examined counts as no directory instead of
    // throwing, and access gives the reason.
    std::error_code ignored;
    if (std::filesystem::is_directory(path, ignored)) throw std::runtime_error(Failure(path, EISDIR));
    if (access(path.c_str(), W_OK) == 0) return;
    // Only a missing file is tried by creating it. "x" refuses one that has appeared meanwhile, so
    // the removal below takes away just the empty file made here. After other errors, errno still
    // holds what access reported.
    std::FILE* fresh = errno == ENOENT ? std::fopen(path.c_str(), "wx") : nullptr;
    if (!fresh) throw std::runtime_error(Failure(path, errno));
    std::fclose(fresh);
    std::remove(path.c_str());
}

bool Write(const std::string& path, std::string_view bytes) {
    std::FILE* file = std::fopen(path.c_str(), "wb");
    const bool isWritten = file && std::fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size();
    // A full disk may show only when the file is closed.
    if (file && std::fclose(file) == 0 && isWritten) return true;
    Log::Error("{}", Failure(path, errno));
    return false;
}

}  // namespace engine::OutputFile
