#pragma once

#include "engine/scene/SceneObject.h"
#include "game/grid/StandardStashViewData.h"

#include <map>

namespace engine::ui {
class Image;
struct Pointer;
}  // namespace engine::ui

namespace game {

class StandardStashView;

// The hand that moves items between grids. What it can't put down goes back to where it was, turned as it was.
class StandardCore final : public Component {
public:
    Ref<SceneObject> effectCell;  // follows the pointer
    Ref<SceneObject> caseParent;  // an element, below which open cases show

    void Pick(StandardStashView& view, const ui::Pointer& pointer);
    void Drag(const ui::Pointer& pointer);
    void Drop(const ui::Pointer& pointer);
    void SwitchRotate();                          // of what it holds
    void OpenCase(const QuiltboxCellData& item);  // an open one stays as it is

    void OnFrame() override;

private:
    struct Target {
        StandardStashViewData* Grid = nullptr;  // null: it fits nowhere there
        Int2 Cell{0, 0};
    };
    Target FindTarget() const;
    void Show();

    std::unique_ptr<QuiltboxCellData> held_;
    std::shared_ptr<StandardStashViewData> from_;
    Int2 fromCell_{0, 0};
    bool wasRotate_ = false;
    Vec2 pointer_{0, 0};
    Ref<StandardStashView> over_;
    std::map<const StandardStashViewData*, Ref<SceneObject>> popups_;
};

}  // namespace game
