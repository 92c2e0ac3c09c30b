#pragma once
#include <string>
#include <string_view>

namespace net {

/// Splits one challenge, `Basic realm="home"`, into its scheme and the rest. Its results are views into the text, which must outlive it.
class AuthChallengeTokenizer {
public:
    explicit AuthChallengeTokenizer(std::string_view challenge);

    std::string_view ChallengeText() const { return challenge_; }
    std::string_view Scheme() const { return scheme_; }
    std::string_view Parameters() const { return parameters_; }  // without blanks around them
    /// The parameters without the padding that some servers send too much of.
    std::string Base64Parameter() const;

private:
    std::string_view challenge_, scheme_, parameters_;
};

}  // namespace net
