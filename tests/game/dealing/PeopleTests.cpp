#include "engine/people/Person.h"
#include "game/character/MPHealth.h"
#include "game/dealing/people/PedestrianSpawner.h"
#include "game/dealing/people/PedestrianStateMachine.h"
#include "tests/game/dealing/TestStreet.h"
#include "tests/game/match/TestShooters.h"

#include <gmock/gmock.h>

#include <map>

namespace game {
namespace {

struct Street : testing::Test, TestStreet {
    using TestStreet::Run;

    template <typename T>
    static std::map<int32_t, T*> All() {
        std::map<int32_t, T*> all;
        for (T* each : Stage::Current().FindAll<T>()) all[RoomView::IdOf(&each->Owner())] = each;
        return all;
    }
    // The others' copy of each may lag behind by a step or two.
    template <typename T>
    static void ExpectSame(TestPeer& owner, TestPeer& other) {
        std::map<int32_t, Vec3> places;
        owner.Do([&] {
            for (const auto& [id, each] : All<T>()) places[id] = each->Owner().Position();
        });
        other.Do([&] {
            const auto copies = All<T>();
            EXPECT_EQ(copies.size(), places.size());
            for (const auto& [id, place] : places) {
                ASSERT_TRUE(copies.contains(id));
                EXPECT_LT(Distance(copies.at(id)->Owner().Position(), place), 1) << id;
            }
        });
    }
};

struct Pedestrians : Street {
    static void AddSpawner() {
        auto& spawner = Stage::Current().Create("Pedestrians").Add<PedestrianSpawner>();
        spawner.pedestrianToSpawn = *Assets::LoadTemplate("Dealing/People/Pedestrian");
        spawner.spawnAmount = 6;
    }
    TestPeer &ann = Join("Ann", AddSpawner), &ben = Join("Ben", AddSpawner);
};

TEST_F(Pedestrians, WanderOnEveryScreenAndGoOnUnderTheNextMaster) {
    TestPeer& cem = Join("Cem", AddSpawner);
    const auto looks = [](TestPeer& peer) {
        return peer.Do([] {
            std::vector<std::string> all;
            for (const auto& [id, each] : All<PedestrianStateMachine>())
                all.push_back(each->Owner().Get<Person>()->recipe->Name());
            return all;
        });
    };
    EXPECT_EQ(looks(ann).size(), 6);
    EXPECT_EQ(looks(ben), looks(ann));
    EXPECT_EQ(looks(cem), looks(ann));
    Run(10);
    ExpectSame<PedestrianStateMachine>(ann, cem);

    ann.Do([] { RoomClient::Disconnect(); });
    Run(1);
    std::map<int32_t, Vec3> before;
    ben.Do([&] {
        for (const auto& [id, each] : All<PedestrianStateMachine>()) before[id] = each->Owner().Position();
    });
    Run(15);
    ben.Do([&] {
        for (const auto& [id, each] : All<PedestrianStateMachine>())
            EXPECT_GT(Distance(each->Owner().Position(), before[id]), 0.5f);
    });
    ExpectSame<PedestrianStateMachine>(ben, cem);
}

// Ben shoots, Ann is the master client and leads whom he hits, and Cem comes when it is over.
TEST_F(Pedestrians, FleeFromAShooterAndStayDead) {
    ben.Do([] { RoomClient::Instantiate("Character", Up * 0.1f); });
    Run(2);
    const int32_t victim = ann.Do([] { return All<PedestrianStateMachine>().begin()->first; });
    const auto person = [&](TestPeer& peer) { return peer.Do([&] { return All<PedestrianStateMachine>().at(victim); }); };
    const auto shoot = [&] {
        ben.Do([] { Input::Current().Press(MouseButton::Right); });
        for (int frame = 0; frame < 40; ++frame) {
            ben.Do([&] { TurnViewTo(All<PedestrianStateMachine>().at(victim)->Owner().Position() + Up * 1.1f); });
            Frame();
        }
        ben.Do([] { Input::Current().Press(MouseButton::Left); });
        Run(0.1f);
        ben.Do([] { Input::Current().Release(MouseButton::Left); });
        Run(0.4f);
    };
    const auto flees = [&] { return person(ann)->currentState == PedestrianStateMachine::NPCState::Run; };
    for (int shot = 0; shot < 5 && !flees(); ++shot) shoot();
    EXPECT_TRUE(flees());
    EXPECT_FALSE(person(ann)->IsDead());
    for (int shot = 0; shot < 20 && !person(ann)->IsDead(); ++shot) shoot();
    TestPeer& cem = Join("Cem", AddSpawner);
    for (TestPeer* peer : {&ann, &ben, &cem}) {
        EXPECT_TRUE(person(*peer)->IsDead());
        EXPECT_FALSE(person(*peer)->Owner().Get<MPHealth>()->IsAlive());
    }
    ann.Do([] { RoomClient::Disconnect(); });
    Run(3);
    for (TestPeer* peer : {&ben, &cem}) EXPECT_TRUE(person(*peer)->IsDead());
    ExpectSame<PedestrianStateMachine>(ben, cem);
}

}  // namespace
}  // namespace game
