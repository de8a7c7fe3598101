/*
 * Registers the components of the test game: which fields are synchronised, which hook hears of a
 * change and which methods can be called across the network. The purse limits its state to its
 * owner, unlike the pawn.
 */
#include "tests/engine/net/TestGame.h"

#include "engine/net/Networked.h"

namespace engine::test_game {

COMPONENT(Pawn) { field("name", &Pawn::name); }
NETWORKED(Pawn, "Test.Pawn") {
    net.Variable(&Pawn::name);
    net.Variable(&Pawn::health, &Pawn::OnHealth);
    net.Variable(&Pawn::target);
    net.Collection(&Pawn::scores);
    net.Collection(&Pawn::timers);
    net.Command<&Pawn::CmdSay>();
    net.Command<&Pawn::CmdAim>();
    net.Call<&Pawn::RpcHear>();
    net.CallToOthers<&Pawn::RpcWave>();
    net.CallToOne<&Pawn::TargetWhisper>();
}

COMPONENT(Purse) {}
NETWORKED(Purse, "Test.Purse") {
    net.StateToOwnerOnly();
    net.Variable(&Purse::coins);
}

COMPONENT(Doorman) {}

COMPONENT(TestManager) { field.Base<NetworkManager>(); }

}  // namespace engine::test_game
