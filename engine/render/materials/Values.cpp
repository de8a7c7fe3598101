/*
 * Turns the names of values into small indexes through one table that the whole process shares
 * under a lock, and gives ids and numbers a text form for fields. An id is saved as its name and a
 * NamedValue as a list of numbers, both through one adapter that converts the value and leaves
 * reading and writing to the field type of the converted form. The global values and the list of
 * bound values are kept here too.
 */
#include "engine/render/Values.h"

#include "engine/base/Peer.h"
#include "engine/render/materials/ValueFields.h"
#include "engine/scene/Misfit.h"

#include <map>
#include <mutex>

namespace engine {

namespace {

struct NameTable {
    std::mutex Lock;
    // In the order of StandardValue.
    std::vector<std::string> Names{"",         "_BaseColor",   "_EmissionColor", "_Glow", "_WheelTurn", "_Steering",
                                   "_Braking", "_PaneOpacity", "_MainTex",       "_Mode", "_DstBlend",  "_ALPHABLEND_ON"};
    std::map<std::string, size_t, std::less<>> Indexes;

    NameTable() {
        for (size_t i = 0; i < Names.size(); ++i) Indexes[Names[i]] = i;
        // Aliases lead to the index of _BaseColor and get no entry in Names, so an id made from
        // "_Color" gives back "_BaseColor" and is saved under that name.
        for (const char* alias : {"_Color", "Color_Main", "_MainColor"}) Indexes[alias] = Indexes["_BaseColor"];
    }
};

NameTable& Table() {
    static NameTable table;
    return table;
}

// A type whose text is that of another.
template <typename T, typename Written, Written (*Write)(const T&), std::optional<T> (*Read)(const Written&)>
class WrittenAs final : public FieldType {
public:
    // Text() is static, so it can be called here before the base class is constructed.
    explicit WrittenAs(std::string name) : FieldType(Text().What, std::move(name), Text().OneWord) {}

    void Save(const void* value, const void*, TextWriter& out) const override {
        const Written written = Write(*static_cast<const T*>(value));
        Text().Save(&written, nullptr, out);
    }
    // The target is written only after both the reading and the conversion succeed, so a failed
    // load leaves the old value in place.
    bool Load(void* value, TextReader& in) const override {
        Written written;
        if (!Text().Load(&written, in)) return false;
        const std::optional<T> read = Read(written);
        if (!read) return ReportMisfit(in, "this is not " + Name);
        *static_cast<T*>(value) = *read;
        return true;
    }
    bool Equal(const void* a, const void* b) const override { return *static_cast<const T*>(a) == *static_cast<const T*>(b); }
    void Assign(void* target, const void* source) const override { *static_cast<T*>(target) = *static_cast<const T*>(source); }

private:
    static const FieldType& Text() { return detail::FieldTypeOf<Written>(); }
};

std::string NameOf(const ValueId& id) { return id.Name(); }
std::optional<ValueId> IdOf(const std::string& name) { return name; }

std::vector<float> NumbersOf(const NamedValue& value) {
    std::vector<float> numbers;
    for (int i = 0; i < value.Count; ++i) numbers.push_back(value.Numbers[i]);
    return numbers;
}
// Stricter than the constructor, which clamps: a list of five numbers is refused here, not cut to
// four.
std::optional<NamedValue> ValueOf(const std::vector<float>& numbers) {
    if (numbers.empty() || numbers.size() > 4) return std::nullopt;
    return NamedValue(numbers);
}

}  // namespace

ValueId::ValueId(std::string_view name) {
    NameTable& table = Table();
    const std::lock_guard lock(table.Lock);
    auto found = table.Indexes.find(name);
    if (found == table.Indexes.end()) {
        // The size is the position that the next line fills, so it has to be read first. Names are
        // never removed, which keeps older ids valid.
        found = table.Indexes.emplace(name, table.Names.size()).first;
        table.Names.emplace_back(name);
    }
    index_ = static_cast<uint32_t>(found->second);
}

// Returns a copy, since another thread may add a name and move the strings once the lock is
// released.
std::string ValueId::Name() const {
    const std::lock_guard lock(Table().Lock);
    return Table().Names[index_];
}

NamedValue::NamedValue(std::span<const float> numbers) : Count(std::clamp(static_cast<int>(numbers.size()), 1, 4)) {
    for (size_t i = 0; i < std::min<size_t>(numbers.size(), 4); ++i) Numbers[static_cast<int>(i)] = numbers[i];
}

NamedValues& GlobalValues() {
    static PerPeer<NamedValues> values;
    return *values;
}

std::vector<const BoundValue*>& BoundValue::All() {
    static std::vector<const BoundValue*> all;
    return all;
}

const FieldType& detail::FieldTypeFor<ValueId>::Get() {
    static const WrittenAs<ValueId, std::string, NameOf, IdOf> type("name");
    return type;
}

const FieldType& detail::FieldTypeFor<NamedValue>::Get() {
    static const WrittenAs<NamedValue, std::vector<float>, NumbersOf, ValueOf> type("1 to 4 numbers");
    return type;
}

}  // namespace engine
