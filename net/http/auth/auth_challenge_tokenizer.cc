#include "net/http/auth/auth_challenge_tokenizer.h"

#include "net/runtime/strings.h"

namespace net {

constexpr std::string_view kChallengeBlanks = " \t";

AuthChallengeTokenizer::AuthChallengeTokenizer(std::string_view challenge) : challenge_(challenge) {
    const std::string_view trimmed = TrimPieceCharacters(challenge, kChallengeBlanks);
    scheme_ = trimmed.substr(0, trimmed.find_first_of(kChallengeBlanks));
    parameters_ = TrimPieceCharacters(trimmed.substr(scheme_.size()), kChallengeBlanks);
}

std::string AuthChallengeTokenizer::Base64Parameter() const {
    std::string text(parameters_);
    while (text.size() % 4 != 0 && text.back() == '=') text.pop_back();
    return text;
}

}  // namespace net
