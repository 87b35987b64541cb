#include "platform/trust.h"

#include <gtest/gtest.h>

#include <fstream>

#include "platform/control.h"
#include "platform/settings.h"
#include "sim/machine.h"

namespace platform {
namespace {

std::vector<u8> Bytes(std::string_view text) {
    return {text.begin(), text.end()};
}

TEST(CryptoTest, Base64IsEncodedAndDecoded) {
    const struct {
        std::string_view text;
        std::optional<std::vector<u8>> data;
    } cases[] = {
        {"", Bytes("")},
        {"Zg==", Bytes("f")},
        {"Zm8=", Bytes("fo")},
        {"Zm9v", Bytes("foo")},
        {"Zm9v\r\n YmE=", Bytes("fooba")},
        {"+/8=", std::vector<u8>{0xFB, 0xFF}},
        {std::string_view("Zm9v\0Zm9v", 9), Bytes("foo")},
        {"Zm9", std::nullopt},
        {"Zg==Zg==", std::nullopt},
        {"Z===", std::nullopt},
        {"Zm9-", std::nullopt},
    };
    for (const auto& [text, data] : cases) EXPECT_EQ(DecodeBase64(text), data) << text;
    EXPECT_EQ(EncodeBase64(Bytes("fooba")), "Zm9vYmE=");
}

TEST(CryptoTest, SealedTextOpensOnlyUnchangedAndWithItsKey) {
    // A published test vector: sixteen zero bytes under a zero key and nonce.
    const auto known = DecodeBase64("AAAAAAAAAAAAAAAA0NHIp5mZa/AmW5i11Iq5Gc6nQD1NYGtuB07F07rznRg=");
    SealKey key = {};
    EXPECT_EQ(Unseal(key, *known), std::string(16, '\0'));

    const std::vector<u8> sealed = Seal(key, "a text");
    EXPECT_EQ(Unseal(key, sealed), "a text");
    EXPECT_EQ(Unseal(key, Seal(key, "")), "");
    for (std::size_t i = 0; i < sealed.size(); ++i) {
        std::vector<u8> changed = sealed;
        changed[i] ^= 1;
        EXPECT_FALSE(Unseal(key, changed)) << "byte " << i;
    }
    for (std::size_t size = 0; size < sealed.size(); ++size) {
        EXPECT_FALSE(Unseal(key, std::span(sealed).first(size))) << size << " bytes";
    }
    key[31] = 1;
    EXPECT_FALSE(Unseal(key, sealed));
}

TEST(SignedFileTest, TheContentThatWasCheckedIsLoaded) {
    const sim::Machine machine;
    const std::string path = "C:\\module.dll";
    const std::filesystem::path file = machine.DriveC() / "module.dll";
    std::filesystem::copy_file(sim::Machine::ModuleFolder() + "/dynail12.dll", file);
    EXPECT_FALSE(SignedFile::Open(path)) << "it is not signed yet";
    control::SignFile(path, "Somebody");

    const auto signedFile = SignedFile::Open(path);
    ASSERT_TRUE(signedFile);
    EXPECT_EQ(signedFile->Signer(), "Somebody");
    std::fstream(file, std::ios::in | std::ios::out | std::ios::binary).write("changed", 7);
    EXPECT_FALSE(SignedFile::Open(path));
    EXPECT_NE(signedFile->Load().Symbol("DynAil12DLLGetParams"), nullptr);
    EXPECT_FALSE(SignedFile::Open("C:\\")) << "a folder";
    EXPECT_FALSE(SignedFile::Open("C:\\missing.dll"));
}

TEST(InstallationSettingsTest, HaveNoDefaults) {
    const sim::Machine machine;
    const SealKey key = {1};
    EXPECT_EQ(InstallationText("Signer"), "");
    EXPECT_EQ(OpenSealedText("Key", Seal({}, "text")), "");
    control::SetInstallationText("Signer", "Somebody");
    control::SetInstallationSecret("Key", key);
    EXPECT_EQ(InstallationText("Signer"), "Somebody");
    EXPECT_EQ(OpenSealedText("Key", Seal(key, "text")), "text");
    EXPECT_EQ(OpenSealedText("Key", Seal({}, "text")), "");
}

}  // namespace
}  // namespace platform
