/*
 * Gives the 32 bits of a category mask their names, taken from the enumerators at compile time.
 */
#include "engine/physics/CollisionCategories.h"

#include "engine/scene/FieldTypes.h"
#include "engine/scene/NamedNumbers.h"

namespace engine::CollisionCategories {

namespace {

template <size_t... Numbers>
constexpr std::array<std::string_view, sizeof...(Numbers)> NamesOf(std::index_sequence<Numbers...>) {
    return {detail::EnumValueName<static_cast<Category>(1u << Numbers)>()...};
}

// `number` is the place of the bit and must be 0 to 31: 3 gives the name of the value 8.
std::string_view NameOf(int number) {
    static constexpr std::array names = NamesOf(std::make_index_sequence<32>());
    return names[number];
}

}  // namespace

const NumberNames Names{"category", "categories", &NameOf};

}  // namespace engine::CollisionCategories
