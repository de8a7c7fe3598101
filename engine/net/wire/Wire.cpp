/*
 * Turns values into the bytes of a message and back. The writer appends to a growing vector. The
 * reader keeps a view of what is left and cuts pieces off its front in ReadBytes, so fields have
 * to be read in the order they were written. Malformed input ends in BadMessage, and strings and
 * numbers from Source::Anybody are checked more strictly.
 */
#include "engine/net/Wire.h"

#include <cmath>

namespace engine {

namespace {

// Refuses overlong forms, surrogates and what lies beyond Unicode too.
bool IsUtf8(ByteView text) {
    constexpr uint32_t leastOfLength[] = {0, 0, 0x80, 0x800, 0x10000};
    for (size_t at = 0; at < text.size();) {
        const uint8_t lead = text[at++];
        // The leading ones tell the length: 0 for ASCII, 1 for a stray continuation byte, else the
        // bytes of the sequence. 0xE2 has three, and the mask 0x0F leaves 2 of it.
        const int length = std::countl_one(lead);
        if (length == 1 || length > 4) return false;
        uint32_t code = lead & (0x7F >> length);
        for (int i = 1; i < length; ++i) {
            if (at == text.size() || (text[at] & 0xC0) != 0x80) return false;
            code = code << 6 | (text[at++] & 0x3F);
        }
        if (code < leastOfLength[length] || code > 0x10FFFF || (code >= 0xD800 && code < 0xE000)) return false;
    }
    return true;
}

}  // namespace

void NetWriter::WriteBytes(ByteView bytes) {
    constexpr size_t Usual = 64;  // most messages need no second allocation
    if (bytes_.capacity() == 0) bytes_.reserve(Usual);
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
}

void NetWriter::WriteVarint(uint64_t value) {
    // Seven bits to a byte, the lowest first; a set top bit says that more follow. 300 becomes AC
    // 02.
    for (; value >= 0x80; value >>= 7) Put(static_cast<uint8_t>(value | 0x80));
    Put(static_cast<uint8_t>(value));
}

void NetWriter::WriteSized(ByteView bytes) {
    WriteVarint(bytes.size());
    WriteBytes(bytes);
}

void NetWriter::PutString(std::string_view text) {
    if (text.size() > LongestString) throw std::out_of_range("a string is too long to be sent");
    // One more than the length, since 0 stands for no string: an empty one has the prefix 1.
    Put(static_cast<uint16_t>(text.size() + 1));
    WriteBytes({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

ByteView NetReader::ReadBytes(size_t count) {
    if (count > rest_.size()) throw BadMessage("a message ends too early");
    return std::exchange(rest_, rest_.subspan(count)).first(count);
}

uint64_t NetReader::ReadVarint() {
    uint64_t value = 0;
    // Ten bytes hold 70 bits, enough for 64, so a tenth that still announces more is refused.
    for (int shift = 0; shift < 64; shift += 7) {
        const uint8_t byte = ReadBytes(1)[0];
        value |= uint64_t{byte & 0x7Fu} << shift;
        if (byte < 0x80) return value;
    }
    throw BadMessage("a number has no end");
}

void NetReader::ExpectEnd() const {
    if (!rest_.empty()) throw BadMessage("a message is longer than its fields");
}

bool NetReader::GetBool() {
    const auto byte = Read<uint8_t>();
    if (byte > 1) throw BadMessage("a bool is neither 0 nor 1");
    return byte == 1;
}

std::optional<std::string> NetReader::GetString() {
    const size_t prefix = Read<uint16_t>();
    if (prefix == 0) return std::nullopt;
    if (prefix - 1 > NetWriter::LongestString) throw BadMessage("a string is too long");
    const ByteView text = ReadBytes(prefix - 1);
    if (source_ == Source::Anybody && !IsUtf8(text)) throw BadMessage("a string is not UTF-8");
    return std::string(text.begin(), text.end());
}

std::optional<size_t> NetReader::GetCount() {
    const auto count = Read<int32_t>();
    if (count == -1) return std::nullopt;
    // Each element has to take at least a byte: with 3 bytes left, a count of 4 is refused before
    // a caller makes room for it.
    if (count < 0 || static_cast<size_t>(count) > rest_.size()) throw BadMessage("an array is longer than its message");
    return count;
}

void NetReader::ExpectFinite(double number) const {
    if (source_ == Source::Anybody && !std::isfinite(number)) throw BadMessage("a number is not finite");
}

}  // namespace engine
