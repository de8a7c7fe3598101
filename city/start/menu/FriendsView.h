#pragma once

#include "city/City.h"
#include "engine/net/Friends.h"
#include "engine/scene/Component.h"
#include "engine/ui/Blocks.h"

namespace city {

// For the start menu's games that friends play on several machines: the player stays on this one, invites them to it, or joins
// one of them. He invites to all of these games at once. He joins in the chosen one, and once he has found a friend, in all.
class FriendsView : public Component {
public:
    // The friend is in another game than the chosen one: its scene, and what the player is told there.
    Event<const std::string&, const std::string&> OnOtherGame;
    Event<> OnLineEntered;  // with Return

    static FriendsView& AddTo(const ui::Box& parent);
    void ShowFor(const std::string& scene);         // nothing is shown for any other game
    void Tell(const std::string& news);             // below it, until another game is shown
    void Enter(const std::function<void()>& load);  // at once, or when the friend's machine has answered

    void OnFrame() override;

private:
    bool IsInviting() const { return game_ && !Friends::LineOf(game_->Command).empty(); }
    bool Joins() const;
    void ChooseInvite();
    void Join(bool joins);
    Routine StopInviting(bool toJoin);
    Routine Invite(float after = 0);  // seconds
    Routine Find(std::function<void()> load);
    void Load(const std::function<void()>& load);

    Ref<ui::Button> here_, invite_, join_;
    Ref<SceneObject> invitation_, address_;
    Ref<ui::Label> line_, waiting_, trouble_, news_;
    Ref<ui::TextField> friendsLine_;
    const SharedGame* game_ = nullptr;
    RoutineHandle work_;
    std::function<void()> load_;  // that waits for the invitation
    std::string toldScene_;       // in which the friend is, as the player knows
    bool opens_ = false;          // work_ is an invitation
    bool isWarned_ = false;       // that friends are in his game
};

}  // namespace city
