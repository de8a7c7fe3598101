#pragma once

#include "engine/ui/Controls.h"
#include "engine/ui/Panel.h"
#include "engine/ui/Theme.h"

#include <string>
#include <vector>

// Makes the elements of a component, after its COMPONENT line in the same file. It runs once, before any hook, also on an
// inactive object. A copy is not built again: it keeps the references that COMPONENT names, and no listeners, so those
// are added in OnCreate.
//
//     SCREEN(LoadingScreen) {
//         ui::Box page = screen.Page("Loading");
//         self.sliderImage = page.Bar();
//         self.progressText = page.Note("0%");
//     }
#define SCREEN(Type)                                                                           \
    static void BuildScreen(Type& self, ::engine::ui::ScreenBuilder& screen);                  \
    [[maybe_unused]] static const ::engine::ui::ScreenEntry<Type, BuildScreen> screenOf##Type; \
    static void BuildScreen([[maybe_unused]] Type& self, [[maybe_unused]] ::engine::ui::ScreenBuilder& screen)

namespace engine::ui {

enum class Caption : uint8_t { Short, Long };  // a word or two, or the name of a setting

// An element that blocks are added to, one after the other. Blocks take their look from the theme, so a screen names no
// colour, font size or pixel. A Box is a handle for the time of building; a component keeps Refs.
class Box {
public:
    explicit Box(SceneObject& object) : object_(&object) {}

    SceneObject& Object() const { return *object_; }
    operator Ref<SceneObject>() const { return object_; }
    template <typename T>
    T& Get() const {
        return *Ref<T>(object_->Get<T>());
    }
    Box Named(std::string name) const;  // for scripts
    Box Wide(float share = 1) const;    // takes what is left of the row around it
    Box Tall(float share = 1) const;    // ... or of the column

    // Arrangements

    Box Row() const;
    Box Column() const;
    Box Columns() const;              // a row whose children are equally tall and stand further apart
    Box Scrolling() const;            // a column that takes what is left, and scrolls while its neighbours stay
    Box Grid(int columns = 0) const;  // 0 is as many as fit
    void Spacer() const;              // pushes what follows to the end
    Box Card(std::string heading = {}) const;
    Box CardButton() const;                                      // a Button, for a picture and words
    Box Plate() const;                                           // for things that stand before the scene
    Box List(std::string whenEmpty) const;                       // scrolls; its children are only the rows
    Box ListRow(std::string text, std::string note = {}) const;  // a Button; what is added to it stands at its right end
    Box FormRow(std::string caption, Caption length = Caption::Short) const;
    Box Tab(std::string text) const;  // a Button, for a row of tabs that the game fills and chooses from itself
    ui::Tabs& Tabs(const std::vector<std::string>& names) const;  // fill them with Box(*tabs.pages[i])

    // Words and pictures. Outside of any panel they get a dark rim.

    Label& Title(std::string text) const;
    Label& Heading(std::string text) const;
    Label& Text(std::string text, Tone tone = Tone::Text) const;  // one line
    Label& Paragraph(std::string text) const;
    Label& Note(std::string text) const;
    Label& Number(std::string text, Tone tone = Tone::Text) const;  // ends at the right, and is never cut
    Label& Monospaced(std::string text) const;
    Label& Log() const;  // lines with colour marks, of which the newest stay in view
    Image& Icon(std::string name, Tone tone = Tone::Text) const;
    Image& Picture() const;                           // for a model or a texture, as large as a map
    Image& RoundPicture() const;                      // it masks what is added below it, such as the marks on a map
    Image& Portrait() const;                          // a figure, until it is given a texture
    Image& Bar(Tone tone = Tone::Accent) const;       // set its fill
    Image& Meter(std::string icon, Tone tone) const;  // a bar behind an icon
    Image& Gauge(std::string name, Tone tone) const;  // a bar below a name, both as wide as a Slot
    Label& Counter(std::string icon, std::string text, Tone tone = Tone::Accent) const;
    Label& Figure(std::string caption, std::string icon = {}, Tone tone = Tone::Accent) const;  // a named number
    Label& KeyHint(const std::string& keys, std::string text) const;                            // see engine/input/KeyNames.h
    Label& KeyName(std::string_view keys) const;  // on a button that a key presses, too
    // Both show only while their label has a text.
    Label& Waiting(std::string text = {}) const;
    Label& Error(std::string text = {}) const;

