#pragma once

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

    bool Keep(const std::string& scene);  // in place of what is open, which has become this. Only the last few stay
    void Close() { opened_.reset(); }     // it was not gone on with, and stays
    void DropOpened();                    // it was saved

private:
    std::string FileOf(int age) const;
    std::optional<int> Newest() const;

    std::string file_;
    std::optional<int> opened_;
};

}  // namespace city
