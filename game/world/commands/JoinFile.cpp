/*
 * Turns a join file into JSON text and back. Read checks what Text writes, so that a caller gets
 * either a complete record or an exception.
 */
#include "game/world/commands/JoinFile.h"

#include "engine/base/Json.h"

#include <fstream>

namespace game {

std::string JoinFile::Text() const {
    const Json record = Json::Object({{"address", Address}, {"port", Port}, {"serverKey", ServerKey}, {"token", Token}});
    return record.Write(Json::Layout::Indented) + "\n";
}

JoinFile JoinFile::Read(const std::string& path) {
    std::ifstream file(path);
    // What the file doesn't fill stays spaces, which JSON allows after a value. A longer file is
    // cut off here.
    std::string text(4096, ' ');  // far more than any has
    file.read(text.data(), std::ssize(text));
    if (file.gcount() == 0) throw std::runtime_error(fmt::format("{} cannot be read", path));

    // Text that doesn't parse becomes an empty record, which then fails the check below.
    const Json record = Json::Parse(text).value_or(Json());
    const auto words = [&](std::string_view name) { return record[name].AsText().value_or(""); };
    const JoinFile read{words("address"), record["port"].AsInt().value_or(0), words("serverKey"), words("token")};
    if (read.Address.empty() || read.Port < 1 || read.Port > UINT16_MAX || read.ServerKey.empty() || read.Token.empty())
        throw std::runtime_error(fmt::format("{} is no join file. ./run server --accounts N writes them", path));
    return read;
}

}  // namespace game
