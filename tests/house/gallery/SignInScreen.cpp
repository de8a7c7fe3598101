/*
 * Asks for a name and a password and reports the name through SignedIn. The button and a submitted
 * password both start Connect, a routine that checks the name, shows a wait of one second and
 * hides the page before it reports. Quit only opens a question, and Stay closes it again.
 */
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "tests/house/gallery/Gallery.h"

namespace gallery {

COMPONENT(SignInScreen) {}

SCREEN(SignInScreen) {
    const ui::Box page = screen.Page("Sign in");
    page.Note("Your name is what other players see in the city.");
    self.name = page.FormRow("Name").Field("At least two letters");
    self.password = page.FormRow("Password").Password();
    page.FormRow("Region").Dropdown({"Europe", "North America", "South America", "Asia", "Oceania"});
    page.FormRow("Remember me").Toggle();
    self.error = page.Error();
    self.waiting = page.Waiting();
    self.quit = page.BackButton("Quit");
    self.connect = page.MainButton("Connect");
    self.page = page.Panel();

    const ui::Box dialog = screen.Dialog("Leave the game?");
    dialog.Paragraph("What you have typed is not kept.");
    self.stay = dialog.BackButton("Stay");
    dialog.MainButton("Leave");
    self.question = dialog.Panel();
}

void SignInScreen::OnCreate() {
    // A complaint is about the name as it was, so it goes as soon as the name is edited.
    name->Changed.Add(this, [this](const std::string&) { error->text.clear(); });
    password->Submitted.Add(this, [this](const std::string&) { StartRoutine(Connect()); });
    connect->Clicked.Add(this, [this] { StartRoutine(Connect()); });
    quit->Clicked.Add(this, [this] { question->Show(); });
    stay->Clicked.Add(this, [this] { question->Hide(); });
}

Routine SignInScreen::Connect() {
    // Counts decoded characters, not bytes: "Zoë" takes four bytes in UTF-8 but has three letters.
    const size_t letters = DecodeUtf8(name->Text()).size();
    if (letters < 2 || letters > LongestName) {
        error->text = fmt::format("“{}” cannot be a name: it needs 2 to {} letters.", name->Text(), LongestName);
        // Ends before anything is disabled or hidden, so the player can correct the name and try
        // again.
        co_return;
    }
    waiting->text = "Waiting for the server";
    connect->interactable = false;
    co_await Seconds(1);
    waiting->text.clear();
    connect->interactable = true;
    page->Hide();
    SignedIn(name->Text());
}

}  // namespace gallery
