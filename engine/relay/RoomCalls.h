#pragma once

// For .cpp files that declare calls. Headers never need it.
#include "engine/net/Networked.h"
#include "engine/relay/RoomView.h"

// Lists the methods of a component that other players may have run. Whoever calls one is a stranger: look at the message's
// Sender before anything changes.
//
//     ROOM_CALLS(MPMaster) { calls.Add<&MPMaster::ReceiveFreeze>(); }
//
// For private methods, let the class say `friend void DescribeRoomCalls(engine::RoomCallList<MPMaster>&);`
#define ROOM_CALLS(Type) ROOM_CALLS_AS_(Type, __COUNTER__)
#define ROOM_CALLS_AS_(Type, number) ROOM_CALLS_NAMED_(Type, number)
#define ROOM_CALLS_NAMED_(Type, number)                                                            \
    void DescribeRoomCalls(engine::RoomCallList<Type>& calls);                                     \
    [[maybe_unused]] static const engine::RoomCallList<Type> roomCalls##number{DescribeRoomCalls}; \
    void DescribeRoomCalls([[maybe_unused]] engine::RoomCallList<Type>& calls)

namespace engine {

namespace detail {
void Register(const RoomCall& call);
const RoomCall* FindRoomCall(int32_t hash);
}  // namespace detail

template <typename Class>
class RoomCallList {
public:
    explicit RoomCallList(void (*describe)(RoomCallList&)) { describe(*this); }

    template <auto Method>
    void Add() {
        using Remote = detail::RemoteCall<Method>;
        constexpr std::string_view name = detail::MethodName<Method>();
        Remote::Info = {name, FunctionHash(FullTypeName<Class>, name), &Remote::Run};
        detail::Register(Remote::Info);
    }
};

}  // namespace engine
