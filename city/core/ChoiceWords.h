#pragma once

#include "city/City.h"
#include "engine/base/TypeName.h"

#include <string_view>
#include <vector>

namespace engine {
class FieldType;
}

namespace city {

// What menus call the choices of a setting, where the names in the code would tell a player nothing. Content stores those names
// all the same.
//
//     static const ChoiceWords words = ChoiceWords::For<BulletCollisionType>({"Fly through walls", "Stop at walls"});
class ChoiceWords {
public:
    // In the order of their numbers, from 0.
    template <typename T>
    static ChoiceWords For(std::vector<std::string_view> words) {
        return {engine::TypeName<T>, std::move(words)};
    }
    // The name in the code where there are none.
    static std::string_view Of(const engine::FieldType& enumeration, size_t number);

private:
    ChoiceWords(std::string_view type, std::vector<std::string_view> words);
};

}  // namespace city
