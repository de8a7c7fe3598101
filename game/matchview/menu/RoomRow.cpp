#include "game/matchview/menu/RoomRow.h"

#include "engine/ui/Blocks.h"
#include "game/match/MPConnection.h"
#include "game/screens/PlayerText.h"

namespace game {

RoomRow::RoomRow(SceneObject& list, const RoomInfo& room, std::function<void()> join) : room_(room.Name) {
    const ui::Box row = ui::Box(list).Row();
    row_ = row;
    map_ = row.Text({});
    mode_ = row.Text({}, ui::Tone::Note);
    ui::Box(mode_->Owner()).Wide();
    leader_ = row.Text({}, ui::Tone::Note);
    players_ = row.Number({});
    join_ = row.Button("Join");
    join_->Clicked.Add(&list, std::move(join));
    Show(room);
}

void RoomRow::Show(const RoomInfo& room) const {
    const auto text = [&](const char* key) { return AsName(room.Properties.Get<std::string>(key).value_or("")); };
    map_->text = text(RoomMap);
    mode_->text = text(RoomMode);
    leader_->text = text(RoomLeader);
    players_->text = fmt::format("{} / {}", room.PlayerCount, room.MaxPlayers);
    join_->interactable = room.PlayerCount < room.MaxPlayers;
}

void RoomRow::Remove() const { DestroyNow(row_.Get()); }

}  // namespace game
