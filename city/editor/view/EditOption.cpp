#include "city/editor/EditingView.h"
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/RunPart.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

class EditOption : public RunPart {
public:
    void ReadOptions(Options& options, RunPlan& plan) override {
        if (!options.Has("--edit")) return;
        if (!plan.Scene.empty()) throw UsageError("--scene does not apply beside --edit, which names its own");
        const std::string name = options.Text("--edit", "");
        if (name.empty()) throw UsageError("--edit takes the name of a scene");
        path_ = EditingView::PathToGoOnWith(name);
        if (const std::string typed = EditingView::PathOfTyped(name); typed != path_)
            hint_ = fmt::format("You made {} of {}. For another copy, begin with --edit {}.", path_, typed, typed);
        if (!Scenes::CanBeNamed(path_)) throw UsageError("--edit takes the name of a scene, such as Mine/Town");
        plan.Scene = "the editing view";
        plan.IsEditing = true;
    }

    // Only now, because other parts take a scene that loads before for one that will play.
    void AfterStart() override {
        if (path_.empty()) return;
        EditingView& view = EditingView::Open(Stage::Current(), path_);
        if (!hint_.empty()) view.Say(hint_);
    }

    void BeforeLoad(const RunPlan& plan) override { canBeRepeated_ = plan.IsScripted && !plan.IsTyped; }

    void AfterFrame() override {
        if (EditingView* view = EditingView::Current(); view && !canBeRepeated_) view->KeepEachMinute();
    }

    // A script's file does the same again, unless one of its lines has failed.
    void Finish() override {
        EditingView* view = EditingView::Current();
        if (view && (!canBeRepeated_ || Log::ErrorCount() > 0)) view->KeepUnsavedChanges();
    }

private:
    std::string path_, hint_;
    bool canBeRepeated_ = false;
};

}  // namespace

RUN_PART(EditOption, 5,
         "  --edit NAME         opens a scene, or a new one, to change and save it in place of playing (docs/editing.md)\n");

}  // namespace city
