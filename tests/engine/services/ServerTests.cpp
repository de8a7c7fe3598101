/*
 * Sends plain HTTP requests to the services server and checks the status and body of its answers,
 * from sign-ups and log-ins to codes, profiles and full disks. The fixture gives each test a new
 * folder, a server in the same process and a caller. The server's time stands still until a test
 * moves it, so a limit can be checked to the second.
 */
#include "engine/hosting/Url.h"
#include "engine/services/ServicesServer.h"
#include "tests/engine/services/TestServices.h"

#include <gtest/gtest.h>

#include <fstream>

namespace engine {

namespace {

namespace fs = std::filesystem;

// Reads the bytes as they are; a file that cannot be opened gives an empty text.
std::string ContentOf(const fs::path& path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

// The folder and the clock stand before the server because it uses both until it is destroyed.
struct Server : testing::Test {
    ScratchFolder folder;
    std::atomic<double> now = 1e9;
    ServicesServer server{{.DataFolder = folder.Path, .PasswordCost = 4, .Now = [this] { return now.load(); }}};
    Caller ann{server.Address()};

    std::string LinkInMail(int account) const {
        const std::string mail = ContentOf(fmt::format("{}/outbox/{}.eml", folder.Path, account));
        const size_t begin = mail.find("http://");
        return mail.substr(begin, mail.find('\n', begin) - begin);
    }
};

}  // namespace

TEST_F(Server, AnAccountWorksOnceTheLinkInItsMailIsOpened) {
    // The space, slash, quote and accent have to come through the URL, the JSON and the database
    // unchanged.
    const std::string name = "Ann B/é'", confirmed = "/api/EmailConfirmation/IsEmailConfirmed/" + UrlEscaped(name);
    EXPECT_EQ(ann.SignUp(name, "open sesame").Status, 201);
    // Another case of the letters is the same name, and it is taken even before the account is
    // confirmed.
    EXPECT_EQ(ann.SignUp("ANN b/é'", "other").Status, 409);
    EXPECT_EQ(ann.Get(confirmed).Body, "false");
    // The password is right, so this is about the missing confirmation: 403 and not 401.
    EXPECT_EQ(ann.LogIn(name, "open sesame").Status, 403);
    // One character too many makes the link unknown, and the attempt does not use up the real one.
    EXPECT_EQ(Fetch({.Url = LinkInMail(1) + "0"}).Status, 404);

    EXPECT_EQ(Fetch({.Url = LinkInMail(1)}).Status, 200);
    EXPECT_EQ(ann.Get(confirmed).Body, "true");
    EXPECT_EQ(ann.Get("/api/AccountData/GetAccountIdFromUsername/" + UrlEscaped(name)).Body, "1");
    EXPECT_EQ(ann.LogIn(name, "open sesame").Body, R"({"id":1,"username":"Ann B/é'"})");
    EXPECT_EQ(
        ann.Get("/api/PlayerData/1/GetPlayerData").Body,
        R"({"id":1,"level":0,"exp":0,"wins":0,"kills":0,"deaths":0,"kd":0.0,"moneyEarned":0,"shotsFired":0.0,"accuracy":1.0})");
    EXPECT_EQ(ann.Get("/api/PlayerData/2/GetPlayerData").Status, 404);
}

TEST_F(Server, ANameThatNobodyConfirmsIsFreeAgainAfterADay) {
    ann.SignUp("Ann", "first");
    const std::string link = LinkInMail(1);
    // After exactly a day the name is free: the second sign-up gets 201 where it would have got
    // 409, and the old link and mail are gone.
    now = now + 24 * 3600;
    EXPECT_EQ(ann.SignUp("Ann", "second").Status, 201);
    EXPECT_EQ(Fetch({.Url = link}).Status, 404);
    EXPECT_FALSE(fs::exists(folder.Path + "/outbox/1.eml"));
}

TEST_F(Server, RefusesSignUpsThatMakeNoSenseOrComeInFloods) {
    // Each case breaks one rule: no name, 33 characters, a line break, no password, an invisible
    // character, no address, and an address whose second line would become a header of the mail.
    const std::array<std::string, 3> cases[] = {{"", "word", "a@b"},           {std::string(33, 'a'), "word", "a@b"},
                                                {"A\nn", "word", "a@b"},       {"Ann", "", "a@b"},
                                                {"Ann\u200B", "word", "a@b"},  {"Ann", "word", ""},
                                                {"Ann", "word", "a@b\nBcc: c"}};
    for (const auto& [name, password, mail] : cases) EXPECT_EQ(ann.SignUp(name, password, mail).Status, 400) << name << mail;
    // The first of 101 sign-ups makes the account, the next 99 find the name taken and the last is
    // one too many. The seven refused above did not count towards the hundred.
    for (int count = 0; count <= 100; ++count)
        EXPECT_EQ(ann.SignUp("Ann", "word").Status, count == 0 ? 201 : count < 100 ? 409 : 429);
}

TEST_F(Server, WrongNamesAndPasswordsLookAlikeAndAreLimited) {
    ann.SignUp("Ann", "right");
    // Takes the place of opening the link, as log-ins are refused before that.
    server.ConfirmAccount("Ann");
    for (int count = 0; count < 5; ++count) {
        EXPECT_EQ(ann.LogIn("Ann", "right").Status, 200);
        const HttpResponse name = ann.LogIn("Bob", "right"), password = ann.LogIn("Ann", "wrong");
        EXPECT_EQ(name.Status, 401);
        // Status and body are the same, so an answer does not tell whether the name exists.
        EXPECT_EQ(std::tie(name.Status, name.Body), std::tie(password.Status, password.Body));
    }
    // After five rounds even the right password is turned away, until a minute has passed.
    EXPECT_EQ(ann.LogIn("Ann", "right").Status, 429);
    now = now + 60;
    EXPECT_EQ(ann.LogIn("Ann", "right").Status, 200);
}

TEST_F(Server, KeepsNoSecretInTheClearAndItsFilesPrivate) {
    ann.SignUp("Ann", "open sesame");
    ann.SignIn('a');
    // Goes through the database as well as the mails in the outbox.
    for (const fs::directory_entry& file : fs::recursive_directory_iterator(folder.Path)) {
        if (!file.is_regular_file()) continue;
        EXPECT_EQ(file.status().permissions(), fs::perms::owner_read | fs::perms::owner_write) << file;
        // The password, the token and the machine's key are searched for byte by byte; none may be
        // stored as it was sent.
        for (const std::string& secret : {std::string("open sesame"), ann.Token, Caller::KeyOf('a')})
            EXPECT_EQ(ContentOf(file).find(secret), std::string::npos) << file;
    }
}

TEST_F(Server, ACodeWorksOnceAndForAMinute) {
    // Each call gets a new code for the same machine, so both codes below are equally old.
    const auto buyCode = [&] { return Caller::TextIn(ann.Post("/games/code", {{"key", Caller::KeyOf('a')}}), "code"); };
    const std::string code = buyCode(), late = buyCode();
    // At 59 seconds the first code still works, but just once. At 60 the unused one has run out.
    now = now + 59;
    EXPECT_EQ(ann.Post("/auth/code", {{"code", code}}).Status, 200);
    EXPECT_EQ(ann.Post("/auth/code", {{"code", code}}).Status, 401);
    now = now + 1;
    EXPECT_EQ(ann.Post("/auth/code", {{"code", late}}).Status, 401);
    EXPECT_EQ(ann.Post("/games/code", {{"key", ""}}).Status, 400);
}

TEST_F(Server, ATokenOpensOneProfileOnly) {
    ann.SignIn('a');
    ann.Write("Currency", "120");
    Caller eve{server.Address()};
    eve.SignIn('e');
    // Ann's profile is asked for directly and by climbing out of Eve's own, with the slashes plain
    // and escaped. Neither Eve's token nor an empty one may open it.
    for (const std::string& user : {ann.User, eve.User + "/../" + ann.User, eve.User + "%2F..%2F" + ann.User}) {
        for (const std::string& token : {eve.Token, std::string()}) {
            const Caller thief{server.Address(), user, token};
            EXPECT_TRUE(thief.Read("Currency").Failed() && thief.Write("Currency", "0").Failed()) << user;
        }
    }
    // A key renews the token of its own user, not of one named in the request.
    EXPECT_EQ(eve.Post("/auth/renew", {{"key", Caller::KeyOf('e')}, {"user", ann.User}}).Status, 401);
    EXPECT_EQ(ann.Read("Currency").Body, "120");
}

TEST_F(Server, AUserCannotFillTheDisk) {
    ann.SignIn('a');
    // The size includes the two quotes, so the record is valid JSON of exactly that many bytes; it
    // must be at least 2.
    const auto recordOf = [](size_t size) { return '"' + std::string(size - 2, 'x') + '"'; };
    // The largest record has 8192 bytes, so this is one too many.
    EXPECT_EQ(ann.Write("0", recordOf(8193)).Status, 413);
    EXPECT_EQ(ann.Write("0", "{\"half\":").Status, 400);
    // Records 0 to 7 fit, and the ninth is refused.
    for (int record = 0; record <= 8; ++record)
        EXPECT_EQ(ann.Write(std::to_string(record), recordOf(8192)).Status, record < 8 ? 204 : 403);
    // Replacing a record still works at the limit, because it adds none.
    EXPECT_EQ(ann.Write("0", "{}").Status, 204);
}

TEST(FullServer, GoesOnForThoseWhomItKnows) {
    const ServicesServer server({.NewAccounts = {1000, 3600}, .MostMegabytes = 1, .PasswordCost = 4});
    const std::string record = '"' + std::string(8000, 'x') + '"';
    Caller ann{server.Address()}, crowd{server.Address()};
    ann.SignIn('a');
    ann.Write("Currency", "1");
    HttpResponse last;
    // Each letter is a new user with the eight records that one may have. The 25 letters could
    // write 200 records of 8002 bytes, about 1.6 MB, so the limit of 1 MB is met before they run
    // out.
    for (char machine = 'b'; machine <= 'z' && last.Status != 507; ++machine) {
        crowd.SignIn(machine);
        for (int number = 0; number < 8 && last.Status != 507; ++number) last = crowd.Write(std::to_string(number), record);
    }
    EXPECT_EQ(last.Status, 507);
    EXPECT_EQ(crowd.SignUp("Bob", "word").Status, 507);
    // The capital letter makes a key that no machine above has used, so this would be a new user.
    EXPECT_EQ(crowd.Post("/auth/anonymous", {{"key", Caller::KeyOf('A')}}).Status, 507);
    // Ann was there before the server was full, so she can still sign in and replace her record.
    ann.SignIn('a');
    EXPECT_EQ(ann.Write("Currency", "2").Status, 204);
}

}  // namespace engine
