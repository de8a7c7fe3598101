#pragma once

#include "city/City.h"

namespace engine {
class SceneObject;
}

namespace city {

// Belongs to another object, and is loaded and unloaded with it.
struct IRelatedObjectProvider {
    virtual SceneObject* RelatedObject() const = 0;  // null: none

protected:
    ~IRelatedObjectProvider() = default;
};

}  // namespace city
