/*
 * Keeps the list of described types and turns described values into text lines and back. Register
 * only notes a type with its describe function; the fields are gathered later, on the first
 * Resolve or All, so types may be registered in any order. Names are looked up in a sorted copy of
 * the list, which All makes again after new registrations. SaveFields and LoadFields walk the
 * fields of a type and leave the text of each value to its field type: one writes what differs
 * from a basis, the other matches lines to fields by name.
 */
#include "engine/scene/TypeInfo.h"

#include "engine/base/InWords.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/fields/Documentation.h"
#include "engine/scene/files/Content.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <cstdlib>
#include <mutex>
#include <ranges>

namespace engine {

struct TypeInfo::Inside {
    void (*Describe)(TypeInfo&) = nullptr;  // null once it ran
    std::vector<Field> Fields;
    std::atomic<void*> Default = nullptr;
};

namespace {

struct Registry {
    std::vector<TypeInfo*> Types;
    std::vector<const TypeInfo*> Sorted;  // made anew when types came
};
Registry& TheRegistry() {
    static auto& registry = *new Registry;
    return registry;
}

void Describe(TypeInfo& info) {
    // The pointer is cleared before the call, so a type whose description leads back to itself
    // through Resolve ends here instead of recursing.
    if (info.Private->Describe) std::exchange(info.Private->Describe, nullptr)(info);
}

}  // namespace

// Empty until Resolve or All has described the type.
std::span<const Field> TypeInfo::Fields() const { return Private->Fields; }

const Field* TypeInfo::FindField(std::string_view name) const {
    const auto field = std::ranges::find(Private->Fields, name, &Field::Name);
    return field == Private->Fields.end() ? nullptr : &*field;
}

// Scenes are written on all threads, which ask for it first, and objects must be made one at a time.
const void* TypeInfo::Default() const {
    static std::recursive_mutex making;  // one may ask for that of its parts
    if (Private->Default || !Create) return Private->Default;
    const std::lock_guard lock(making);
    // Looked at again under the lock, since another thread may have made it while this one waited.
    if (!Private->Default) Private->Default = Create();
    return Private->Default;
}

std::span<const TypeInfo* const> TypeInfo::All() {
    Registry& registry = TheRegistry();
    // Empty means that Register has cleared it. There is no lock here, so the first call has to
    // come before several threads ask.
    if (registry.Sorted.empty()) {
        for (TypeInfo* info : registry.Types) Describe(*info);
        registry.Sorted.assign(registry.Types.begin(), registry.Types.end());
        // TypesCalled searches this list by Name with equal_range, which needs Name as the first
        // key. FullName gives types of the same name a steady order.
        std::ranges::sort(registry.Sorted, {}, [](const TypeInfo* info) { return std::pair(info->Name, info->FullName); });
    }
    return registry.Sorted;
}

// Accepts the name with any number of whole namespaces in front. For engine::Lamp, "Lamp" leaves
// out "engine::" and fits; "ine::Lamp" leaves out "eng" and does not.
bool TypeInfo::IsCalled(std::string_view name) const {
    if (name.size() < Name.size() || !FullName.ends_with(name)) return false;
    const std::string_view leftOut = FullName.substr(0, FullName.size() - name.size());
    return leftOut.empty() || leftOut.ends_with("::");
}

// With both a::Lamp and b::Lamp, Find("Lamp") is null, so each is written by its full name.
std::string_view TypeInfo::NameInContent() const { return Find(Name) ? Name : FullName; }

// Content never names records, so they do not make a name ambiguous.
static auto TypesCalled(std::string_view name) {
    // The result is lazy and holds only a view of the name, so the text behind it must outlive the
    // range.
    return std::ranges::equal_range(TypeInfo::All(), ShortName(name), {}, &TypeInfo::Name) |
           std::views::filter(
               [name](const TypeInfo* type) { return type->What != TypeInfo::Category::Record && type->IsCalled(name); });
}

std::vector<const TypeInfo*> TypeInfo::FindAll(std::string_view name) {
    auto types = TypesCalled(name);
    return {types.begin(), types.end()};
}

const TypeInfo* TypeInfo::Find(std::string_view name) {
    auto types = TypesCalled(name);
    return std::ranges::distance(types) == 1 ? types.front() : nullptr;
}

namespace detail {

void Register(TypeInfo& info, void (*describe)(TypeInfo&)) {
    info.Private = new TypeInfo::Inside{describe};
    TheRegistry().Types.push_back(&info);
    TheRegistry().Sorted.clear();
}

const TypeInfo& Resolve(const TypeInfo* info, std::string_view fullName) {
    if (!info) {
        Log::Error("{} is used like a described type, but no .cpp says COMPONENT, ASSET or RECORD({})", fullName,
                   ShortName(fullName));
        std::abort();
    }
    Describe(const_cast<TypeInfo&>(*info));
    return *info;
}

// The field sits in a vector: the reference holds only until the next AddField or AddBase on this
// type.
Field& AddField(TypeInfo& info, std::string_view name, const FieldType& type, std::ptrdiff_t offset) {
    Field field;
    field.Name = name;
    field.Type = &type;
    field.Offset = static_cast<int32_t>(offset);
    return info.Private->Fields.emplace_back(field);
}

void SetMeasure(Field& field, Measure measure) {
    // Indexed by the value of Measure, so the order here must be that of the enum.
    constexpr std::string_view units[] = {"km/h", "degrees", "m"};
    assert(field.Type == &NumbersType(NumberKind::Float, 1));
    field.Type = &MeasuredType(measure);
    field.Unit = units[static_cast<size_t>(measure)];
}

void AddBase(TypeInfo& info, const TypeInfo& base, std::ptrdiff_t offset) {
    info.Base = &base;
    // These three are taken over only where the type has none of its own.
    if (!info.Order) info.Order = base.Order;
    if (!info.Inject) info.Inject = base.Inject;
    if (!info.MakeParts) info.MakeParts = base.MakeParts;
    auto& fields = info.Private->Fields;
    // Inherited fields go in front and are copied now, so the base must be described already.
    // Offsets become those in the derived object: a field at 8 in a base that lies at 16 ends up
    // at 24.
    const auto inherited = fields.insert(fields.begin(), base.Fields().begin(), base.Fields().end());
    for (auto field = inherited; field != inherited + static_cast<std::ptrdiff_t>(base.Fields().size()); ++field) {
        field->Offset += static_cast<int32_t>(offset);
    }
}

}  // namespace detail

// "maxCarSpeed" -> "Max car speed"
std::string Field::Title() const { return Label.empty() ? InWords(Name) : std::string(Label); }

bool Field::IsShown(const TypeInfo& type, const void* owner) const {
    if (Condition && !Condition(owner)) return false;
    // "!Foggy" looks for the bool Foggy and shows this field while it is false. A name that fits
    // no field, or one that is not a bool, hides nothing.
    const bool inverted = ShownWhen.starts_with('!');
    const Field* condition = type.FindField(ShownWhen.substr(inverted));
    return !Hidden && (!condition || condition->Type->What != FieldType::Kind::Bool ||
                       *static_cast<const bool*>(condition->In(owner)) != inverted);
}

void SaveFields(const TypeInfo& type, const void* value, const void* basis, TextWriter& out) {
    // A type without Create has no default either; then basis stays null and every field is
    // written.
    if (!basis) basis = type.Default();
    for (const Field& field : type.Fields()) {
        if (basis && field.Type->Equal(field.In(value), field.In(basis))) continue;
        out.Line(field.Name);
        field.Type->Save(field.In(value), basis ? field.In(basis) : nullptr, out);
    }
}

// But for capitals.
static bool IsAlike(std::string_view one, std::string_view other) {
    // Taken as unsigned, because tolower is undefined for negative values and char may be signed.
    const auto small = [](unsigned char letter) { return std::tolower(letter); };
    return std::ranges::equal(one, other, {}, small, small);
}

void LoadFields(const TypeInfo& type, void* value, TextReader& in) {
    const auto fields = type.Fields();
    size_t next = 0;  // fields mostly come in their order
    for (auto lines = in.Below(); in.Next(lines);) {
        in.Field = {};
        const std::string_view name = in.Word();
        while (next < fields.size() && fields[next].Name != name) ++next;
        // The search went only forward from the last match, so look through all fields once more.
        // With fields a, b, c and lines a, c, b, the line b runs from 2 to the end and is then
        // found at 1. A repeated name matches at once, as next stays on its field.
        if (next == fields.size()) {
            next = static_cast<size_t>(std::ranges::find(fields, name, &Field::Name) - fields.begin());
        }
        if (next == fields.size()) {
            const auto alike = std::ranges::find_if(fields, [&](const Field& field) { return IsAlike(field.Name, name); });
            const std::string hint = alike == fields.end() ? "" : fmt::format(". It is written '{}'", alike->Name);
            in.Report("{} has no field '{}'{}", type.Name, name.substr(0, 40), hint);
            continue;
        }
        const Field& field = fields[next];
        // Noted before Load moves the reader on, so that a report about the range points to the
        // line of the field.
        const int line = in.Line();
        in.Field = field.Name;
        if (!field.Type->Load(field.In(value), in)) continue;
        if (field.HasRange() && field.Type->Clamp(field.In(value), field.Min, field.Max)) {
            // Set again, since a LoadFields for a nested value on the same reader would have
            // cleared it.
            in.Field = field.Name;
            // These need names of their own: make_format_args keeps references to them.
            const std::string min = LimitInWords(field.Min), max = LimitInWords(field.Max);
            in.ReportAt(line, "outside {} to {}, brought to the nearer end", fmt::make_format_args(min, max));
        }
    }
    in.Field = {};
}

}  // namespace engine
