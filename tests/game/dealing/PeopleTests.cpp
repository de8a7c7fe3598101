#include "engine/animation/Animator.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/people/Person.h"
#include "game/character/CharacterShooting.h"
#include "game/character/MPHealth.h"
#include "game/character/NetworkInfo.h"
#include "game/dealing/corner/SellPoint.h"
#include "game/dealing/dialogue/DialogueManager.h"
#include "game/dealing/people/Customer.h"
#include "game/dealing/people/Dealer.h"
#include "game/dealing/people/EmployeeController.h"
#include "game/dealing/people/NPCStateMachine.h"
#include "game/dealing/people/NewPedestrianModelSelector.h"
#include "game/dealing/people/PedestrianMovement.h"
#include "game/dealing/people/PedestrianSpawner.h"
#include "game/dealing/people/PedestrianStateMachine.h"
#include "game/dealing/screens/PhoneController.h"
#include "game/dealing/screens/UIController.h"
#include "tests/game/dealing/TestDealers.h"
#include "tests/game/dealing/TestStreet.h"
#include "tests/game/match/TestShooters.h"

#include <gmock/gmock.h>

#include <map>

namespace game {
namespace {

Vec3 RoomPlace(TestPeer& peer, int32_t view) {
    return peer.Do([&] { return Ref(RoomView::ObjectOf(view))->Position(); });
}

// One pull of the trigger, at whom the peer sees.
void Shoot(TestRooms& rooms, TestPeer& peer, int32_t victim) {
    peer.Do([] { Input::Current().Press(MouseButton::Right); });
    for (int frame = 0; frame < 40; ++frame) {
        peer.Do([&] { TurnViewTo(RoomView::ObjectOf(victim)->Position() + Up * 1.1f); });
        rooms.Frame();
    }
    peer.Do([] { Input::Current().Press(MouseButton::Left); });
    rooms.Run(0.1f);
    peer.Do([] { Input::Current().Release(MouseButton::Left); });
    rooms.Run(0.4f);
}

struct Pavement : testing::Test, TestStreet {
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

struct Pedestrians : Pavement {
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

TEST_F(Pavement, FillsThoughItsFirstPlayerLeavesAtOnce) {
    const auto addSlowSpawner = [] {
        Pedestrians::AddSpawner();
        Ref(Stage::Current().FindFirst<PedestrianSpawner>())->spawnDelay = 1;
    };
    TestPeer &ann = Join("Ann", addSlowSpawner), &ben = Join("Ben", addSlowSpawner);
    ann.Do([] { RoomClient::Disconnect(); });
    Run(10);
    EXPECT_EQ(ben.Do([] { return All<PedestrianStateMachine>().size(); }), 6);
}

TEST_F(Pedestrians, RunFromTheSoundOfAShotAndCalmDown) {
    ben.Do([] { RoomClient::Instantiate("Character", Up * 0.1f); });
    Run(2);
    const auto count = [&](PedestrianStateMachine::NPCState state) {
        return ann.Do([&] {
            return std::ranges::count(Stage::Current().FindAll<PedestrianStateMachine>(), state,
                                      &PedestrianStateMachine::currentState);
        });
    };
    EXPECT_EQ(count(PedestrianStateMachine::NPCState::Run), 0);
    ben.Do([] { Input::Current().Press(MouseButton::Left); });  // at nobody
    Run(0.5f);
    ben.Do([] { Input::Current().Release(MouseButton::Left); });
    Run(0.2f);
    EXPECT_EQ(count(PedestrianStateMachine::NPCState::Run), 6);
    Run(25);
    EXPECT_EQ(count(PedestrianStateMachine::NPCState::Run), 0);
    ann.Do([] {
        for (const auto* each : Stage::Current().FindAll<PedestrianStateMachine>())
            EXPECT_LT(Length(Ref(each->Owner().Get<NavMeshAgent>())->Velocity()), 2);
    });
}

// Ben shoots, Ann is the master client and leads whom he hits, and Cem comes when it is over.
TEST_F(Pedestrians, FleeFromAShooterAndStayDead) {
    ben.Do([] { RoomClient::Instantiate("Character", Up * 0.1f); });
    Run(2);
    const int32_t victim = ann.Do([] { return All<PedestrianStateMachine>().begin()->first; });
    const auto person = [&](TestPeer& peer) { return peer.Do([&] { return All<PedestrianStateMachine>().at(victim); }); };
    const auto flees = [&] { return person(ann)->currentState == PedestrianStateMachine::NPCState::Run; };
    for (int shot = 0; shot < 5 && !flees(); ++shot) Shoot(*this, ben, victim);
    EXPECT_TRUE(flees());
    EXPECT_FALSE(person(ann)->IsDead());
    for (int shot = 0; shot < 20 && !person(ann)->IsDead(); ++shot) Shoot(*this, ben, victim);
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

template <typename T>
T& AddWalker(const Vec3& place) {
    SceneObject& object = Stage::Current().Create("Somebody");
    object.SetPosition(place);
    object.Add<RoomView>().SetId(RoomClient::AllocateViewId(RoomClient::LocalPlayer()->ActorNumber()));
    object.Add<NetworkInfo>();
    object.Add<NavMeshAgent>();
    object.Add<Animator>();
    object.Add<DialogueTrigger>();
    return object.Add<T>();
}

struct OldHands : Pavement {
    TestPeer& ann = Join("Ann");
};

TEST_F(OldHands, DealWithEachOther) {
    ann.Do([] {
        const auto& dealer = AddWalker<class Dealer>(Zero);  // there is a function of that name, too
        AddWalker<Customer>({0, 0, 8}).dealerToGoTo = dealer.Owner();
    });
    Run(4);
    const auto customer = [] { return Stage::Current().FindFirst<Customer>(); };
    ann.Do([&] { EXPECT_LT(customer()->Owner().Position().z, 2.5f); });
    Run(3);
    ann.Do([&] { EXPECT_GT(customer()->Owner().Position().z, 2.5f); });  // the deal is done
    Run(4);
    ann.Do([&] { EXPECT_EQ(customer(), nullptr); });
}

TEST_F(OldHands, WanderAboutWhereNobodyElseSeesThem) {
    ann.Do([] {
        SceneObject& object = Stage::Current().Create("Stroller");
        object.Add<NavMeshAgent>();
        object.Add<Animator>();
        object.Add<Person>();
        object.Add<PedestrianSelector>().models = {Assets::Load<PersonRecipe>("People/PassersBy/Ada")};
        object.Add<PedestrianMovement>();
    });
    Vec3 last = Zero;
    for (int i = 0; i < 5; ++i) {
        Run(2);
        const Vec3 place = ann.Do([] { return Stage::Current().Find("Stroller")->Position(); });
        EXPECT_GT(Distance(place, last), 0.5f);
        last = place;
    }
}

// Ann hires him, and Ben shoots.
struct Employees : testing::Test, TestDealers {
    TestPeer &ann = Join("Ann"), &ben = Join("Ben");

    static NPCStateMachine* Find(NPCStateMachine::NPCType type) {
        for (auto* each : Stage::Current().FindAll<NPCStateMachine>()) {
            if (each->currentNPCType == type) return each;
        }
        return nullptr;
    }
    static bool IsAtWork() {
        const auto* employee = Find(NPCStateMachine::NPCType::Employee);
        return employee && employee->currentState == NPCStateMachine::NPCState::Dealing;
    }
    static SellPoint& Corner() { return *Ref(Stage::Current().FindFirst<SellPoint>()); }
    static void Put(const Vec3& place) { CharacterLocomotion::Local()->SetPositionAndRotation(place, Identity); }

    // Both say yes to everything.
    template <typename Condition>
    bool PlayUntil(float longest, const Condition& isTrue) {
        return RunUntil(longest, [&] {
            for (TestPeer* peer : {&ann, &ben}) {
                peer->Do([] {
                    DialogueManager* talk = DialogueManager::Instance->Get();
                    if (talk && talk->IsRunning()) talk->Choose(0);
                });
            }
            return isTrue();
        });
    }
    void Hire() {
        ASSERT_TRUE(PlayUntil(
            30, [&] { return ann.Do([] { return CharacterLocomotion::Local() && Dealer().drugs["Weed"].Count == 30; }); }));
        ann.Do([] {
            Dealer().currentSellPoint = Corner().Owner();
            Dealer().EnterSellPoint();
        });
        ASSERT_TRUE(PlayUntil(90, [&] { return ann.Do(IsAtWork); }));
    }
};

TEST_F(Employees, ComeWhenTheyAreCalledAndGoBack) {
    ASSERT_NO_FATAL_FAILURE(Hire());
    const auto takings = [] { return Find(NPCStateMachine::NPCType::Employee)->Owner().Get<EmployeeController>()->dealerCash; };
    ASSERT_TRUE(PlayUntil(40, [&] { return ann.Do(takings) > 0; }));
    const int32_t cash = ann.Do([&] {
        Put(Corner().Owner().Position() + Corner().Owner().Right() * 12.0f);
        UIController::callToMe->Raise(Dealer().Owner());
        return Dealer().playerCash + takings();
    });
    PlayUntil(6, [] { return false; });
    ann.Do([] {
        SceneObject& employee = Find(NPCStateMachine::NPCType::Employee)->Owner();
        EXPECT_LT(Distance(employee.Position(), Dealer().Owner().Position()), 2.5f);
        EXPECT_EQ(Ref(Dealer().playerUI->Get<PhoneController>())->messages.back(), "Coming over, boss");
        auto& purse = *Ref(employee.Get<EmployeeController>());
        purse.drugs["Weed"] = 2;
        Dealer().ReceiveDrugs(12);
        purse.TalkToPlayer(Dealer().Owner());
        EXPECT_TRUE(Say("along") && Say("ten"));
        EXPECT_EQ(purse.drugs["Weed"], 12);
        EXPECT_EQ(Dealer().drugs["Weed"].Count, 2);
    });
    EXPECT_TRUE(PlayUntil(10, [&] { return ann.Do(IsAtWork); }));
    EXPECT_EQ(ann.Do([] { return Dealer().playerCash; }), cash);
}

TEST_F(Employees, GetNoPistolShownByOneAnswerTooMany) {
    ASSERT_NO_FATAL_FAILURE(Hire());
    TestDealers::Run(6);
    const auto draws = [&] {
        ann.Do([] { Input::Current().Press(Key::Digit1); });
        TestDealers::Run(0.2f);
        ann.Do([] { Input::Current().Release(Key::Digit1); });
        return ann.Do([] { return Ref(Dealer().Owner().Get<CharacterShooting>())->Held() != nullptr; });
    };
    EXPECT_FALSE(draws());
    EXPECT_TRUE(draws()) << "who presses again means the pistol";
}

TEST_F(Employees, AreNotTheOnlyOnesWhoWalkUpToAPlayer) {
    ASSERT_TRUE(PlayUntil(10, [&] { return ann.Do([] { return CharacterLocomotion::Local() != nullptr; }); }));
    ann.Do([] {
        auto& dealer = AddWalker<class Dealer>(Dealer().Owner().Position() - Forward * 8.0f);
        Ref(dealer.Owner().Get<DialogueTrigger>())->conversation = "BuyerConvo";
        dealer.InitializeDealer(Dealer().Owner());
    });
    const auto loiters = [] { return Stage::Current().FindFirst<class Dealer>()->Doing() == "Loiters"; };
    EXPECT_FALSE(RunUntil(20, [&] { return ann.Do(loiters); }));  // the supplier is talking
    EXPECT_TRUE(PlayUntil(5, [&] { return ann.Do(loiters); }));
}

TEST_F(Employees, LeaveTheirCornerWhenTheyAreShot) {
    ASSERT_NO_FATAL_FAILURE(Hire());
    PlayUntil(1, [] { return false; });
    const int32_t id = ann.Do([] { return RoomView::IdOf(&Find(NPCStateMachine::NPCType::Employee)->Owner()); });
    const Vec3 place = RoomPlace(ann, id);
    EXPECT_LT(Distance(RoomPlace(ben, id), place), 0.1f);
    const auto isTaken = [](TestPeer& peer) { return peer.Do([] { return Corner().inUse; }); };
    EXPECT_TRUE(isTaken(ann) && isTaken(ben));

    ben.Do([&] { Put(place + Corner().Owner().Forward() * 4.0f); });
    const auto state = [&] { return ann.Do([&] { return RoomView::ObjectOf(id)->Get<NPCStateMachine>()->currentState; }); };
    for (int shot = 0; shot < 5 && state() == NPCStateMachine::NPCState::Dealing; ++shot) Shoot(*this, ben, id);
    PlayUntil(0.5f, [] { return false; });
    EXPECT_EQ(state(), NPCStateMachine::NPCState::Run);
    EXPECT_FALSE(isTaken(ann) || isTaken(ben));
    ann.Do([] {
        EXPECT_EQ(Dealer().recruitedCurrent, 0);
        EXPECT_EQ(Dealer().playerRecruited, 1);
    });
    // He runs home, and those who were on their way to him turn round.
    const auto countPeople = [] { return Stage::Current().FindAll<NPCStateMachine>().size(); };
    EXPECT_TRUE(PlayUntil(60, [&] { return ann.Do(countPeople) + ben.Do(countPeople) == 0; }));
}

}  // namespace
}  // namespace game
