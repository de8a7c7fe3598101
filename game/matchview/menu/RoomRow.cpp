#include "game/matchview/menu/RoomRow.h"

#include "engine/ui/Blocks.h"
#include "game/match/MPConnection.h"
#include "game/screens/PlayerText.h"

namespace game {

void AddRoomRow(SceneObject& list, const RoomInfo& room, std::function<void()> join) {
    const ui::Box row = ui::Box(list).Row();
    const auto text = [&](const char* key) { return AsName(room.Properties.Get<std::string>(key).value_or("")); };
    row.Text(text(RoomMap));
    ui::Box(row.Text(text(RoomMode), ui::Tone::Note).Owner()).Wide();
    row.Text(text(RoomLeader), ui::Tone::Note);
    row.Number(fmt::format("{} / {}", room.PlayerCount, room.MaxPlayers));
    ui::Button& button = row.Button("Join");
    button.interactable = room.PlayerCount < room.MaxPlayers;
    button.Clicked.Add(&list, std::move(join));
}

}  // namespace game
