#pragma once

#include "engine/net/Wire.h"

// The messages that carry networked objects.
namespace engine::net {

// All bytes up to the end of the message.
struct Rest {
    ByteView View;
    void WriteTo(NetWriter& out) const { out.WriteBytes(View); }
    void ReadFrom(NetReader& in) { View = in.ReadBytes(in.Remaining()); }
};

// Bytes behind their number plus one.
struct Block {
    ByteView View;
    void WriteTo(NetWriter& out) const { out.Write(static_cast<uint32_t>(View.size() + 1), Rest{View}); }
    void ReadFrom(NetReader& in) { View = in.ReadBytes(std::max(in.Read<uint32_t>(), 1u) - 1); }
};

// One byte for an object of its usual size, as nearly all are.
struct Size {
    Vec3 Scale{1, 1, 1};
    void WriteTo(NetWriter& out) const {
        const bool isUsual = Scale == Vec3(1, 1, 1);
        out.Write(isUsual);
        if (!isUsual) out.Write(Scale);
    }
    void ReadFrom(NetReader& in) { Scale = in.Read<bool>() ? Vec3(1, 1, 1) : in.Read<Vec3>(); }
};

struct Invocation {
    uint32_t Object = 0;
    uint8_t Component = 0;
    int32_t Function = 0;
    Block Arguments;
};

// From a client

struct ReadyMessage {
    static constexpr std::string_view WireName = "engine.Ready";
    uint32_t SceneNumber = 0;  // that it has loaded
};

struct CommandMessage {
    static constexpr std::string_view WireName = "engine.Command";
    Invocation What;
};

// From the server

// The first one tells a client that it is admitted. It answers each with a ReadyMessage.
struct SceneMessage {
    static constexpr std::string_view WireName = "engine.Scene";
    std::string Name;  // empty: whatever it has open
    uint32_t Number = 0;
};

struct EnterPlaceMessage {
    static constexpr std::string_view WireName = "engine.EnterPlace";
    std::string Name;
    Vec3 Origin{0, 0, 0};
};

struct LeavePlaceMessage {
    static constexpr std::string_view WireName = "engine.LeavePlace";
};

struct SpawnRecord {
    struct Marks {
        bool IsFromScene = false, IsInPlace = false, IsYours = false, IsYourPlayer = false;
    };
    uint32_t Object = 0;
    Marks Is;
    std::string Source;  // its template, or its path in its scene
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;
    net::Size Size;
    uint8_t MotionEpoch = 0;
    Block State;
};

// All that comes into sight together, so that the objects can refer to each other before a hook runs.
struct SpawnMessage {
    static constexpr std::string_view WireName = "engine.Spawn";
    Rest Records;
};

struct OwnerMessage {
    static constexpr std::string_view WireName = "engine.Owner";
    uint32_t Object = 0;
    bool IsYours = false;
    Rest State;  // of the components that only the owner hears of
};

struct CallMessage {
    static constexpr std::string_view WireName = "engine.Call";
    Invocation What;
};

struct StateMessage {
    static constexpr std::string_view WireName = "engine.State";
    uint32_t Object = 0;
    Rest Changes;
};

struct DestroyMessage {
    static constexpr std::string_view WireName = "engine.Destroy";
    uint32_t Object = 0;
};

// Both ways

struct MotionMessage {
    static constexpr std::string_view WireName = "engine.Motion";
    Rest Samples;  // see motion/Motion.h
};

}  // namespace engine::net
