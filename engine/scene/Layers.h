#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

// Scene objects lie on one of 32 layers; queries and cameras ask for some of them. Content and code name them.
// content/Settings/PhysicsLayers.asset has the names; only layer 0, Default, is there without it.
namespace engine {
struct NumberNames;
}
namespace engine::Layers {

inline constexpr int Count = 32;
inline constexpr uint32_t All = ~0u;

int IndexOf(std::string_view name);  // -1 when no layer has the name
std::string_view NameOf(int layer);  // empty for layers without one
extern const NumberNames Names;      // for fields: field("castMask", Named<Layers::Names>(&Bullet::castMask))
uint32_t MaskOf(std::string_view name);
uint32_t MaskOf(std::initializer_list<std::string_view> names);  // unknown names add nothing

}  // namespace engine::Layers
