#pragma once

#include "engine/scene/SceneObject.h"
#include "engine/scene/TypeInfo.h"

#include <bit>
#include <cstddef>
#include <functional>
#include <limits>
#include <span>
#include <string>
#include <string_view>

namespace engine {

class SettingsAsset;
class TextReader;
class TextWriter;

// Is called for each reference inside a value; its result replaces the reference.
using ReferenceMap = std::function<Object*(Object* target)>;

// How values of one C++ type are stored, compared, copied and listed. One exists for each type that some field has.
class FieldType {
public:
    enum class Kind : uint8_t { Bool, Integer, Enum, Real, Text, Color, Curve, Reference, List, Optional, Record, Dictionary };

    FieldType(Kind kind, std::string name, bool oneWord = false) : What(kind), Name(std::move(name)), OneWord(oneWord) {}
    virtual ~FieldType() = default;
    FieldType(const FieldType&) = delete;

    const Kind What;
    const std::string Name;  // for people: "float", "list of PathNode"
    const bool OneWord;      // its text never has several words, so that a list of it fits a line

    // `basis` is the value that loading will start from; what equals it inside a record is left out.
    virtual void Save(const void* value, const void* basis, TextWriter& out) const = 0;
    // False when the text does not fit; the reader has then said so, and the value is as it was or partly read.
    virtual bool Load(void* value, TextReader& in) const = 0;
    virtual bool Equal(const void* a, const void* b) const = 0;
    virtual void Assign(void* target, const void* source) const = 0;
    virtual bool IsNull(const void*) const { return false; }  // an empty reference
    virtual bool HasReferences() const { return false; }
    virtual void MapReferences(void*, const ReferenceMap&) const {}
    // Brings numbers into the range. True when one was outside.
    virtual bool Clamp(void*, double, double) const { return false; }
    // Names of an enumeration's values, by number from 0; empty for values without a name.
    virtual std::span<const std::string_view> Choices() const { return {}; }
};

// One field of a component, settings asset or record: the single description that loading, saving, range checks, menus
// and the generated documentation all read.
struct Field {
    std::string_view Name;
    const FieldType* Type = nullptr;
    int32_t Offset = 0;  // from the owner's pointer, see TypeInfo
    double Min = -std::numeric_limits<double>::infinity();
    double Max = std::numeric_limits<double>::infinity();
    std::string_view Unit;
    std::string_view Help;
    std::string_view Label;                            // instead of one made from the name
    std::string_view ShownWhen;                        // a bool member; with a leading '!' when it must be false
    std::function<bool(const void* owner)> Condition;  // or a function that says so
    bool Hidden = false;                               // stored, but not listed in menus
    void (*Changed)(void* owner) = nullptr;            // after a person or tool edited it

