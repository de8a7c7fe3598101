/*
 * Gives the tests of the services a temporary folder and a caller that builds its HTTP requests by
 * hand. SignIn stores the user and token that Read and Write then use, so it comes before them.
 */
#pragma once

#include "engine/base/Json.h"
#include "engine/hosting/Http.h"

#include <filesystem>

namespace engine {

struct ScratchFolder {
    // mkdtemp needs the six X at the end: it puts other letters there, in this very text, and
    // makes the folder.
    std::string Path = std::filesystem::temp_directory_path() / "services-XXXXXX";

    ScratchFolder() { Path = ::mkdtemp(Path.data()); }
    ~ScratchFolder() { std::filesystem::remove_all(Path); }
};

// Speaks to the server without the game's client, as a stranger can.
struct Caller {
    std::string Address;
    std::string User, Token;

    HttpResponse Get(const std::string& path) const { return Fetch({.Url = Address + path, .Token = Token}); }
    HttpResponse Post(const std::string& path, std::vector<Json::Member> body) const {
        return Fetch({.Method = "POST", .Url = Address + path, .Body = Json::Object(std::move(body)).Write(), .Token = Token});
    }
    HttpResponse SignUp(const std::string& name, const std::string& password, const std::string& mail = "a@example.org") const {
        return Post("/api/EmailConfirmation/InitialAccountCreation",
                    {{"id", 0}, {"Username", name}, {"TempEmailHold", mail}, {"TempPasswordHold", password}});
    }
    HttpResponse LogIn(const std::string& name, const std::string& password) const {
        return Post("/api/Login/CheckAuthentication", {{"Username", name}, {"Password", password}});
    }

    // The same letter gives the same key of 64 characters, so signing in with it again means the
    // same machine.
    static std::string KeyOf(char machine) { return std::string(64, machine); }
    static std::string TextIn(const HttpResponse& response, std::string_view member) {
        // Broken JSON, a missing member and one that is not text all give an empty text, so a
        // refused request does not throw here.
        return Json::Parse(response.Body).value_or(Json())[member].AsText().value_or("");
    }
    // A refused sign-in leaves User and Token empty, not at their old values.
    void SignIn(char machine) {
        const HttpResponse response = Post("/auth/anonymous", {{"key", KeyOf(machine)}});
        User = TextIn(response, "user");
        Token = TextIn(response, "token");
    }
    HttpResponse Read(const std::string& record) const { return Get("/db/users/" + User + "/" + record); }
    // The text goes out unchecked, so tests can also send broken JSON.
    HttpResponse Write(const std::string& record, const std::string& text) const {
        return Fetch({.Method = "PUT", .Url = Address + "/db/users/" + User + "/" + record, .Body = text, .Token = Token});
    }
};

}  // namespace engine
