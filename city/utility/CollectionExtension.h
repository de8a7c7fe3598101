#pragma once

#include "city/City.h"
#include "engine/base/Random.h"
#include "engine/scene/SceneObject.h"

#include <algorithm>
#include <type_traits>
#include <utility>
#include <vector>

// Guarded handling of lists. An element is missing when it is a null pointer, or a reference to something destroyed.
namespace city::CollectionExtension {

template <typename T>
constexpr bool IsMissing(const T& element) {
    if constexpr (requires { element == nullptr; }) return element == nullptr;
    else return false;
}

// False when the element is missing or already there.
template <typename T>
bool TryToAdd(std::vector<T>& collection, const std::type_identity_t<T>& element) {
    if (IsMissing(element) || std::find(collection.begin(), collection.end(), element) != collection.end()) return false;
    collection.push_back(element);
    return true;
}
template <typename T>
void TryToAdd(std::vector<T>& collection, const std::vector<T>& newElements) {
    if (&collection == &newElements) return;
    for (const T& element : newElements) TryToAdd(collection, element);
}

// Removes the first of equal elements.
template <typename T>
bool TryToRemove(std::vector<T>& collection, const std::type_identity_t<T>& element) {
    if (IsMissing(element)) return false;
    const auto found = std::find(collection.begin(), collection.end(), element);
    if (found == collection.end()) return false;
    collection.erase(found);
    return true;
}

template <typename T>
void ClearNullObjects(std::vector<T>& collection) {
    std::erase_if(collection, IsMissing<T>);
}

// -1 for an empty list.
template <typename List>
int GetRandomIndex(const List& collection) {
    return std::empty(collection) ? -1 : SharedRandom().NextInt(0, static_cast<int>(std::size(collection)));
}
// A default value for an empty list.
template <typename List>
auto GetRandomElement(const List& collection) {
    using Element = std::remove_cvref_t<decltype(*std::begin(collection))>;
    const int index = GetRandomIndex(collection);
    return index < 0 ? Element{} : Element(collection[index]);
}

// Destroys the scene objects at once; for components, those that they belong to.
template <typename T>
void DestroySceneObjects(std::vector<T>& collection) {
    const auto targets = std::exchange(collection, {});
    for (const T& target : targets) {
        if (IsMissing(target)) continue;
        if constexpr (requires { target->Owner(); }) DestroyNow(&target->Owner());
        else DestroyNow(&*target);
    }
}

}  // namespace city::CollectionExtension
