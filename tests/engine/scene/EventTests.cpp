/*
 * Checks that events survive what their listeners do while being raised: removing themselves or
 * others, adding new ones, destroying the owner or the event itself, and throwing. Most tests
 * record who was called and compare this after each round. The last one counts logged errors,
 * because a failing listener must not stop the frame.
 */
#include "engine/scene/Event.h"

#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

#include <gmock/gmock.h>

namespace engine {
namespace {

using testing::ElementsAre;

TEST(Events, ListenersComeAndGoWhileRaised) {
    Event<int> event;
    event(0);
    std::vector<std::string> heard;
    const auto hear = [&](const char* who) { return [&, who](int value) { heard.push_back(who + std::to_string(value)); }; };
    int second = 0, self = 0;
    event.Add([&](int value) {
        // In round 2 the second listener is removed before its turn and hears nothing more. The
        // new one is added during that round and hears only from round 3 on.
        if (value == 2) event.Remove(second), event.Add(hear("new"));
    });
    // Uses its capture after removing itself, so the function must live on until its call ends.
    self = event.Add([&, big = std::string(100, 'x')](int) {
        event.Remove(self);
        heard.push_back(big.substr(0, 1));
    });
    second = event.Add(hear("second"));
    event.Add(hear("last"));
    event(1);
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre("x", "second1", "last1"));
    event(2);
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre("last2"));
    event(3);
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre("last3", "new3"));
}

TEST(Events, ListenersVanishWithTheirOwner) {
    Stage stage;
    SceneObject& owner = stage.Create("Owner");
    Event<> event;
    int count = 0;
    event.Add(&owner, [&] { ++count; });
    // The owner dies in the middle of the round, so the third listener is not called and the count
    // stays at 1.
    event.Add(&owner, [&] { DestroyNow(&owner); });
    event.Add(&owner, [&] { ++count; });
    event();
    EXPECT_EQ(count, 1);
    EXPECT_FALSE(event.HasListeners());
    event();
    EXPECT_EQ(count, 1);
}

TEST(Events, AListenerMayDestroyTheEvent) {
    auto event = std::make_unique<Event<>>();
    int count = 0;
    // The event is gone after the first listener, yet the round is finished and the second one
    // still counts.
    event->Add([&] { event.reset(); });
    event->Add([&] { ++count; });
    (*event)();
    EXPECT_EQ(count, 1);
}

TEST(Events, AListenerThatFollowsAnEmptyRefEndsNeitherTheFrameNorTheProgram) {
    const LogCapture log;
    {
        Stage stage;
        const auto fail = [](auto&&...) { Ref<SceneObject>()->SetActive(false); };
        stage.OnStepsBegin.Add(fail);
        stage.OnStepsEnd.Add(fail);
        stage.OnDrawing.Add(fail);
        stage.OnSceneUnloading.Add(fail);
        const Ref<SceneObject> leaving = stage.Create("Leaving");
        stage.UnloadScene(*leaving->GetScene());
        stage.Frame();
        EXPECT_FALSE(leaving);
        stage.Create("Unloaded by the destructor of the stage");
    }
    // One error each for the beginning of the steps, their end and the drawing, and two for
    // unloading: once on request and once when the stage is destroyed. The log is declared outside
    // the block to catch that last one.
    EXPECT_EQ(log.Count(LogLevel::Error), 5);
}

}  // namespace
}  // namespace engine
