#pragma once

#include "city/City.h"
#include "engine/scene/SceneText.h"

#include <future>
#include <optional>
#include <string>

namespace city {

// What was changed in the editing view and never saved. It lies beside the scene's or template's own file, by a name that no
// content has ("Town.scene.unsaved"), so nothing that reads a folder of content takes it up.
class KeptWork {
public:
    KeptWork() = default;
    explicit KeptWork(std::string file);  // the scene's own

    bool IsThere() const { return Newest().has_value(); }  // that is not open
    std::string TimeOfNewest() const;                      // for people: "31 Dec 18:20"
    bool IsNewestOutdated() const;                         // the scene was saved since
    std::optional<std::string> OpenNewest();               // none, after a log line, when it can't be read
    void DiscardNewest();

    // In place of what is open, which has become this. Only the last few stay. A thread writes it. False, after a log line,
    // where there is no room for it.
    bool Keep(const SceneText& scene);
    bool Close();       // it was not gone on with, and stays. False, after a log line, if it could not be written
    void DropOpened();  // it was saved
    void GiveUp();      // nobody wants what was kept since. What lay there before stays

private:
    std::string FileOf(int age) const;
    std::optional<int> Newest() const;
    void MakeRoom();
    bool EndWriting();

    std::string file_;
    std::optional<int> opened_;
    bool isNew_ = false;  // and was not there before
    SceneText written_;
    std::future<void> writing_;
};

}  // namespace city
