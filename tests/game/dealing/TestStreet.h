/*
 * Gives each joining peer the same small scene, with a camera, a pavement that can be walked on
 * and a damage view, and then connects it to a room. Join builds all of this inside the peer's own
 * Do, runs the caller's `prepare`, and connects last, so the scene stands before the room is
 * entered. StreetGuest hears of the connection through its callback and joins or creates the one
 * room "Street", where the peers meet.
 */
#pragma once

#include "engine/camera/VirtualCamera.h"
#include "engine/navigation/NavMeshSurface.h"
#include "engine/physics/Colliders.h"
#include "engine/relay/RoomView.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/match/MPDamageCallbacks.h"
#include "tests/engine/relay/TestRooms.h"

// A pavement on which players meet people of the street, each as a peer. One file of a program can include this.
namespace game {

struct StreetGuest : Component, RoomCallbacks {
    void OnEnable() override { ListenToRooms(*this); }
    void OnDisable() override { StopListening(); }
    void OnConnectedToMaster() override { RoomClient::JoinOrCreateRoom("Street", {}); }
};
COMPONENT(StreetGuest) {}

class TestStreet : public TestRooms {
public:
    TestStreet() { Serve(); }

    // `prepare` adds to the peer's street before it joins the room.
    TestPeer& Join(const std::string& name, const std::function<void()>& prepare = {}, const LinkConditions& line = {}) {
        TestPeer& peer = AddPlayer(name, line);
        // Captures by reference, `prepare` and `peer` included, so this has to run before Join
        // returns.
        peer.Do([&] {
            Stage& stage = Stage::Current();
            SceneObject& camera = stage.Create("MainCamera");
            camera.SetTag("MainCamera");
            camera.Add<SceneCamera>();
            camera.Add<CameraDirector>();
            for (const char* name : {"PlayerFollowCamera", "PlayerFollowCameraWeaponAim"}) {
                auto& view = stage.Create(name).Add<VirtualCamera>();
                view.SetEnabled(false);
                view.offset = {0.6f, 0, -3};
                view.turnsWithTarget = true;
            }
            SceneObject& pavement = stage.Create("Pavement");
            // The box is 1 high and centred at -0.5, so its top lies at height 0.
            pavement.SetPosition(Up * -0.5f);
            pavement.Add<BoxCollider>().SetSize({60, 1, 60});
            // Set before Build, so that the mesh is made with the area already known.
            pavement.Add<NavMeshModifier>().area = NavArea::Pedestrians;
            pavement.Add<NavMeshSurface>().Build();
            SceneObject& damage = stage.Create("Damage");
            damage.Add<RoomView>().SetId(5);
            damage.Add<MPDamageCallbacks>().syncPropHealth = true;
            if (prepare) prepare();

            stage.Create("Guest").Add<StreetGuest>();
            auto& settings = Assets::Create<RoomServiceSettings>("Street");
            for (const char* each : {"Dealing/People/Pedestrian", "Match/Character"})
                settings.templates.emplace_back(*Assets::LoadTemplate(each));
            RoomClient::Connect(settings);
        });
        // The wait grows with the line's delay: a Delay of 0.1 makes it 1 + 20 * 0.1 = 3.
        Run(1 + 20 * line.Delay);
        return peer;
    }
};

}  // namespace game
