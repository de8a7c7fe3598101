#include "game/dealing/screens/PhoneController.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/KeyWords.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/dealing/people/EmployeeController.h"
#include "game/dealing/screens/ScrollingTextTicker.h"
#include "game/dealing/screens/UIController.h"
#include "game/screens/Attention.h"

namespace game {

namespace {

constexpr Key CallKey = Key::C;

// One employee: who he is, and what he wrote last.
struct PhoneRow : Component {
    Ref<ui::Label> name, message;
    Ref<ui::Toast> toast;  // that said it; another's words may stand there by now

    bool IsStillSaid() const { return toast && toast->IsShown() && toast->label->text == message->text; }
};
COMPONENT(PhoneRow) {
    field("name", &PhoneRow::name);
    field("message", &PhoneRow::message);
}

PhoneRow& AddRow(const ui::Box& parent) {
    const ui::Theme& theme = ui::Theme::Current();
    const ui::Box row = parent.Column().Named("Contact");
    PhoneRow& contact = row.Object().Add<PhoneRow>();
    contact.name = row.Text({});
    const ui::Box line = row.Row().Named("Message");
    line.Object().Add<ui::Mask>();
    line.Get<ui::Rect>().size = {theme.fieldWidth * 1.6f, theme.noteSize * 4 / 3};  // all but the longest message fit
    contact.message = line.Note({});
    contact.message->overflow = Overflow::RunsOn;
    ui::Rect& text = *contact.message->Owner().Get<ui::Rect>();
    text.floats = true;
    text.Anchor({0, 0.5f});
    contact.message->Owner().Add<ScrollingTextTicker>();
    return contact;
}

}  // namespace

COMPONENT(PhoneController) {
    using T = PhoneController;
    field("panel", &T::panel).Hidden();
    field("toasts", &T::toasts).Hidden();
    field("MessagePanel", &T::MessagePanel).Hidden();
    field("MessageObject", &T::MessageObject).Hidden();
    field("nobodyText", &T::nobodyText).Hidden();
    field("callButton", &T::callButton).Hidden();
}

SCREEN(PhoneController) {
    const ui::Box plate = screen.Corner(ui::Corner::TopRight).Plate();
    self.panel = plate.Panel();
    plate.Heading("Phone");
    self.MessagePanel = plate.Column();
    self.nobodyText = plate.Note("Nobody works for you yet");
    self.callButton = plate.Button({}, "call");
    ui::KeyWords::Set(*self.callButton->label, fmt::format("{{{}}}: Call them over", NameOf(CallKey)));
    self.panel->Owner().SetActive(false);
    self.toasts = screen.ToastColumn(ui::Corner::TopRight, "smartphone");
    self.MessageObject = AddRow(screen.Templates()).Owner();
}

void PhoneController::OnCreate() {
    callButton->Clicked.Add(this, [this] { CallEmployees(); });
}

void PhoneController::OnFrame() {
    for (const Contact& contact : contacts_) {
        if (!contact.Employee) Destroy(contact.Row.Get());  // he went without a word, such as with his player's peer
    }
    std::erase_if(contacts_, [](const Contact& contact) { return !contact.Employee; });
    callButton->interactable = !contacts_.empty();
    nobodyText->Owner().SetActive(contacts_.empty());
    if (!contacts_.empty() && Attention::WasPressedInPlay(CallKey)) CallEmployees();
}

void PhoneController::CallEmployees() {
    UIController* screen = Owner().GetInParents<UIController>();
    if (screen) screen->CallToMeFunction(screen->Owner());
}

void PhoneController::RecieveMessage(const std::string& message, SceneObject& employee) {
    messages.push_back(message);
    const auto contact = std::ranges::find(contacts_, Ref(employee), &Contact::Employee);
    PhoneRow* row = contact == contacts_.end() ? nullptr : contact->Row->Get<PhoneRow>();
    if (!panel->IsShown()) {
        // However often an employee writes, one toast stands.
        if (row && row->IsStillSaid()) row->toast->Say(message);
        else if (ui::Toast& toast = toasts->Say(message); row) row->toast = toast;
    }
    if (row) row->message->text = message;
}

void PhoneController::AddToContacts(SceneObject& employee) {
    if (std::ranges::find(contacts_, Ref(employee), &Contact::Employee) != contacts_.end()) return;
    SceneObject& row = GetStage().Copy(*MessageObject, MessagePanel.Get());
    row.SetName(std::to_string(employeeNumber_));
    row.Get<PhoneRow>()->name->text = fmt::format("Employee {}", employeeNumber_ + 1);
    row.Get<PhoneRow>()->message->text = "On the corner";
    Ref(employee.Get<EmployeeController>())->employeeNumber = employeeNumber_++;
    contacts_.push_back({employee, row});
}

void PhoneController::RemoveFromContacts(SceneObject& employee) {
    const auto contact = std::ranges::find(contacts_, Ref(employee), &Contact::Employee);
    if (contact == contacts_.end()) return;
    Destroy(contact->Row.Get());
    contacts_.erase(contact);
}

bool PhoneController::HasToRestock() const {
    return std::ranges::any_of(contacts_, [](const Contact& contact) {
        return contact.Employee && contact.Employee->Get<EmployeeController>()->NeedsGoods();
    });
}

}  // namespace game
