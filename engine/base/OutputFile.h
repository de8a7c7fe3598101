#pragma once

#include <string>
#include <string_view>

// Files that a run was asked to leave behind, such as figures and pictures. The path may also name a device or a pipe.
namespace engine::OutputFile {

// Tries the path without changing what is there, so that a long run does not end in vain. Throws a std::runtime_error.
void ExpectWritable(const std::string& path);

// False, after an error in the log, when not all bytes have arrived.
bool Write(const std::string& path, std::string_view bytes);

}  // namespace engine::OutputFile
