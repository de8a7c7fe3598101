/*
 * Gives each peer its own copy of one hilly landscape and brings the peers into one room, so that
 * tests can compare a character with its copies. Join prepares a peer and runs time while it
 * connects; then AddCharacter builds the same character on the peers given, and Character finds it
 * by the id of its view. Stage, RoomClient and Assets work on the current peer, so such calls
 * belong inside Do.
 */
#pragma once

#include "engine/physics/Colliders.h"
#include "engine/relay/RoomView.h"
#include "engine/scene/Describe.h"
#include "game/match/MPCharacterTransformMonitor.h"
#include "game/rig/InputHandler.h"
#include "game/rig/ThirdPersonController.h"
#include "tests/engine/relay/TestRooms.h"

// Characters on hills, each with copies on the peers of all others. One file of a program can include this.
namespace game {

struct HillGuest : Component, RoomCallbacks {
    void OnEnable() override { ListenToRooms(*this); }
    void OnDisable() override { StopListening(); }
    void OnConnectedToMaster() override { RoomClient::JoinOrCreateRoom("Hills", {}); }
};
COMPONENT(HillGuest) {}

class HillRoom : public TestRooms {
public:
    // Slopes of up to 30 degrees.
    static float HeightAt(float x, float z) { return std::sin(z * 0.35f) + 0.25f * std::sin(x * 0.6f + z * 0.9f); }

    HillRoom() { Serve(); }

    TestPeer& Join(const std::string& name, const LinkConditions& line = {}) {
        TestPeer& peer = AddPlayer(name, line);
        peer.Do([] {
            Stage& stage = Stage::Current();
            stage.Create("Hills").Add<MeshCollider>().SetMesh(Hills());
            stage.Create("Guest").Add<HillGuest>();
            RoomClient::Connect(Assets::Create<RoomServiceSettings>("Rooms"));
        });
        // The wait grows with the delay of the line, as connecting and joining take several round
        // trips: a delay of 0.1 gives 1 + 2 = 3 seconds.
        Run(1 + 20 * line.Delay);
        return peer;
    }
    // The same one on each peer that is given.
    static void AddCharacter(int32_t owner, const Vec3& place, std::initializer_list<TestPeer*> peers) {
        for (TestPeer* peer : peers) peer->Do([&] { Make(owner, place); });
    }
    // Owner 2 has view 2001, so there is one character per owner. It has to be made on the current
    // peer first.
    static SceneObject& Character(int32_t owner) { return RoomClient::FindView(owner * 1000 + 1)->Owner(); }

private:
    static CollisionMesh Hills() {
        constexpr int Cells = 150;
        CollisionMesh mesh;
        for (int i = 0; i <= Cells; ++i) {
            for (int j = 0; j <= Cells; ++j) {
                const auto x = static_cast<float>(i - Cells / 2), z = static_cast<float>(j - Cells / 2);
                mesh.Vertices.emplace_back(x, HeightAt(x, z), z);
            }
        }
        for (int i = 0; i < Cells; ++i) {
            for (int j = 0; j < Cells; ++j) {
                // Vertices are stored with z running fastest, so far is the neighbour along x. For
                // i = j = 0, near is 0 and far is 151, and the triangles 0 1 151 and 151 1 152 are
                // wound the same way.
                const uint32_t near = i * (Cells + 1) + j, far = near + Cells + 1;
                for (const uint32_t corner : {near, near + 1, far, far, near + 1, far + 1}) mesh.Triangles.push_back(corner);
            }
        }
        return mesh;
    }
    static void Make(int32_t owner, const Vec3& place) {
        SceneObject& character = Stage::Current().Copy(*Assets::LoadTemplate("Match/Character"));
        character.SetPosition(place);
        character.Add<MPCharacterTransformMonitor>();
        RoomView& view = *character.Get<RoomView>();
        view.SetId(owner * 1000 + 1);
        // Comes after the monitor is added, so that the search can meet it.
        view.FindStreams();
    }
};

}  // namespace game
