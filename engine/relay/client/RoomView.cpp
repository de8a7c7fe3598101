/*
 * Ties a scene object to its counterparts on other peers through an id that the session keeps.
 * Calls are found by hash in a table that is filled by registration; outgoing ones pass through
 * the session, which sends them, runs them here, or both. The state of a view is the joined output
 * of its streams, written and read by position, so peers need the same streams in the same order.
 */
#include "engine/relay/RoomView.h"

#include "engine/relay/RoomCalls.h"
#include "engine/relay/client/RoomSession.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"

#include <algorithm>
#include <unordered_map>

namespace engine {

COMPONENT(RoomView) {
    field("sceneId", &RoomView::sceneId)
        .Range(0, relay::ViewsOfAPlayer - 1)
        .Help("An odd number that no other object of any scene has. 0 for what is made in the game");
    field("sendsOnlyChanges", &RoomView::sendsOnlyChanges).Help("Silent while nothing changes");
}

namespace {

std::unordered_map<int32_t, const detail::RoomCall*>& Calls() {
    // Made on first use and never destroyed, so static initializers can register in any order and
    // lookups still work during exit.
    static auto& calls = *new std::unordered_map<int32_t, const detail::RoomCall*>;
    return calls;
}

}  // namespace

void detail::Register(const RoomCall& call) {
    // Keeps the address, so the call must live as long as the table.
    if (!Calls().emplace(call.Hash, &call).second)
        throw std::logic_error(fmt::format("The call {} is declared twice, or has the hash of another one", call.Name));
}

const detail::RoomCall* detail::FindRoomCall(int32_t hash) {
    const auto found = Calls().find(hash);
    return found == Calls().end() ? nullptr : found->second;
}

// Players travel as their numbers, with 0 for none.
void WriteReference(NetWriter& out, const RoomPlayer* player) { out.Write(player ? player->ActorNumber() : 0); }
void ReadReference(NetReader& in, RoomPlayer*& player) { player = RoomClient::FindPlayer(in.Read<int32_t>()); }

void RoomView::OnCreate() {
    if (sceneId == 0) return;
    // Even ids are left to AllocateViewId, which gives them to the room's objects during the game.
    if (sceneId % 2 == 0) Log::Error("{}: the sceneId {} must be odd", PathInScene(*this), sceneId);
    else SetId(sceneId);
}

void RoomView::OnDestroy() {
    // The check also keeps a view without an id from creating a session just to leave it.
    if (id_ != 0) SetId(0);
}

void RoomView::SetId(int32_t id) { RoomSession::Current().SetId(*this, id); }

int32_t RoomView::IdOf(const SceneObject* object) {
    const RoomView* view = object ? object->Get<RoomView>() : nullptr;
    return view ? view->id_ : 0;
}

SceneObject* RoomView::ObjectOf(int32_t id) {
    const RoomView* view = RoomClient::FindView(id);
    return view ? &view->Owner() : nullptr;
}

RoomPlayer* RoomView::OwnerPlayer() const {
    const int32_t owner = relay::OwnerOf(id_);
    // Views of the room belong to whoever is master now, so IsMine can change while the id stays
    // the same.
    return owner == 0 ? RoomClient::MasterClient() : RoomClient::FindPlayer(owner);
}

bool RoomView::IsMine() const {
    const RoomPlayer* owner = OwnerPlayer();
    return owner && owner->IsLocal();
}

void RoomView::AddStream(RoomStream& stream) {
    if (std::ranges::count(streams_, Ref(stream)) == 0) streams_.emplace_back(stream);
}

void RoomView::FindStreams() {
    // Streams that were added by hand rule out the search.
    if (!streams_.empty()) return;
    for (RoomStream* stream : Owner().GetAllInChildren<RoomStream>(/*includeInactive=*/true)) AddStream(*stream);
}

void RoomView::Send(const detail::RoomCall& call, RoomTarget target, const RoomPlayer* player, Bytes arguments) {
    if (call.Hash == 0) throw std::logic_error(fmt::format("A method of {} is called that no ROOM_CALLS declares", call.Name));
    // A given player outranks the target in the session.
    RoomSession::Current().Call(*this, call, {target, player ? player->ActorNumber() : 0}, std::move(arguments));
}

// Each stream's part has its length, so that a fault in one doesn't reach the next.
Bytes RoomView::WriteState() {
    NetWriter out;
    for (const Ref<RoomStream>& stream : streams_) {
        NetWriter part;
        // A stream that is gone still writes an empty part, so the later ones keep their places:
        // lengths of 4, 0 and 2 for three streams whose second is gone.
        if (stream) stream->WriteState(part);
        out.WriteSized(part.View());
    }
    return out.Take();
}

void RoomView::ReadState(ByteView state, const RoomMessage& message) {
    NetReader in(state);
    // A copy, as a stream may add others while it reads.
    for (const Ref<RoomStream>& stream : std::vector(streams_)) {
        // A state with fewer parts leaves the remaining streams as they are.
        if (in.Remaining() == 0) return;
        const ByteView part = in.ReadSized();
        if (part.empty() || !stream) continue;
        // Bound to its own part, so a stream that reads too little doesn't shift the next one.
        NetReader reader(part);
        stream->ReadState(reader, message);
    }
}

}  // namespace engine
