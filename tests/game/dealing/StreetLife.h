#pragma once

#include "engine/base/Random.h"
#include "game/character/MPHealth.h"
#include "game/dealing/corner/SellPoint.h"
#include "game/dealing/people/EmployeeController.h"
#include "game/dealing/people/NPCStateMachine.h"
#include "game/dealing/people/SupplierGlobalController.h"
#include "game/dealing/screens/UIController.h"
#include "tests/game/dealing/TestDealers.h"

#include <array>

namespace game {

// Four players who do anything that one can do in the street, at random: buy, sell, hire, restock, call, shoot and leave.
class StreetLife : public TestDealers {
public:
    int Purchases = 0, Hired = 0, Shots = 0, Visits = 0;
    int WrongAccounts = 0;  // frames in which goods or cash had come from nowhere, or were gone

    explicit StreetLife(uint32_t seed = 1) : random_(RandomGenerator::FromIndex(seed)) {
        for (Person& person : people_) person.Peer = &Join(person.Name, {.Delay = 0.08f});
    }

    TestPeer& First() { return *people_[0].Peer; }

    void Live(float seconds) {
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) {
            Frame();
            for (Person& person : people_) person.Peer->Do([&] { Live(person); });
        }
    }

    // All but the first one leave, and whoever works for that one dies. Then the street is as it was in the beginning.
    void ComeToRest() {
        for (Person& person : people_) {
            if (&person != people_.data()) Remove(*std::exchange(person.Peer, nullptr));
        }
        RunUntil(20, [&] { return First().Do(FindDealer) != nullptr; });
        First().Do([] {
            Ref(DialogueManager::Instance->Get())->Stop();
            Dealer().ExitSellMode(/*isLeftToEmployee=*/false);
        });
        Run(8);
        First().Do([] {
            for (EmployeeController* employee : Stage::Current().FindAll<EmployeeController>())
                Ref(employee->Owner().Get<MPHealth>())->ImmediateDeath();
        });
        Run(60);
    }

private:
    struct Person {
        const char* Name = "";
        TestPeer* Peer = nullptr;
        Ref<PlayerController> Player = {};  // as whom he came last
        float UntilNext = 0;                // s; before he does something
        bool IsBuying = false;
        int Bought = 0, Lost = 0, Recruited = 0;
        std::vector<std::pair<Ref<SceneObject>, int>> Employees = {};  // and what each is worth
    };

    void Live(Person& person) {
        PlayerController* player = FindDealer();
        if (!player) return;
        if (person.Player != player) {
            ++Visits;
            person = {.Name = person.Name, .Peer = person.Peer, .Player = player};
        }
        if (!Ref(DialogueManager::Instance->Get())->IsRunning()) CheckAccounts(person);
        person.UntilNext -= 1 / 60.0f;
        if (person.UntilNext > 0) return;
        person.UntilNext = random_.NextFloat(0.3f, 3);
        Act(person);
    }

    static int Worth(int32_t bags, int32_t cash) { return 10 * bags + cash; }

    // A sale turns a bag into cash of the same worth, and what is given only changes hands. So nothing but a purchase makes a
    // player richer, always by the same, and an employee who goes for ever takes along what he has.
    void CheckAccounts(Person& person) {
        constexpr int Gain = 10 * 30 - 20;
        const PlayerController& player = *person.Player;
        if (std::exchange(person.IsBuying, false)) ++person.Bought, ++Purchases;
        Hired += std::max(player.playerRecruited - std::exchange(person.Recruited, player.playerRecruited), 0);
        for (EmployeeController* employee : Stage::Current().FindAll<EmployeeController>()) {
            if (employee->EmployerPlayer != player.Owner()) continue;
            auto known =
                std::ranges::find(person.Employees, Ref(employee->Owner()), [](const auto& entry) { return entry.first; });
            if (known == person.Employees.end()) known = person.Employees.insert(known, {employee->Owner(), 0});
            known->second = Worth(employee->drugs[PlayerController::Weed], employee->dealerCash);
        }
        int worth = Worth(player.drugs.at(PlayerController::Weed).Count, player.playerCash);
        std::erase_if(person.Employees, [&](const auto& entry) {
            (entry.first ? worth : person.Lost) += entry.second;
            return !entry.first;
        });
        WrongAccounts += worth + person.Lost != person.Bought * Gain;
    }

    void Act(Person& person) {
        PlayerController& player = *person.Player;
        DialogueManager& talk = *Ref(DialogueManager::Instance->Get());
        const auto is = [&](float chance) { return random_.NextFloat() < chance; };
        if (talk.IsRunning()) {
            const std::vector<std::string> answers = talk.Answers();
            const auto chosen = static_cast<size_t>(random_.NextInt(0, static_cast<int>(answers.size())));
            person.IsBuying |= answers[chosen].starts_with("Thirty bags");
            talk.Choose(chosen);
        } else if (is(0.01f)) {
            Ref(Stage::Current().FindFirst<RoomManager>())->scene = "Game2";
            RoomClient::LeaveRoom();
        } else if (is(0.1f)) {
            Shoot(player);
        } else if (is(0.05f)) {
            Ref(player.Owner().Get<UIController>())->CallToMeFunction(player.Owner());
        } else if (is(player.sellMode ? 0.03f : 0.6f)) {
            PressUse();
        } else if (!player.sellMode && player.drugs[PlayerController::Weed].Count > 0) {
            GoSomewhere();  // without goods he waits for his supplier
        }
    }

    template <typename T>
    T* AnyOf(const std::vector<T*>& all) {
        return all.empty() ? nullptr : all[static_cast<size_t>(random_.NextInt(0, static_cast<int>(all.size())))];
    }

    // To a corner, or to somebody to talk to.
    void GoSomewhere() {
        std::vector<SceneObject*> places;
        for (const SellPoint* point : SellPoint::All()) places.push_back(&point->Owner());
        for (const EmployeeController* employee : Stage::Current().FindAll<EmployeeController>())
            places.push_back(&employee->Owner());
        for (const SupplierGlobalController* supplier : Stage::Current().FindAll<SupplierGlobalController>())
            places.push_back(&supplier->Owner());
        StandAt(*AnyOf(places));
    }

    // The master client decides what a shot does.
    void Shoot(const PlayerController& player) {
        const NPCStateMachine* victim = AnyOf(Stage::Current().FindAll<NPCStateMachine>());
        if (!victim || !RoomClient::IsMasterClient()) return;
        ++Shots;
        Ref(victim->Owner().Get<MPHealth>())
            ->Damage({.Amount = 60, .Position = victim->Owner().Position(), .Source = {.Owner = player.Owner()}});
    }

    RandomGenerator random_;
    std::array<Person, 4> people_{{{"Ann"}, {"Ben"}, {"Cem"}, {"Dan"}}};
};

// Of a street that has come to rest, in the words of the current peer: what is left over.
inline std::string Leftovers() {
    std::string found;
    for (const NPCStateMachine* somebody : Stage::Current().FindAll<NPCStateMachine>()) {
        if (somebody->currentNPCType != NPCStateMachine::NPCType::Supplier) found += somebody->Name() + " is still there. ";
    }
    for (const SellPoint* point : SellPoint::All()) {
        if (point->inUse) found += point->Name() + " is still taken. ";
    }
    return found;
}

}  // namespace game
