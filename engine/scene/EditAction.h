#pragma once

#include "engine/scene/Component.h"

#include <functional>
#include <string_view>
#include <vector>

// Gives a component a button in the editing view, from any .cpp file of any room. Types derived from it have the button too.
// A method or a function does the work, and a second one may say when it is offered:
//
//     EDIT_ACTION(RoadParent, "Bake", &RoadParent::BakePathData);
//     EDIT_ACTION(Path, "Give an arrow", [](Path& path) { path.TryToAddCustomLight(); }, &Path::EnterOfCrossroad);
//
// The view shows the last line that the action has logged. After one that logs nothing it says whether the scene has changed.
#define EDIT_ACTION(Type, ...) EDIT_ACTION_AS_(Type, __COUNTER__, __VA_ARGS__)
#define EDIT_ACTION_AS_(Type, number, ...) EDIT_ACTION_NAMED_(Type, number, __VA_ARGS__)
#define EDIT_ACTION_NAMED_(Type, number, ...) \
    [[maybe_unused]] static const bool editAction##number = ::engine::EditAction::Add<Type>(__VA_ARGS__)

namespace engine {

struct EditAction {
    std::string_view Label;
    std::function<bool(Component&)> IsOffered;
    std::function<void(Component&)> Run;  // only on a component for which it is offered; it may destroy that

    static std::vector<EditAction>& All();  // those of one file in its order

    template <typename T>
    static bool Add(std::string_view label, std::function<void(T&)> run, std::function<bool(T&)> isOffered = {}) {
        const auto fits = [isOffered](Component& component) {
            T* target = dynamic_cast<T*>(&component);
            return target && (!isOffered || isOffered(*target));
        };
        All().push_back({label, fits, [run](Component& component) { run(dynamic_cast<T&>(component)); }});
        return true;
    }
};

}  // namespace engine
