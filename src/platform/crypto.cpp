#include "platform/crypto.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>
#include <cctype>
#include <memory>
#include <stdexcept>

namespace platform {

namespace {

constexpr std::size_t NonceSize = 12;
constexpr std::size_t TagSize = 16;

// The value of each Base64 character; `NoDigit` for all others.
constexpr u8 NoDigit = 0xFF;
constexpr auto Base64Digits = [] {
    constexpr std::string_view Alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::array<u8, 256> digits{};
    digits.fill(NoDigit);
    for (u8 digit = 0; digit < Alphabet.size(); ++digit) digits[static_cast<u8>(Alphabet[digit])] = digit;
    return digits;
}();

struct FreeCipher {
    void operator()(EVP_CIPHER_CTX* cipher) const { EVP_CIPHER_CTX_free(cipher); }  // wipes the key
};
using Cipher = std::unique_ptr<EVP_CIPHER_CTX, FreeCipher>;

void Require(bool success) {
    if (!success) throw std::runtime_error("The cryptography library failed.");
}

// Looked up only once: the search takes longer than decrypting a short text.
const EVP_CIPHER* SealCipher() {
    static const EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "AES-256-GCM", nullptr);
    return cipher;
}

}  // namespace

Digest Sha256(std::span<const u8> data) {
    Digest digest;
    Require(EVP_Digest(data.data(), data.size(), digest.data(), nullptr, EVP_sha256(), nullptr) == 1);
    return digest;
}

std::optional<std::vector<u8>> DecodeBase64(std::string_view text) {
    std::vector<u8> data;
    data.reserve(text.size());
    std::size_t digits = 0, padding = 0;
    u32 bits = 0;
    for (const char c : text.substr(0, text.find('\0'))) {
        const u8 digit = Base64Digits[static_cast<u8>(c)];
        if (digit == NoDigit && std::isspace(static_cast<unsigned char>(c))) continue;
        if (c == '=') {
            ++padding;
            continue;
        }
        if (digit == NoDigit || padding != 0) return std::nullopt;
        bits = bits << 6 | digit;
        const std::size_t left = 6 * ++digits % 8;  // bits that the next byte begins with
        if (left != 6) data.push_back(static_cast<u8>(bits >> left));
    }
    if (padding > 2 || (digits + padding) % 4 != 0) return std::nullopt;
    return data;
}

std::string EncodeBase64(std::span<const u8> data) {
    std::string text((data.size() + 2) / 3 * 4, '\0');
    EVP_EncodeBlock(reinterpret_cast<u8*>(text.data()), data.data(), static_cast<int>(data.size()));
    return text;
}

std::vector<u8> Seal(const SealKey& key, std::string_view text) {
    std::vector<u8> sealed(NonceSize + TagSize + text.size());
    u8* const nonce = sealed.data();
    u8* const tag = nonce + NonceSize;
    u8* const ciphertext = tag + TagSize;
    int length = 0;
    const Cipher cipher(EVP_CIPHER_CTX_new());
    Require(RAND_bytes(nonce, NonceSize) == 1 &&
            EVP_EncryptInit_ex(cipher.get(), SealCipher(), nullptr, key.data(), nonce) == 1 &&
            EVP_EncryptUpdate(cipher.get(), ciphertext, &length, reinterpret_cast<const u8*>(text.data()),
                              static_cast<int>(text.size())) == 1 &&
            EVP_EncryptFinal_ex(cipher.get(), ciphertext + length, &length) == 1 &&
            EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, TagSize, tag) == 1);
    return sealed;
}

std::optional<std::string> Unseal(const SealKey& key, std::span<const u8> sealed) {
    if (sealed.size() < NonceSize + TagSize) return std::nullopt;
    const std::span<const u8> ciphertext = sealed.subspan(NonceSize + TagSize);
    std::array<u8, TagSize> tag;
    std::copy_n(sealed.data() + NonceSize, TagSize, tag.data());

    std::string text(ciphertext.size(), '\0');
    u8* const out = reinterpret_cast<u8*>(text.data());
    int length = 0;
    const Cipher cipher(EVP_CIPHER_CTX_new());
    if (EVP_DecryptInit_ex(cipher.get(), SealCipher(), nullptr, key.data(), sealed.data()) != 1 ||
        EVP_DecryptUpdate(cipher.get(), out, &length, ciphertext.data(),
                          static_cast<int>(ciphertext.size())) != 1 ||
        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, TagSize, tag.data()) != 1 ||
        EVP_DecryptFinal_ex(cipher.get(), out + length, &length) != 1) {
        return std::nullopt;
    }
    return text;
}

}  // namespace platform
