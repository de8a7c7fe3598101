/*
 * Keeps properties as a list of keys and values, and packs them for the wire. RoomTable and
 * RoomValue call each other: a table writes and reads its values, and a value may hold a table or
 * an array of more values. Reading hands a depth down through both, which ends the recursion for a
 * message that nests too far.
 */
#include "engine/relay/RoomValue.h"

#include "engine/net/Wire.h"

#include <algorithm>

namespace engine {

namespace {

constexpr int DeepestNesting = 8;

// Checks a count before anybody loops over it. Depths 0 to 7 pass, and 8 throws. Every item takes
// at least one byte, so with 10 bytes left a count of 11 can't be true.
size_t ReadCount(NetReader& in, int depth) {
    const uint64_t count = in.ReadVarint();
    if (depth >= DeepestNesting) throw BadMessage("a value is nested too deeply");
    if (count > in.Remaining()) throw BadMessage("a table is longer than its message");
    return count;
}

}  // namespace

void RoomTable::Set(Key key, RoomValue value) {
    const auto entry = std::ranges::find(entries_, key, &Entry::Name);
    if (entry != entries_.end()) entry->Value = std::move(value);
    else entries_.push_back({std::move(key), std::move(value)});
}

void RoomTable::Remove(const Key& key) {
    std::erase_if(entries_, [&](const Entry& entry) { return entry.Name == key; });
}

// An empty value removes its key: a=1, b=2 updated with b=empty, c=3 gives a=1, c=3.
void RoomTable::Update(const RoomTable& changed) {
    for (const auto& [name, value] : changed) value.As<std::monostate>() ? Remove(name) : Set(name, value);
}

const RoomValue* RoomTable::Find(const Key& key) const {
    const auto entry = std::ranges::find(entries_, key, &Entry::Name);
    return entry == entries_.end() ? nullptr : &entry->Value;
}

// The order counts: the same pairs, set in another order, make an unequal table.
bool operator==(const RoomTable& a, const RoomTable& b) { return a.entries_ == b.entries_; }

void RoomTable::WriteTo(NetWriter& out) const {
    out.WriteVarint(entries_.size());
    for (const Entry& entry : entries_) {
        const auto* number = std::get_if<int32_t>(&entry.Name);
        // Tells Read which kind of key follows: true for a number, false for a text.
        out.Write(number != nullptr);
        number ? out.Write(*number) : out.Write(std::get<std::string>(entry.Name));
        out.Write(entry.Value);
    }
}

// A key that comes twice does no harm: the first one counts.
void RoomTable::Read(NetReader& in, int depth) {
    entries_.clear();
    for (size_t rest = ReadCount(in, depth); rest > 0; --rest) {
        Entry& entry = entries_.emplace_back();
        if (in.Read<bool>()) entry.Name = in.Read<int32_t>();
        else entry.Name = in.Read<std::string>();
        entry.Value.Read(in, depth + 1);
    }
}

void RoomValue::WriteTo(NetWriter& out) const {
    // The type goes out as the variant's index, and the cases in Read use the same numbers.
    // Whoever reorders the variant's types must change those too. An empty value is this byte
    // alone.
    out.Write(static_cast<uint8_t>(index()));
    const auto write = [&](const auto& value) {
        using Kind = std::remove_cvref_t<decltype(value)>;
        if constexpr (std::is_same_v<Kind, RoomArray>) {
            out.WriteVarint(value.size());
            for (const RoomValue& item : value) out.Write(item);
        } else if constexpr (!std::is_same_v<Kind, std::monostate>) {
            out.Write(detail::Finite(value));
        }
    };
    std::visit(write, static_cast<const variant&>(*this));
}

void RoomValue::Read(NetReader& in, int depth) {
    switch (in.Read<uint8_t>()) {
        case 0:
            emplace<0>();
            break;
        case 1:
            emplace<1>(in.Read<bool>());
            break;
        case 2:
            emplace<2>(in.Read<int32_t>());
            break;
        case 3:
            emplace<3>(in.Read<float>());
            break;
        case 4:
            emplace<4>(in.Read<std::string>());
            break;
        case 5:
            emplace<5>(in.Read<Vec3>());
            break;
        case 6:
            emplace<6>(in.Read<Quat>());
            break;
        case 7:
            // The depth stays the same here, as RoomTable::Read adds the 1 for its values itself.
            // An array has no such method, so its loop adds it.
            emplace<7>().Read(in, depth);
            break;
        case 8: {
            RoomArray& items = emplace<8>();
            for (size_t rest = ReadCount(in, depth); rest > 0; --rest) items.emplace_back().Read(in, depth + 1);
            break;
        }
        default:
            throw BadMessage("a value has an unknown type");
    }
}

}  // namespace engine
