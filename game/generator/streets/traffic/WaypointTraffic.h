#pragma once

#include "engine/base/Random.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Component.h"
#include "game/Game.h"
#include "game/generator/streets/traffic/CarShape.h"
#include "game/generator/streets/traffic/Detour.h"
#include "game/generator/streets/traffic/DetourSearch.h"
#include "game/generator/streets/traffic/Driving.h"
#include "game/generator/streets/traffic/Lanes.h"

#include <array>
#include <optional>

namespace engine {
class AudioSource;
class MeshRenderer;
}  // namespace engine

namespace game {

struct Shove;

struct PlaceOnWay {
    static constexpr int None = -1;

    // Lanes: that a car comes from, that its front bumper is on, and the next two.
    int Last = None;
    std::array<int, 3> Way{None, None, None};
    float Front = 0;  // metres of its lane that lie behind the bumper
};

struct WaypointCar : PlaceOnWay {
    Ref<SceneObject> Object;  // inactive while the car waits to appear
    Ref<MeshRenderer> Looks;
    Ref<AudioSource> Engine;  // none: it is silent
    CarShape Shape;
    int Home = None;  // the lane on which it appears
    float Speed = 0;
    bool MayEnter = false;   // the junction ahead
    bool HasChosen = false;  // where it leaves that junction
    float Waited = 0;        // seconds at a green light, for others to cross
    float Standing = 0;      // seconds
    float Free = 0;          // metres until something that is no car of the traffic, by its last look
    float UntilLook = 0;     // seconds
    bool MakesWay = false;   // for a player's car
    float Aside = 0;         // metres towards the kerb
    float Turned = 0;        // degrees to the right of its lane
    float WheelTurn = 0;     // radians
    bool IsBraking = false;
    std::optional<Detour> Round;          // that it drives; none: it follows its lane
    std::optional<Detour> Wanted;         // that it will drive once others let it through
    std::optional<DetourSearch> Search;   // for the next one that it wants
    std::optional<PlaceOnWay> TurnsBack;  // the oncoming lane, if it has given up and looks for a way there
    float HeldUp = 0;                     // seconds that it has stood before that while it could have driven
    float NextHoot = 0, NextPlan = 0;     // of these
    bool IsBeforePeople = false;          // who mostly walk on
    bool IsBeforeDriver = false;          // of a player's car, who may wait for green, too
    bool WaitsForGreen = false;           // since what it wants leads into the junction

    // Somebody has pushed it off its lane. Then its detour holds only the place where it stands.
    bool IsAstray = false;
    Vec3 Slide{0, 0, 0};   // m/s
    float Spin = 0;        // radians a second
    float SinceShove = 0;  // seconds

    bool IsDriving() const { return Way[0] != None; }
    const Detour* NeededDetour() const;                                       // that others keep clear
    float NeededRoom() const { return Shape.Length + Driving::StandingGap; }  // in a queue
};

// Drives cars along the routes below an object, and along all that those lead to. They are scenery: each player sees his own,
// and a server that nobody plays on has none. They stop for whatever stands in their way.
class WaypointTraffic final : public Component {
public:
    Ref<SceneObject> routes;

    std::span<const WaypointCar> Cars() const { return cars_; }
    std::span<const Lane> Lanes() const { return lanes_; }
    void Restart();                                                   // after the routes have changed
    Vec3 Shove(const SceneObject& object, const game::Shove& shove);  // see ShoveTraffic

    void OnFrame() override;

private:
    // What is on a lane, noted anew in each step.
    struct Use {
        std::vector<int> Cars;  // with their front bumper on it, the first ones first
        float LastBack = 0;     // the tail of the last car that takes the lane; -Endless while one is about to come
        float End = 0;          // where somebody can't get on; mostly Endless
        float Taken = 0;        // metres that cars need here, with those that are about to come out of a junction
        float LongestWait = 0;  // of cars that want to take this lane through the junction
    };

    struct CarAhead {
        float Room;  // from bumper to bumper
        float Speed;
    };
    struct Spot {
        int Lane;
        float Front;  // see WaypointCar
    };

