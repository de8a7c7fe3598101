#pragma once

#include <string>
#include <string_view>

// Scenes without files, for tools that go back to an earlier state.
namespace engine {

class Scene;
class Stage;

// What the scene's file would hold. Empty, after a log line, when it cannot be stored.
std::string TextOf(const Scene& scene);
// As Stage::LoadScene does it.
Scene& LoadSceneText(Stage& stage, std::string_view text, std::string name);

}  // namespace engine
