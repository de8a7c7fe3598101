#pragma once

#include "engine/relay/RoomView.h"
#include "engine/scene/SceneObject.h"
#include "game/fright/Flight.h"
#include "game/match/RemoteBody.h"

#include <optional>

namespace engine {
class Animator;
class NavMeshAgent;
}  // namespace engine

namespace game {

class MPHealth;

// Somebody on foot in the street of a room. He does one thing at a time, flees from shots, and stays where he died.
//
// He thinks on the peer that owns his RoomView: the player who created him, or the master client if he is of the room. The next
// one sets him going again. Elsewhere he is a copy without an agent, which goes the way that it is sent.
class StreetWalker : public Component, public RoomStream {
public:
    bool ThinksHere() const { return thinks_ == true && IsActiveAndEnabled(); }
    bool IsDead() const { return isDead_; }
    virtual std::string_view Doing() const = 0;  // in a word, for the layer "street"

    void WriteState(NetWriter& out) override;
    void ReadState(NetReader& in, const RoomMessage& message) override;

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnStart() override { FollowOwner(); }
    void OnStep() override;
    void OnFrame() override;

protected:
    // These run where he thinks, and only while he lives, but for the last one.
    virtual void Begin() = 0;
    virtual void ReactToShot() = 0;
    virtual bool FleesOnlyWhenHit() const { return false; }  // he is used to shots at others
    virtual void OnKilled() {}

    NavMeshAgent& Agent() const { return *agent_; }
    void Do(Routine routine);  // instead of what he did
    void DoNothing() { routine_.Stop(); }
    Routine Flee();   // away from whoever shoots; it ends where he feels safe
    void CalmDown();  // he walks again
    bool HasArrived() const;
    void Lean(bool isLeaning);

    int fleeingPriority = 50;  // of his agent, from the first hit on

private:
    void FollowOwner();
    bool TakeFright(const Vec3& danger, float reach);
    void Die();

    Ref<NavMeshAgent> agent_;
    Ref<Animator> animator_;
    Ref<MPHealth> health_;
    Flight flight_;
    bool knowsWayOut_ = false;
    float calmSpeed_ = 0;  // m/s
    RoutineHandle routine_;
    RemoteBody body_;
    std::optional<bool> thinks_;  // none until he starts
    bool isDead_ = false, isLeaning_ = false;
};

// A random place to walk to, on ground of these areas. None when there is none within the radius.
std::optional<Vec3> RandomPlaceNear(const Vec3& center, float radius, uint32_t areas);

}  // namespace game
