#pragma once

#include "engine/net/Wire.h"
#include "engine/relay/RoomClient.h"
#include "engine/scene/SceneObject.h"

#include <tuple>

namespace engine {

// State that the owner of a view sends 20 times a second, and all others receive.
class RoomStream {
public:
    virtual ~RoomStream() = default;
    virtual void WriteState(NetWriter& out) = 0;
    virtual void ReadState(NetReader& in, const RoomMessage& message) = 0;
};

namespace detail {

// A method that other players may have run, as one ROOM_CALLS names it.
struct RoomCall {
    std::string_view Name;
    int32_t Hash = 0;  // 0: not declared
    void (*Run)(SceneObject& target, NetReader& arguments, const RoomMessage& message) = nullptr;
};

template <auto Method>
struct RemoteCall;
template <typename Class, typename... Parameters, void (Class::*Method)(Parameters...)>
struct RemoteCall<Method>;  // Calls.h

}  // namespace detail

// Gives its object an address in the room: calls and states go through it. It belongs to one player, or, in a scene, to the
// master client. Its id is the owner's number times 1,000 and something; that of a scene object is odd and below 1,000.
class RoomView final : public Component {
public:
    int32_t sceneId = 0;           // set in a scene, unique over all scenes; 0 for what is made in the game
    bool sendsOnlyChanges = true;  // silent while nothing changes; a newcomer still gets the last state

    int32_t Id() const;
    void SetId(int32_t id);
    RoomPlayer* OwnerPlayer() const;  // of a scene object: the master client
    void SetOwnerPlayer(RoomPlayer* player);
    bool IsMine() const;

    void FindStreams();  // those of its object and below, unless they have been added one by one
    void AddStream(Component& stream);

    // view.Call<&MPMaster::ReceiveFreeze>(RoomTarget::All). The method runs on each component of its class on the view's
    // object. Its last parameter may be a `const RoomMessage&`, which the caller doesn't give. Offline and outside a room, a
    // call to All or to the master client runs here alone.
    template <auto Method, typename... Arguments>
    void Call(RoomTarget target, const Arguments&... arguments) {
        Send(detail::RemoteCall<Method>::Info, target, nullptr, detail::RemoteCall<Method>::Pack(arguments...));
    }
    template <auto Method, typename... Arguments>
    void Call(RoomPlayer& target, const Arguments&... arguments) {
        Send(detail::RemoteCall<Method>::Info, RoomTarget::Others, &target, detail::RemoteCall<Method>::Pack(arguments...));
    }

    void OnCreate() override;
    void OnDestroy() override;

private:
    void Send(const detail::RoomCall& call, RoomTarget target, RoomPlayer* player, Bytes arguments);

    int32_t id_ = 0;
};

}  // namespace engine
