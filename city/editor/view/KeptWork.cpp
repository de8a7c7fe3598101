/*
 * Keeps unsaved scenes in up to three files beside the scene's own, the lowest age being the
 * newest. The first Keep after a Close moves older files up and takes age 0; later ones write over
 * that file until Close. Writing runs in a thread, and its failure comes out in EndWriting, which
 * Keep and Close call.
 */
#include "city/editor/view/KeptWork.h"

#include "engine/base/Log.h"
#include "engine/storage/DataFiles.h"

#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>

namespace city {

namespace fs = std::filesystem;

static constexpr int MostKept = 3;

KeptWork::KeptWork(std::string file) : file_(std::move(file)) {}

// Age 0 gives "X.unsaved", age 1 "X.unsaved2" and age 2 "X.unsaved3".
std::string KeptWork::FileOf(int age) const {
    return fmt::format("{}.unsaved{}", file_, age == 0 ? std::string() : std::to_string(age + 1));
}

std::optional<int> KeptWork::Newest() const {
    for (int age = 0; age < MostKept; ++age) {
        std::error_code error;
        if (age != opened_ && fs::is_regular_file(FileOf(age), error)) return age;
    }
    return std::nullopt;
}

static std::string TextIn(const std::string& file) {
    std::ifstream in(file, std::ios::binary);
    return {std::istreambuf_iterator(in), {}};
}

std::string KeptWork::TimeOfNewest() const {
    std::error_code error;
    const auto written = fs::last_write_time(FileOf(Newest().value()), error);
    const std::time_t time = std::chrono::system_clock::to_time_t(
        std::chrono::time_point_cast<std::chrono::system_clock::duration>(std::chrono::file_clock::to_sys(written)));
    std::tm local{};
    ::localtime_r(&time, &local);
    char text[32];
    return {text, std::strftime(text, sizeof text, "%-d %b %H:%M", &local)};
}

// As in TimeOfNewest, value() throws when nothing is kept, so ask IsThere first.
bool KeptWork::IsNewestOutdated() const {
    std::error_code error;
    return fs::last_write_time(FileOf(Newest().value()), error) < fs::last_write_time(file_, error);
}

std::optional<std::string> KeptWork::OpenNewest() {
    const std::optional<int> age = Newest();
    std::string scene = age ? TextIn(FileOf(*age)) : std::string();
    if (scene.empty()) {
        Log::Warning("What was kept beside {} can't be read", file_);
        return std::nullopt;
    }
    // Close clears opened_, so the new age is set after it. isNew_ stays false, and GiveUp then
    // leaves this file alone.
    Close();
    opened_ = age;
    return scene;
}

void KeptWork::DiscardNewest() {
    std::error_code error;
    if (const auto age = Newest()) fs::remove(FileOf(*age), error);
}

// The others grow older, up to the first gap.
void KeptWork::MakeRoom() {
    // With ages 0 and 1 taken, gap is 2: 1 becomes 2, then 0 becomes 1. With all three taken it is
    // 2 as well, and the oldest is overwritten.
    int gap = 0;
    while (gap < MostKept - 1 && fs::exists(FileOf(gap))) ++gap;
    for (; gap > 0; --gap) fs::rename(FileOf(gap - 1), FileOf(gap));
    opened_ = 0;
    isNew_ = true;
}

static bool Try(const std::function<void()>& work) {
    try {
        work();
        return true;
    } catch (const std::system_error& error) {
        Log::Error("The changes can't be kept: {}", error.what());
        return false;
    }
}

bool KeptWork::EndWriting() {
    // get() rethrows what the thread threw and empties the future, so a failure is told once.
    return !writing_.valid() || Try([this] { writing_.get(); });
}

bool KeptWork::Keep(const SceneText& scene) {
    if (scene == written_) return true;
    if (!EndWriting() || (!opened_ && !Try([this] { MakeRoom(); }))) return false;
    written_ = scene;
    // The thread has its own copies of name and text. True only means that the writing began.
    writing_ = std::async(std::launch::async, [file = FileOf(*opened_), scene] { DataFiles::ReplaceAt(file, scene.Whole()); });
    return true;
}

bool KeptWork::Close() {
    opened_.reset();
    isNew_ = false;
    written_ = {};
    return EndWriting();
}

void KeptWork::DropOpened() {
    const std::optional<int> age = opened_;
    // Waits for the thread, which could otherwise put the file back after its removal.
    Close();
    std::error_code error;
    if (age) fs::remove(FileOf(*age), error);
}

void KeptWork::GiveUp() {
    if (isNew_) DropOpened();
}

}  // namespace city