    // Controls

    ui::Button& Button(std::string text, std::string icon = {}) const;
    ui::Button& IconButton(std::string icon, std::string name) const;
    Label& Copyable(std::string text) const;  // beside a button that copies it
    ui::Toggle& Toggle(std::string text = {}, std::string note = {}) const;
    ui::Slider& Slider(float min = 0, float max = 1) const;
    ui::Dropdown& Dropdown(std::vector<std::string> options) const;
    TextField& Field(std::string placeholder = {}) const;
    TextField& Password(std::string placeholder = {}) const;
    TextField& NumberField() const;  // a short one, as beside a slider
    ui::Slot& Slot() const;

    // Of the page, dialog, corner or tooltip that this box lies in

    ui::Panel& Panel() const;                                 // shows and hides it
    Box Header() const;                                       // right of the title
    ui::Button& BackButton(std::string text = "Back") const;  // at the bottom left
    ui::Button& FooterButton(std::string text) const;         // left of a main button that is added after it
    ui::Button& MainButton(std::string text) const;           // at the bottom right; outside of a page, right here

private:
    SceneObject* object_;
};

struct PageOptions {
    bool ShowsScene = false;  // instead of the darkened picture of the city
    bool IsFull = false;      // as large as a page may be, instead of as large as its content
    bool IsBelowBar = false;  // leaves the bar free that Bar gives
    bool HasPanel = true;     // without one, its blocks stand before the scene
};

enum class Corner : uint8_t { TopLeft, Top, TopRight, BottomLeft, Bottom, BottomRight };

// Where the blocks of one component begin. All of it lies below the component's object, and goes with it.
class ScreenBuilder {
public:
    explicit ScreenBuilder(SceneObject& owner, std::string_view name = {}) : owner_(owner), name_(name) {}

    void Backdrop();  // the darkened picture of the city, behind all corners and pages
    Box Page(std::string title, const PageOptions& options = {});
    Box Bar();                      // a row along the top of the screen, which stays while pages come and go
    Box Dialog(std::string title);  // hidden until its panel is shown; nothing behind it can be clicked
    Box Window(std::string title);  // hidden as well; the game goes on around it, and it is dragged by its title
    Box Corner(ui::Corner where);
    // For a KeyHint each. See KeyList: a scene that needs one of its two keys for something else names the other one.
    Box Keys(ui::Corner where = ui::Corner::BottomLeft, std::vector<Key> toggles = {Key::H, Key::F1});
    ui::Toast& Toast(std::string icon = "info");
    ui::ToastColumn& ToastColumn(ui::Corner where, std::string icon = "info");
    Box Tooltip();       // hidden; place it with Rect::MoveBeside, and show its panel
    Image& DragImage();  // inactive; in front of everything, for Rect::MoveTo
    Box InWorld();       // at the object's place
    Box Here();          // for a component that is itself a part of a screen, such as a row
    Box Templates();     // what is added here never shows: it is there to be copied

private:
    SceneObject& Shared(Ref<SceneObject>& canvas, std::string name, int order);

    SceneObject& owner_;
    std::string_view name_;  // of the screen
    int keyLists_ = 0;
    Ref<SceneObject> view_, front_, templates_;
};

void RegisterScreen(const TypeInfo* type, std::string_view name, void (*build)(Component&));

template <typename T, void (*Build)(T&, ScreenBuilder&)>
struct ScreenEntry {
    ScreenEntry() {
        RegisterScreen(detail::DescribedType<T>::Info, TypeName<T>, [](Component& component) {
            ScreenBuilder screen(component.Owner(), TypeName<T>);
            Build(static_cast<T&>(component), screen);
        });
    }
};

}  // namespace engine::ui
