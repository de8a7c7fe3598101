#include "engine/base/Json.h"

#include <gtest/gtest.h>

#include <cfloat>

namespace engine {

TEST(Json, IsWrittenInTheOrderOfItsMembers) {
    Json record = Json::Object({{"z", 2}, {"Claimed", Json::Object({{"0", true}})}, {"none", Json::Object()}});
    record.Set("list", Json::Array({"a\n\"é", Json()}));
    record.Set("z", -3);
    EXPECT_EQ(record.Write(), R"({"z":-3,"Claimed":{"0":true},"none":{},"list":["a\n\"é",null]})");
    EXPECT_EQ(record.Write(Json::Layout::Indented), R"({
  "z": -3,
  "Claimed": {
    "0": true
  },
  "none": {},
  "list": [
    "a\n\"é",
    null
  ]
})");
    EXPECT_EQ(Json::Parse(record.Write(Json::Layout::Indented)), record);
    EXPECT_EQ(Json("\xff").Write(), "\"\uFFFD\"");
}

TEST(Json, FloatsAreShortAndReadBackTheSame) {
    const std::pair<float, const char*> cases[] = {{1.1f, "1.1"},           {0, "0.0"},         {-25, "-25.0"},
                                                   {1 / 3.f, "0.33333334"}, {1e20f, "1.0e+20"}, {FLT_MAX, "3.4028235e+38"}};
    for (const auto& [value, text] : cases) {
        EXPECT_EQ(Json(value).Write(), text);
        EXPECT_EQ(Json::Parse(text)->AsFloat(), value);
    }
    EXPECT_EQ(Json(NAN).Write(), "null");
}

TEST(Json, WhatDoesNotFitIsNone) {
    const Json read = Json::Parse(R"({"big": 3000000000, "huge": 1e300, "whole": 3.0, "half": 0.5, "text": "1"})").value();
    for (const char* name : {"big", "huge", "half", "text", "missing"}) EXPECT_FALSE(read[name].AsInt()) << name;
    EXPECT_EQ(read["whole"].AsInt(), 3);
    EXPECT_FALSE(read["huge"].AsFloat());
    EXPECT_TRUE(read["text"]["inside"].IsNull());
}

TEST(Json, RefusesBadTextWithoutQuotingIt) {
    for (const std::string& text : std::vector<std::string>{"", "{\"secret", "{} secret", "[1,]", std::string("{}\0x", 4),
                                                            std::string(50000, '[') + std::string(50000, ']')}) {
        std::string error;
        EXPECT_FALSE(Json::Parse(text, &error));
        EXPECT_TRUE(!error.empty() && error.find("secret") == std::string::npos) << error;
    }
}

}  // namespace engine
