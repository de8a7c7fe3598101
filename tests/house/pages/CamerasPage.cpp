#include "engine/camera/VirtualCamera.h"

// What docs/cameras.md shows.
namespace engine::cameras_page {

void LookOver(VirtualCamera& camera, const Ref<SceneObject>& head) {
    camera.follow = head;
    camera.SetEnabled(true);                               // it is live now, and the director blends to it
    camera.Cut();                                          // or not: also after its target was put elsewhere
    camera.Owner().Get<CameraNoise>()->amplitudeGain = 2;  // it shakes until that is 0 again
}

}  // namespace engine::cameras_page
