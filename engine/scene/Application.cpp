/*
 * Turns wishes to quit or pause into flags, one set for each peer, and lets listeners hear of them
 * and hold back a quit.
 */
#include "engine/scene/Application.h"

#include "engine/base/Guarded.h"
#include "engine/base/Peer.h"

namespace engine {

Application& Application::Current() {
    static PerPeer<Application> application;
    return *application;
}

void Application::AskToQuit() {
    QuitRequest request;
    RunGuarded("A listener to the player's quit", [&] { OnPlayerQuits(request); });
    if (!request.HoldBack) Quit();
}

void Application::Quit() {
    QuitRequest request;
    // wasAsked_ is set before the listeners run, so a Quit from inside one goes through, and |=
    // keeps its result if the outer one is held back.
    if (!std::exchange(wasAsked_, true)) RunGuarded("A listener to the quit", [&] { OnQuitAsked(request); });
    isQuitting_ |= !request.HoldBack;
}

void Application::SetPaused(bool isPaused) {
    if (std::exchange(isPaused_, isPaused) != isPaused) RunGuarded("A listener to the pause", [&] { OnPause(isPaused); });
}

}  // namespace engine
