// Objects that players make for the whole room.
#include "engine/base/Log.h"
#include "engine/relay/RoomView.h"
#include "engine/relay/client/RoomSession.h"
#include "engine/scene/Stage.h"

#include <algorithm>

namespace engine {

using namespace relay;

const SceneObject* RoomSession::FindTemplate(std::string_view name) const {
    // Empty references and templates without a view are passed over, so Make can rely on the view
    // being there. Of several with the same name, the first counts.
    const auto isMeant = [&](const Ref<SceneObject>& each) { return each && each->Name() == name && each->Get<RoomView>(); };
    const auto found = std::ranges::find_if(templates_, isMeant);
    return found == templates_.end() ? nullptr : found->Get();
}

SceneObject* RoomSession::Instantiate(std::string_view name, const Vec3& position, const Quat& rotation, const RoomArray& data,
                                      bool isOfRoom) {
    // Objects of the room are the master client's to make. Others get null without an error in the
    // log, as does anyone who isn't in a room.
    if (State != RoomClientState::Joined || (isOfRoom && Master != me_.number_)) return nullptr;
    const auto refuse = [&](std::string_view reason) -> SceneObject* {
        Log::Error("{} can't be made for the room: {}", name, reason);
        return nullptr;
    };
    const SceneObject* original = FindTemplate(name);
    if (!original) return refuse("list its template in the settings of the room service, and give it a RoomView");
    const int32_t owner = isOfRoom ? 0 : me_.number_;
    const auto isOfOwner = [&](const auto& entry) { return OwnerOf(entry.first) == owner; };
    // Counted for each owner apart, with 0 for the room: the objects of one player take no places
    // from another.
    if (std::ranges::count_if(objects_, isOfOwner) >= static_cast<ptrdiff_t>(MostObjects))
        return refuse("there are too many already");
    const CreateMessage message{AllocateViewId(owner), std::string(name), position, rotation, data};
    if (message.View == 0) return refuse("no view id is left");
    // Measured as packed, since the name and the creation data can have any length.
    if (Pack(message).size() > LongestObject) return refuse("its data take too much");
    if (!isOffline_) Say(message);  // first: its hooks may call the others
    return &Make(*original, message);
}

// It is complete before its first hook runs.
SceneObject& RoomSession::Make(const SceneObject& original, const CreateMessage& message) {
    Stage& stage = Stage::Current();
    if (!nursery_) nursery_ = stage.CreateTemplate("Nursery");
    // The copy starts under the nursery template and moves to the scene last. In between it gets
    // its place, creation data, id and streams, which its hooks may ask for.
    SceneObject& object = stage.Copy(original, nursery_.Get());
    object.SetPositionAndRotation(message.Position, Normalized(message.Rotation));
    RoomView& view = *object.Get<RoomView>();
    view.creationData_ = message.Data;
    view.SetId(message.View);
    view.FindStreams();
    // Entered before the move, so that a hook that runs during it already finds the object counted
    // and known.
    objects_[message.View] = object;
    stage.MoveToScene(object, stage.ActiveScene());
    return object;
}

void RoomSession::TakeObject(const CreateMessage& message) {
    // The id tells the owner: 3007 belongs to player 3. Owner 0 stands for the room, for which the
    // master client answers. If that player is gone, the message is dropped.
    const int32_t owner = OwnerOf(message.View);
    const RoomPlayer* sender = FindPlayer(owner == 0 ? Master : owner);
    if (!sender || State != RoomClientState::Joined) return;
    const SceneObject* original = FindTemplate(message.Template);
    if (!original) return Distrust(*sender, message.Template, BadMessage("the settings list no such template"));
    // A second object with the same id would take over the entry in objects_, and calls could no
    // longer tell the two apart.
    if (FindView(message.View)) return Distrust(*sender, message.Template, BadMessage("its view id is taken"));
    Make(*original, message);
}

void RoomSession::TakeDestruction(const DestroyMessage& message) {
    RemoveObjects([&](int32_t view) { return view == message.View; });
}

// Here only. An entry goes before its object, so that nobody is told.
void RoomSession::RemoveObjects(const std::function<bool(int32_t view)>& areGone) {
    // Goes through a copy, because the loop erases entries and the hooks of a destroyed object may
    // change the map as well.
    for (const auto& [view, object] : std::map(objects_)) {
        if (!areGone(view)) continue;
        objects_.erase(view);
        news_.erase(view);
        DestroyNow(object.Get());
    }
}

// Whoever owns an object and has it no longer ends it for all, however it went. That holds for a new master client, too.
void RoomSession::TellDestroyed() {
    if (State != RoomClientState::Joined) return;
    std::erase_if(objects_, [&](const auto& entry) {
        const int32_t owner = OwnerOf(entry.first);
        // An entry whose reference is empty has lost its object. When player 2 destroys view 2005,
        // player 2 sends the message, while the others keep their entries until it arrives.
        if (entry.second || (owner == 0 ? Master : owner) != me_.number_) return false;
        if (!isOffline_) Say(DestroyMessage{entry.first});
        return true;
    });
}

}  // namespace engine