    void* In(void* owner) const { return static_cast<char*>(owner) + Offset; }
    const void* In(const void* owner) const { return static_cast<const char*>(owner) + Offset; }
    // For menus: "Max speed", and whether the owner's other fields let it be seen.
    std::string Title() const;
    bool IsShown(const TypeInfo& type, const void* owner) const;
    bool HasRange() const {
        return Min != -std::numeric_limits<double>::infinity() || Max != std::numeric_limits<double>::infinity();
    }
};

// The unit in which content and menus show a float that code keeps in another unit.
enum class Measure : uint8_t {
    KmPerHour,  // kept in metres a second
    Degrees,    // kept in radians
    Metres,     // kept as its square, to be compared with squares
};

namespace detail {

template <typename T>
const FieldType& FieldTypeOf();                  // FieldTypes.h
const FieldType& MeasuredType(Measure measure);  // of a float

// What a `void*` owner of a T points to.
template <typename T>
using Root = std::conditional_t<std::is_base_of_v<Component, T>, Component,
                                std::conditional_t<std::is_base_of_v<SettingsAsset, T>, SettingsAsset, T>>;

template <typename To, typename From>
std::ptrdiff_t BaseOffset() {
    From* from = reinterpret_cast<From*>(std::uintptr_t{1} << 20);
    return reinterpret_cast<char*>(static_cast<To*>(from)) - reinterpret_cast<char*>(from);
}

void SetMeasure(Field& field, Measure measure);

// Sets the range, unit, help and visibility of a field of a T.
template <typename T>
class FieldBuilder {
public:
    explicit FieldBuilder(Field& field) : field_(field) {}
    FieldBuilder& Range(double min, double max) {
        field_.Min = min, field_.Max = max;
        return *this;
    }
    FieldBuilder& Unit(std::string_view unit) {
        field_.Unit = unit;
        return *this;
    }
    // Ranges and stored values are in this measure, and so is the unit: field("speed", &Car::Speed).In(Measure::KmPerHour)
    FieldBuilder& In(Measure measure) {
        SetMeasure(field_, measure);
        return *this;
    }
    FieldBuilder& Help(std::string_view text) {
        field_.Help = text;
        return *this;
    }
    FieldBuilder& Label(std::string_view text) {
        field_.Label = text;
        return *this;
    }
    FieldBuilder& ShowIf(std::string_view member) {
        field_.ShownWhen = member;
        return *this;
    }
    // A method, or any function of the owner: .ShowIf(&CullConfig::CameraMethod)
    FieldBuilder& ShowIf(std::predicate<const T&> auto condition) {
        field_.Condition = [condition](const void* owner) {
            return std::invoke(condition, *static_cast<const T*>(static_cast<const Root<T>*>(owner)));
        };
        return *this;
    }
    FieldBuilder& Hidden() {
        field_.Hidden = true;
        return *this;
    }
    // .OnChange<&CullConfig::ValidateMaxDistance>()
    template <auto Method>
    FieldBuilder& OnChange() {
        field_.Changed = [](void* owner) { std::invoke(Method, *static_cast<T*>(static_cast<Root<T>*>(owner))); };
        return *this;
    }

private:
    Field& field_;
};

Field& AddField(TypeInfo& info, std::string_view name, const FieldType& type, std::ptrdiff_t offset);
void AddBase(TypeInfo& info, const TypeInfo& base, std::ptrdiff_t offset);

template <typename Method>
struct Injection;  // Injection.h

}  // namespace detail

// Collects the fields of T: field("maxHp", &HealthAuthoring::maxHp).Range(1, 1000);
template <typename T>
class FieldList {
public:
    explicit FieldList(TypeInfo& info) : info_(info) {}

    template <typename Owner, typename Value>
    detail::FieldBuilder<T> operator()(std::string_view name, Value Owner::*member) {
        // A pointer to a data member is the member's distance from the start of its class.
        Value T::*own = member;
        const std::ptrdiff_t offset = std::bit_cast<std::ptrdiff_t>(own) - RootOffset();
        return detail::FieldBuilder<T>(detail::AddField(info_, name, detail::FieldTypeOf<Value>(), offset));
    }
    // A member of a member, listed as a field of T itself: field("rows", &CityPlan::Roads, &CityRoadsPlan::Rows);
    template <typename Owner, typename Inner, typename Value>
    detail::FieldBuilder<T> operator()(std::string_view name, Inner Owner::*outer, Value Inner::*member) {
        Inner T::*own = outer;
        const std::ptrdiff_t offset = std::bit_cast<std::ptrdiff_t>(own) + std::bit_cast<std::ptrdiff_t>(member);
        return detail::FieldBuilder<T>(detail::AddField(info_, name, detail::FieldTypeOf<Value>(), offset - RootOffset()));
    }
    // Takes over the fields of a described base type.
    template <typename B>
    void Base() {
        detail::AddBase(info_, TypeInfo::Of<B>(),
                        detail::BaseOffset<B, T>() - RootOffset() + detail::BaseOffset<detail::Root<B>, B>());
    }
    // Hooks of components with lower numbers run first; 0 unless said.
    void Order(int order) { info_.Order = order; }
    // The method that makes the objects below the component's own, see TypeInfo: field.Parts<&Person::Build>();
    template <auto Method>
    void Parts() {
        info_.MakeParts = [](Component& component) { std::invoke(Method, static_cast<T&>(component)); };
    }
    // The method that takes the services which the component needs, see Injection.h: field.Inject<&SoundLevel::Construct>();
    template <auto Method>
    void Inject() {
        info_.Inject = &detail::Injection<decltype(Method)>::template Call<Method>;
    }

private:
    static std::ptrdiff_t RootOffset() { return detail::BaseOffset<detail::Root<T>, T>(); }
    TypeInfo& info_;
};

}  // namespace engine
