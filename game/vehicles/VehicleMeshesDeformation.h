#pragma once

#include "engine/net/NetworkComponent.h"
#include "engine/scene/Event.h"
#include "game/Game.h"

namespace engine {
class MeshRenderer;
struct Mesh;
}  // namespace engine

namespace game {

// A blow, seen from the vehicle: where, and how fast what came was.
struct Dent {
    Vec3 Point{0, 0, 0}, Velocity{0, 0, 0};

    friend bool operator==(const Dent&, const Dent&) = default;
};

// Dents the meshes of a vehicle where it hits things. Everybody sees the same dents, latecomers too.
class VehicleMeshesDeformation final : public NetworkComponent {
public:
    bool UseMeshesDeformation = true;
    std::vector<Ref<MeshRenderer>> meshes;
    float impactDamage = 1, deformationRadius = 0.5f, maxDeformation = 0.5f;  // metres
    float minVelocity = 2, delayTimeDeform = 0.1f;                            // m/s; s
    float vertsRestoreSpeed = 2, minVertsDistanceToRestore = 0.002f;          // share of the way in a second; metres
    uint32_t layersToIgnore = 0;

    SyncVar<std::vector<Dent>> dents;
    Event<const Dent&> OnDented;  // for each client that is there

    void Repair();  // on the server: the dents go, by and by

    // Moves the points near the blow, none further than `maxDeformation` from where it was at first.
    void DeformationMesh(std::vector<Vec3>& points, const std::vector<Vec3>& originals, const Dent& dent) const;

    void CmdDent(const Dent& dent);

    void OnFrame() override;
    void OnContactEnter(const Contact& contact) override;

private:
    struct Body {
        Ref<MeshRenderer> Renderer;
        std::vector<Vec3> Originals, Wanted, Shown;
    };
    void Show();
    void Prepare();
    static void Apply(Body& body);

    std::vector<Body> bodies_;  // from the first dent on
    std::vector<Dent> shown_;
    double nextTimeDeform_ = 0;
    bool isRestoring_ = false, isNew_ = true;
};

}  // namespace game
