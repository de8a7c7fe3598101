#pragma once

#include "engine/base/Dictionary.h"
#include "engine/base/Maths.h"
#include "engine/entities/Component.h"

#include <bit>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// Named values say what a thing looks like. An instance's own value counts before that of its material, and the material's
// before the one set for all.
namespace engine {

// The values that every mesh understands. A shader piece brings further ones.
enum class StandardValue : uint32_t {
    None,
    BaseColor,      // "_BaseColor", "_Color", "Color_Main", "_MainColor": tints paint, cloth and walls
    EmissionColor,  // "_EmissionColor": light that the whole mesh gives off
    Glow,           // "_Glow": at 1 the whole mesh takes the base colour and shines in it
    WheelTurn,      // "_WheelTurn": radians
    Steering,       // "_Steering": radians, to the right
    Braking,        // "_Braking": at 1 the tail lights shine
    PaneOpacity,    // "_PaneOpacity": below 1 one sees through the windows
    MainTexture,    // "_MainTex"
    // Switches of a material that mean see-through: "_Mode" from 2 on, "_DstBlend" 10, "_ALPHABLEND_ON" 1.
    Mode,
    DestinationBlend,
    AlphaBlendOn,
    Count
};

// A name, as a small number. Looking it up takes a lock: keep the id where a value is set often.
class ValueId {
public:
    constexpr ValueId(StandardValue value = StandardValue::None) : index_(static_cast<uint32_t>(value)) {}
    ValueId(std::string_view name);
    ValueId(const char* name) : ValueId(std::string_view(name)) {}
    ValueId(const std::string& name) : ValueId(std::string_view(name)) {}

    constexpr size_t Index() const { return index_; }  // differs from run to run
    constexpr bool IsStandard() const { return index_ < static_cast<uint32_t>(StandardValue::Count); }
    std::string Name() const;
    friend bool operator==(const ValueId&, const ValueId&) = default;

private:
    uint32_t index_;
};

// One to four numbers. What is left out is 0, but a colour's alpha is 1.
struct NamedValue {
    Vec4 Numbers{0, 0, 0, 0};
    int Count = 1;

    NamedValue() = default;
    template <typename Number>
    requires std::is_arithmetic_v<Number> NamedValue(Number number) : Numbers(static_cast<float>(number), 0, 0, 0) {}
    NamedValue(Vec2 vector) : Numbers(vector, 0, 0), Count(2) {}
    NamedValue(const Vec3& vector) : Numbers(vector, 0), Count(3) {}
    NamedValue(const Vec4& vector) : Numbers(vector), Count(4) {}
    NamedValue(const Color& color) : Numbers(color.R, color.G, color.B, color.A), Count(4) {}
    explicit NamedValue(std::span<const float> numbers);  // the first four

    float AsNumber() const { return Numbers.x; }
    Color AsColor() const { return {Numbers.x, Numbers.y, Numbers.z, Count == 4 ? Numbers.w : 1}; }
    friend bool operator==(const NamedValue&, const NamedValue&) = default;
};

// values["_BaseColor"] = Rgb(0xFF0000);
using NamedValues = Dictionary<ValueId, NamedValue>;

// For all shader pieces of the current peer: GlobalValues()["_GlobalTime"] = now;
NamedValues& GlobalValues();

// Says in a .cpp file that a record's `Value` is a named value of each entity that has the record:
//
//     struct ShaderPlaybackTime { float Value = -1; };
//     INSTANCE_VALUE(ShaderPlaybackTime, "_PlaybackTime");
#define INSTANCE_VALUE(Type, name) static const ::engine::BoundValue valueOf##Type(std::type_identity<Type>(), name)

// `Value` is a float, a vector or a colour.
struct BoundValue {
    template <typename T, typename Numbers = decltype(T::Value)>
    BoundValue(std::type_identity<T>, std::string_view name)
        : Id(name), Type(TypeOf<T>), Offset(std::bit_cast<size_t>(&T::Value)), Count(NamedValue(Numbers()).Count) {
        static_assert(KindOf<T> == ComponentKind::Record && !std::is_base_of_v<Switchable, T>);
        static_assert(std::is_same_v<Numbers, float> || !std::is_arithmetic_v<Numbers>);
        All().push_back(this);
    }
    static std::vector<const BoundValue*>& All();

    ValueId Id;
    const ComponentType& (*Type)();
    size_t Offset;  // of `Value` in the record
    int Count;
};

}  // namespace engine
