#pragma once

#include "engine/ui/Blocks.h"
#include "game/Game.h"

namespace game {

// A picture that takes what room its tile leaves.
inline ui::Image& AddTilePicture(const ui::Box& tile) {
    ui::Image& image = tile.Picture();
    image.Owner().Get<ui::Rect>()->size = Vec2(ui::Theme::Current().slotSize);
    ui::Box(image.Owner()).Tall();
    return image;
}

// A large button for what a page leads to. It shares the width of its row with its neighbours.
inline ui::Box AddTile(const ui::Box& row, const Ref<const SceneObject>& picture, std::string heading, std::string note) {
    const ui::Box tile = row.CardButton().Wide().Tall();
    AddTilePicture(tile).model = picture;
    tile.Heading(std::move(heading));
    tile.Note(std::move(note));
    return tile;
}

}  // namespace game
