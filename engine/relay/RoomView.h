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
    virtual void ReadState(NetReader& in, const RoomMessage& message) = 0;  // not when nothing was written
};

// A call may name players: its method takes a RoomPlayer*, which is null when that player has left.
void WriteReference(NetWriter& out, const RoomPlayer* player);
void ReadReference(NetReader& in, RoomPlayer*& player);

namespace detail {

// A method that other players may have run, as one ROOM_CALLS names it.
struct RoomCall {
    std::string_view Name;  // of its class, until it is declared
    int32_t Hash = 0;       // 0: not declared
    void (*Run)(SceneObject& target, NetReader& arguments, const RoomMessage& message) = nullptr;
};

// What a parameter adds to a message. A RoomMessage comes from the receiver itself.
template <typename Parameter>
using SentArgument = std::conditional_t<std::is_same_v<std::remove_cvref_t<Parameter>, RoomMessage>, std::tuple<>,
                                        std::tuple<std::remove_cvref_t<Parameter>>>;

template <auto Method>
struct RemoteCall;
template <typename Class, typename... Parameters, void (Class::*Method)(Parameters...)>
struct RemoteCall<Method> {
    using Arguments = decltype(std::tuple_cat(std::declval<SentArgument<Parameters>>()...));
    static inline RoomCall Info{TypeName<Class>};  // filled before main by the .cpp that says ROOM_CALLS

    template <typename... Given>
    static Bytes Pack(const Given&... given) {
        static_assert(sizeof...(Given) == std::tuple_size_v<Arguments>, "give all arguments but the RoomMessage");
        NetWriter out;
        std::apply([&](const auto&... values) { out.Write(Finite(values)...); }, Arguments(given...));
        return out.Take();
    }
    static void Run(SceneObject& target, NetReader& in, const RoomMessage& message) {
        Arguments arguments;
        std::apply([&](auto&... values) { in.ReadInto(values...); }, arguments);
        in.ExpectEnd();
        for (Class* component : target.GetAll<Class>()) {
            std::apply(
                [&](const auto&... values) {
                    if constexpr (sizeof...(values) < sizeof...(Parameters)) (component->*Method)(values..., message);
                    else (component->*Method)(values...);
                },
                arguments);
        }
    }
};

}  // namespace detail

// Gives its object an address in the room: calls and states go through it. Its id says whose it is: the owner's number times
// 1,000 and something, or, for an object of a scene, an odd number below 1,000. Those are the master client's.
class RoomView final : public Component {
public:
    int32_t sceneId = 0;           // set in a scene, unique over all scenes; 0 for what is made in the game
    bool sendsOnlyChanges = true;  // silent while nothing changes; a newcomer still gets the last state

    int32_t Id() const { return id_; }
    void SetId(int32_t id);                          // as RoomClient::AllocateViewId gives it, the same on all peers
    static int32_t IdOf(const SceneObject* object);  // of its view; 0 without one, and for null
    static SceneObject* ObjectOf(int32_t id);        // null when there is no such view
    RoomPlayer* OwnerPlayer() const;                 // null when it has left
    bool IsMine() const;
    // Of the data that RoomClient::Instantiate was given. None as well when the value has another type: it may come from
    // another player.
    template <typename T>
    std::optional<T> CreationValue(size_t index) const {
        const T* value = index < creationData_.size() ? creationData_[index].As<T>() : nullptr;
        return value ? std::optional(*value) : std::nullopt;
    }

    void FindStreams();  // those of its object and below, unless some have been added one by one
    void AddStream(RoomStream& stream);

    // view.Call<&MPMaster::ReceiveFreeze>(RoomTarget::All). The method runs on each component of its class on the view's
    // object. Its last parameter may be a `const RoomMessage&`, which the caller doesn't give. Offline and outside a room, a
    // call to All or to the master client runs here alone. An infinite number arrives as the largest one.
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
    friend struct RoomSession;
    void Send(const detail::RoomCall& call, RoomTarget target, const RoomPlayer* player, Bytes arguments);
    Bytes WriteState();
    void ReadState(ByteView state, const RoomMessage& message);

    int32_t id_ = 0;
    RoomArray creationData_;
    std::vector<Ref<RoomStream>> streams_;
    Bytes sent_;              // the state that the others have, or will have
    bool isSettled_ = false;  // and it reached them for certain
};

}  // namespace engine
