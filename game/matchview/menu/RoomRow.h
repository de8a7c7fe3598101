#pragma once

#include "engine/relay/RoomClient.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <functional>

namespace engine::ui {
class Button;
class Label;
}  // namespace engine::ui

namespace game {

// A line of the list of open matches. A full one can't be joined. It stays while its match does: a new one would miss the click
// that had begun on it.
class RoomRow {
public:
    RoomRow(SceneObject& list, const RoomInfo& room, std::function<void()> join);
    void Show(const RoomInfo& room) const;
    void Remove() const;
    const std::string& Room() const { return room_; }

private:
    std::string room_;
    Ref<SceneObject> row_;
    Ref<ui::Label> map_, mode_, leader_, players_;
    Ref<ui::Button> join_;
};

}  // namespace game