    void Begin();
    void NoteUse();
    void Drive(int index, float seconds);
    void Advance(WaypointCar& car, float seconds);
    void Show(WaypointCar& car) const;
    bool HasCameraInside(const WaypointCar& car) const;

    CarAhead FindCarAhead(int index) const;
    bool MayPassLights(const WaypointCar& car) const;
    bool MayEnterJunction(int index, float seconds, bool isNear);
    bool HasToGiveWay(const WaypointCar& car) const;
    float RoomOn(int lane) const;
    bool IsInRing(const WaypointCar& car) const;
    float LookForPeople(WaypointCar& car) const;
    void LookForPlayers(WaypointCar& car);

    // Round what stands in its way: see GoingRound.cpp.
    void GoRound(int index, float seconds);
    void SetOutOnDetour(int index, float seconds);
    void PlanDetour(WaypointCar& car);
    DetourSearch LookForWayRound(const WaypointCar& car) const;
    float RoomBehind(const WaypointCar& car, Detour::Pose pose) const;
    DrivingLine LineOf(const PlaceOnWay& place) const;
    ObstacleMap ObstaclesNear(const Vec3& place, const SceneObject& except) const;
    std::optional<PlaceOnWay> FindOncomingLane(const WaypointCar& car);
    void ReturnToLane(WaypointCar& car) const;
    Vec3 WayOnLane(const PlaceOnWay& car, float ahead) const;
    bool IsFreeOfTraffic(const WaypointCar& car, const Detour& detour) const;
    static bool IsInWay(const CarShape& shape, const Detour& detour, const Vec3& place, float width, bool follows);
    bool Follows(const WaypointCar& car, const WaypointCar& ahead) const;
    bool IsNeededForDetour(const WaypointCar& car, const Spot& spot) const;
    float RoomBeforeDetours(const WaypointCar& car) const;
    float RoomOnDetour(const WaypointCar& car) const;
    bool IsBlockedBehind(const WaypointCar& car, const Detour::Pose& pose, float gap) const;
    size_t CountTouched(const WaypointCar& car, const QueryBox& box) const;
    size_t CountTouched(const WaypointCar& car, const Detour::Pose& pose) const;

    // Pushed by a player: see Shoving.cpp.
    void Slide(WaypointCar& car, float seconds);
    static Vec3 MiddleOf(const WaypointCar& car);

    void ChooseStreet(WaypointCar& car);
    bool IsBarred(int lane) const;
    int AnyNext(int lane);
    Spot AnySpot(const WaypointCar& car);
    void SetOut(WaypointCar& car, const Spot& spot);
    bool HasPlace(const WaypointCar& car, const Spot& spot) const;
    void MoveOutOfSight(WaypointCar& car);
    bool IsSeen(const Vec3& position) const;
    QueryFilter Strangers() const;  // whatever is neither ground nor a post

    float ToLine(const WaypointCar& car) const { return LaneAt(car.Way[0]).Length - car.Front; }
    // Ahead of its front bumper; what is negative lies behind.
    Spot SpotOnWay(const PlaceOnWay& car, float ahead) const;
    Vec3 PointOnWay(const PlaceOnWay& car, float ahead) const;

    Lane& LaneAt(int index) { return lanes_[static_cast<size_t>(index)]; }
    const Lane& LaneAt(int index) const { return lanes_[static_cast<size_t>(index)]; }
    Use& UseOf(int index) { return uses_[static_cast<size_t>(index)]; }
    const Use& UseOf(int index) const { return uses_[static_cast<size_t>(index)]; }

    bool hasBegun_ = false;
    size_t nextToMove_ = 0;
    std::vector<Lane> lanes_;
    std::vector<Use> uses_;
    std::vector<WaypointCar> cars_;
    std::vector<int> goingRound_;  // something that stands in their way
    int searching_ = 0;            // so many look for a way round it
    RandomGenerator random_{1};
};

}  // namespace game
