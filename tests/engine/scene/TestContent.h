#pragma once

#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Stage.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

namespace engine {

// A content folder of its own, and a stage that does not play unless said.
struct TestContent : testing::Test {
    explicit TestContent(StageMode mode = StageMode::Editing) : stage(std::make_unique<Stage>(mode)) {
        std::string folder = std::filesystem::temp_directory_path() / "content-XXXXXX";
        Assets::SetRoot(::mkdtemp(folder.data()));
    }
    ~TestContent() override {
        stage.reset();
        std::filesystem::remove_all(Assets::Root());
        Assets::SetRoot("content");
    }

    static std::string File(std::string_view name) { return fmt::format("{}/{}", Assets::Root(), name); }
    static void Write(std::string_view name, std::string_view text) {
        std::filesystem::create_directories(std::filesystem::path(File(name)).parent_path());
        std::filesystem::remove(File(name));  // writing over it would wait for the disk
        std::ofstream(File(name), std::ios::binary) << text;
    }
    static std::string Read(std::string_view name) {
        std::ifstream in(File(name), std::ios::binary);
        return {std::istreambuf_iterator<char>(in), {}};
    }

    std::unique_ptr<Stage> stage;
};

}  // namespace engine
