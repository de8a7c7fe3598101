#pragma once

#include "engine/scene/Stage.h"

#include <functional>
#include <string>
#include <vector>

namespace engine {

// Writes down which hooks ran ("create Car"), and does what a test wants done inside them.
class Recorder : public Component {
public:
    static inline std::vector<std::string> Calls;
    static std::vector<std::string> TakeCalls() { return std::exchange(Calls, {}); }

    std::function<void(Recorder&)> InCreate, InEnable, InDisable, InStart, InFrame, InDestroy;
    Ref<Component> Friend;
    Ref<SceneObject> Place;
    int Number = 0;

    void OnCreate() override { Note("create", InCreate); }
    void OnEnable() override { Note("enable", InEnable); }
    void OnDisable() override { Note("disable", InDisable); }
    void OnStart() override { Note("start", InStart); }
    void OnStep() override { Note("step", {}); }
    void OnFrame() override { Note("frame", InFrame); }
    void OnLateFrame() override { Note("late", {}); }
    void OnDestroy() override { Note("destroy", InDestroy); }

private:
    void Note(const char* hook, const std::function<void(Recorder&)>& then) {
        Calls.push_back(std::string(hook) + " " + Name());
        if (then) then(*this);
    }
};

// The same, but its hooks run before those of others.
class EarlyRecorder : public Recorder {};

}  // namespace engine
