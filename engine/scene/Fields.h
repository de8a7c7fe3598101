#pragma once

#include "engine/scene/SceneObject.h"
#include "engine/scene/TypeInfo.h"

#include <limits>
#include <string>
#include <string_view>

namespace engine {

class TextReader;
class TextWriter;

// How values of one C++ type are stored, compared and listed. One exists for each type that some field has.
struct FieldType {
    std::string_view Name;  // "float", "list of PathNode", "LightState"
    void (*Save)(const void* value, TextWriter& out);
    // False when the text does not fit; the reader has then said so, and the value keeps what it was.
    bool (*Load)(void* value, TextReader& in);
    bool (*Equal)(const void* a, const void* b);
    void (*Assign)(void* target, const void* source);
    // References inside the value, so that copies of a tree point into themselves.
    void (*VisitReferences)(void* value, void (*visit)(void* reference, void* context), void* context);
};

// One field of a component, settings asset or record: the single description that loading, saving, range checks, menus
// and the generated documentation all read.
struct Field {
    std::string_view Name;
    const FieldType* Type = nullptr;
    uint32_t Offset = 0;
    double Min = -std::numeric_limits<double>::infinity();
    double Max = std::numeric_limits<double>::infinity();
    std::string_view Unit;
    std::string_view Help;
    std::string_view Label;        // instead of one made from the name
    std::string_view ShownWhen;    // a bool member; with a leading '!' when it must be false
    bool Hidden = false;           // stored, but not listed in menus
    void (*Changed)(void* owner) = nullptr;  // after a person or tool edited it
};

namespace detail {

template <typename T>
const FieldType& FieldTypeOf();  // FieldTypes.h

template <typename Owner>
struct BoolCall;

class FieldBuilder {
public:
    explicit FieldBuilder(Field& field) : field_(field) {}
    FieldBuilder& Range(double min, double max) { field_.Min = min, field_.Max = max; return *this; }
    FieldBuilder& Unit(std::string_view unit) { field_.Unit = unit; return *this; }
    FieldBuilder& Help(std::string_view text) { field_.Help = text; return *this; }
    FieldBuilder& Label(std::string_view text) { field_.Label = text; return *this; }
    FieldBuilder& ShowIf(std::string_view member) { field_.ShownWhen = member; return *this; }
    FieldBuilder& Hidden() { field_.Hidden = true; return *this; }
    // .OnChange<&CullConfig::ValidateMaxDistance>()
    template <auto Method>
    FieldBuilder& OnChange() {
        field_.Changed = [](void* owner) { Call(Method, owner); };
        return *this;
    }

private:
    template <typename Owner>
    static void Call(void (Owner::*method)(), void* owner) { (static_cast<Owner*>(owner)->*method)(); }
    Field& field_;
};

}  // namespace detail

// Collects the fields of T: field("maxHp", &HealthAuthoring::maxHp).Range(1, 1000);
template <typename T>
class FieldList {
public:
    explicit FieldList(TypeInfo& info) : info_(info) {}

    template <typename Owner, typename Value>
    detail::FieldBuilder operator()(std::string_view name, Value Owner::*member) {
        // The member's place in a T, also when a base declares it.
        alignas(T) static char space[sizeof(T)];
        T* probe = reinterpret_cast<T*>(space);
        const auto offset = reinterpret_cast<char*>(&(probe->*member)) - space;
        return Add(name, detail::FieldTypeOf<Value>(), static_cast<uint32_t>(offset));
    }
    // Takes over the fields of a described base type.
    template <typename B>
    void Base() { info_.Base = &TypeInfo::Of<B>(); }
    // Hooks of components with lower numbers run first; 0 unless said.
    void Order(int order) { info_.Order = order; }

private:
    detail::FieldBuilder Add(std::string_view name, const FieldType& type, uint32_t offset);
    TypeInfo& info_;
};

}  // namespace engine
