#include <gtest/gtest.h>

#include <fstream>

#include "base/hash.h"
#include "base/text.h"
#include "platform/control.h"
#include "profile/known_applications.h"
#include "profile/process_identity.h"
#include "sim/machine.h"

namespace BRIVO {
namespace {

namespace control = platform::control;

u64 HashOf(std::string_view text) {
    return CityHash64(text.data(), text.size());
}

u32 Identify(std::span<const ApplicationRecord> known = KnownApplications()) {
    return ProcessIdentity(known).ApplicationId;
}

class IdentificationTest : public testing::Test {
  protected:
    IdentificationTest() {
        control::SetExecutablePath("C:\\Games\\unknown.exe");
        control::SetCommandLine("unknown.exe");
    }

    sim::Machine machine;
};

TEST_F(IdentificationTest, ProgramNamesMatchAsAWholeAndInAnyCase) {
    const struct {
        const char* path;
        u32 application;
    } cases[] = {
        {"C:\\Games\\EldenRing.exe", 1},
        {"C:/Games/ELDENRING.EXE", 1},
        {"C:\\Games\\EldenRing2.exe", 0},
        {"C:\\EldenRing\\start.exe", 0},
        {"C:\\Games\\RE8.exe", 42},
        {"C:\\Games\\FIFA20_Trail.exe", 9},
        {"C:\\Games\\ds.ReleaseSym.exe", 31},
        {"C:\\Games\\ds.other.exe", 0},
        {"C:\\Games\\Call of Duty Modern Warfare.exe", 22},
        {"C:\\Games\\vivaldi.exe", 90},
        {"C:\\Games\\Wow.exe", 5},
        {"C:\\Games\\WoWClassicT.exe", 5},
        {"C:\\Games\\wowtbmm.exe", 5},
        {"C:\\Games\\wowmb.exe", 0},
        {"C:\\Games\\wow-64.exe", 0},
        {"", 0},
    };
    for (const auto& [path, application] : cases) {
        control::SetExecutablePath(path);
        EXPECT_EQ(Identify(), application) << path;
    }
}

TEST_F(IdentificationTest, LaterTestsRunOnlyWhileEarlierOnesFindNothing) {
    const ApplicationRecord known[] = {
        {1, {}, {}, {}, {HashOf("-launcher"), HashOf("two words")}},
        {2, {}, {}, {{"ProductName", HashOf("Game")}, {"CompanyName", HashOf("Maker")}}, {}},
        {3, {}, {}, {{"ProductName", HashOf("Game")}}, {}},
        {4, {}, {HashOf("Some Game")}, {}, {}},
        {5, {}, {HashOf("engine.dll")}, {}, {}},
        {6, {HashOf("Prog")}, {}, {}, {}},
        {7, {HashOf("Prog")}, {}, {}, {}},
    };
    EXPECT_EQ(Identify(known), 0u);

    control::SetCommandLine("\"C:\\My Games\\unknown.exe\"  -other \"two words");
    EXPECT_EQ(Identify(known), 1u) << "an open quote runs to the end";
    control::SetCommandLine("unknown.exe two words");
    EXPECT_EQ(Identify(known), 0u);
    control::SetCommandLine("unknown.exe -LAUNCHER");
    EXPECT_EQ(Identify(known), 1u);

    control::SetVersionText("\\StringFileInfo\\040904B0\\ProductName", u"Game");
    EXPECT_EQ(Identify(known), 3u) << "record 2 needs both texts";
    control::SetVersionText("\\StringFileInfo\\040904B0\\CompanyName", u"Maker");
    EXPECT_EQ(Identify(known), 2u);
    control::SetVersionTranslation(std::vector<u8>{0x07, 0x04, 0xE4, 0x04});
    EXPECT_EQ(Identify(known), 1u) << "the resource now names another language, which has no texts";
    control::SetVersionText("\\StringFileInfo\\040704E4\\ProductName", u"Game");
    EXPECT_EQ(Identify(known), 3u);

    control::SetSimulatedModules({"C:\\some game\\ENGINE.dll"});
    EXPECT_EQ(Identify(known), 3u) << "module paths keep their case";
    control::SetSimulatedModules({"C:\\x\\engine.dll", "C:\\Some Game\\other.dll"});
    EXPECT_EQ(Identify(known), 4u) << "the first record wins, not the first module";

    control::SetExecutablePath("C:\\Games\\Prog.exe");
    EXPECT_EQ(Identify(known), 7u) << "if records have the same program name, the last one wins";
    control::SetExecutablePath("C:\\Games\\EldenRing.exe");
    EXPECT_EQ(Identify(known), 1u);
}

TEST_F(IdentificationTest, TheCommandLineIsThatOfTheProcessByDefault) {
    control::Reset();
    std::string program;
    std::getline(std::ifstream("/proc/self/cmdline"), program, '\0');
    const ApplicationRecord known[] = {{1, {}, {}, {}, {HashOf(base::Lower(program))}}};
    EXPECT_EQ(Identify(known), 1u);
}

TEST_F(IdentificationTest, VersionTextsAreComparedByTheirFirst255Bytes) {
    const std::u16string text(300, u'\u00E9');
    const ApplicationRecord known[] = {{1, {}, {}, {{"ProductName", HashOf(std::string(255, '\xE9'))}}, {}}};
    control::SetVersionText("\\StringFileInfo\\040904B0\\ProductName", text);
    EXPECT_EQ(Identify(known), 1u);
    control::SetVersionText("\\StringFileInfo\\040904B0\\ProductName", u"\u0416" + text);
    EXPECT_EQ(Identify(known), 0u);

    const ApplicationRecord shortText[] = {{2, {}, {}, {{"ProductName", HashOf("Game")}}, {}}};
    control::SetVersionText("\\StringFileInfo\\040904B0\\ProductName", {u"Game\0\u0416", 6});
    EXPECT_EQ(Identify(shortText), 2u) << "a text ends at its first zero";
}

}  // namespace
}  // namespace BRIVO
