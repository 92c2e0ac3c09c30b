/*
 * Turns the text of one proto2 schema into a File tree by recursive descent. Parser pulls tokens
 * from Tokenizer as it needs them and chooses what to read by the one token it has at hand. The
 * first mistake ends the work by throwing an Error that carries a Place. Type names stay plain
 * text, and the pointers to imported files and extended messages stay null, so a later step has to
 * resolve them before the writer can use the tree.
 */
#include <cmath>
#include <cstdlib>
#include <limits>

#include "message_runtime/generator/definition.h"

namespace generator {

namespace {

struct Token {
    enum Kind { Name, Integer, Real, Text, Symbol, End } kind = End;
    std::string text;
    Place place;
};

// Compares with ASCII ranges, so the locale has no say. The '\0' that peek answers past the end is
// neither letter nor digit, which stops the loops over names and numbers.
bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; }
bool isDigit(char c) { return c >= '0' && c <= '9'; }

class Tokenizer {
public:
    // Keeps a reference to the text, not a copy, so the string must outlive the tokenizer.
    Tokenizer(std::string path, const std::string& text) : text_(text), place_{std::move(path), 1, 1} {}

    Token next() {
        skipBlanks();
        Token token{Token::End, "", place_};
        if (at_ >= text_.size()) return token;
        const char c = peek();
        if (isLetter(c)) {
            token.kind = Token::Name;
            while (isLetter(peek()) || isDigit(peek())) token.text += take();
        } else if (isDigit(c) || (c == '.' && isDigit(peek(1)))) {
            // A dot begins a number only if a digit follows: .5 is a Real, while the dots in .a.B
            // come out as Symbols that expectTypeName joins again.
            readNumber(token);
        } else if (c == '"' || c == '\'') {
            token.kind = Token::Text;
            readText(token);
        } else {
            token.kind = Token::Symbol;
            token.text = take();
        }
        return token;
    }

private:
    // Answers '\0' past the end, so callers can look ahead without checking the length. A zero
    // byte in the text looks the same; loops that must tell them apart compare at_ with the size.
    char peek(size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }
    char take() {
        const char c = text_[at_++];
        if (c == '\n')
            ++place_.line, place_.column = 1;
        else
            ++place_.column;
        return c;
    }
    void skipBlanks() {
        while (at_ < text_.size()) {
            if (std::string(" \t\r\n\v\f").find(peek()) != std::string::npos) {
                take();
            } else if (peek() == '/' && peek(1) == '/') {
                while (at_ < text_.size() && peek() != '\n') take();
            } else if (peek() == '/' && peek(1) == '*') {
                const Place begin = place_;
                // Searching two characters on keeps the star of the opening from serving as the
                // star of the ending too. The comment is then taken character by character so that
                // the line count stays right.
                const size_t end = text_.find("*/", at_ + 2);
                if (end == std::string::npos) throw Error(begin, "this comment has no end");
                while (at_ < end + 2) take();
            } else {
                return;
            }
        }
    }
    // Reads greedily: 12abc is one Integer token, which integerOf refuses later, and not a number
    // followed by a name. A sign joins the number only straight after the e of an exponent, as in
    // 1.5e-3.
    void readNumber(Token& token) {
        token.kind = Token::Integer;
        const bool hex = peek() == '0' && (peek(1) == 'x' || peek(1) == 'X');
        while (isLetter(peek()) || isDigit(peek()) || peek() == '.') {
            const char c = take();
            token.text += c;
            // In a hexadecimal number e is a digit: 0x1E must stay an Integer, and a plus after it
            // is not part of it.
            if (hex) continue;
            if (c == '.' || c == 'e' || c == 'E') token.kind = Token::Real;
            if ((c == 'e' || c == 'E') && (peek() == '-' || peek() == '+')) token.text += take();
        }
    }
    void readText(Token& token) {
        const char quote = take();
        while (peek() != quote) {
            // At the end of the text peek answers '\0', which is no quote, so without this test
            // the loop would run on past the end. The error names the opening quote, since
            // token.place was set before reading.
            if (at_ >= text_.size() || peek() == '\n') throw Error(token.place, "this text has no end");
            char c = take();
            if (c == '\\') c = readEscape();
            token.text += c;
        }
        take();
    }
    char readEscape() {
        const Place place = place_;
        const char c = take();
        if (c == 'x' || c == 'X') {
            int value = 0, digits = 0;
            for (; digits < 2 && std::isxdigit(uint8_t(peek())); ++digits)
                value = value * 16 + std::stoi(std::string(1, take()), nullptr, 16);
            if (digits == 0) throw Error(place, "expected a hexadecimal digit");
            return char(value);
        }
        if (c >= '0' && c <= '7') {
            // Reads up to three octal digits, the first of them already in c: \101 goes 1, 8, 65,
            // which is 'A'.
            int value = c - '0';
            for (int digits = 1; digits < 3 && peek() >= '0' && peek() <= '7'; ++digits) value = value * 8 + take() - '0';
            return char(value);
        }
        // The two strings run in parallel: the position of a letter in known is the position of
        // its byte in meant. A new escape has to go into both at the same place.
        const std::string known = "abfnrtv\\'\"?", meant = "\a\b\f\n\r\t\v\\'\"?";
        const auto found = known.find(c);
        if (found == std::string::npos) throw Error(place, std::string("there is no escape \\") + c);
        return meant[found];
    }

    const std::string& text_;
    size_t at_ = 0;
    Place place_;
};

// Between its methods one rule holds: token_ is the first token not yet consumed. The constructor
// loads it, accept moves past it on a match, and failExpecting quotes it.
class Parser {
public:
    Parser(const std::string& path, const std::string& text) : tokenizer_(path, text), file_(std::make_unique<File>()) {
        file_->path = path;
        advance();
    }

    std::unique_ptr<File> parseFile() {
        expectWord("syntax");
        expect("=");
        const Place place = token_.place;
        if (expectText("\"proto2\"") != "proto2") throw Error(place, "expected \"proto2\"");
        expect(";");
        while (token_.kind != Token::End) parseTopLevel();
        return std::move(file_);
    }

private:
    // Tokens

    void advance() { token_ = tokenizer_.next(); }
    [[noreturn]] void failExpecting(const std::string& what) const {
        throw Error(token_.place,
                    "expected " + what + " but found " + (token_.kind == Token::End ? "the end of the file" : "\"" + token_.text + "\""));
    }
    // Text tokens never match, so a quoted "message" isn't taken for the keyword. Keywords aren't
    // reserved either: expectName takes any Name, so a field may be called message.
    bool is(const std::string& text) const { return (token_.kind == Token::Symbol || token_.kind == Token::Name) && token_.text == text; }
    bool accept(const std::string& text) {
        if (!is(text)) return false;
        advance();
        return true;
    }
    void expect(const std::string& symbol) {
        if (!accept(symbol)) failExpecting("\"" + symbol + "\"");
    }
    void expectWord(const std::string& word) { expect(word); }
    std::string expectName(const std::string& what) {
        if (token_.kind != Token::Name) failExpecting(what);
        auto name = token_.text;
        advance();
        return name;
    }
    std::string expectText(const std::string& what) {
        if (token_.kind != Token::Text) failExpecting(what);
        std::string text;
        for (; token_.kind == Token::Text; advance()) text += token_.text;
        return text;
    }
    uint64_t integerOf(const Token& token) const {
        // strtoull sets errno on overflow but doesn't clear it on success, so it has to be zero
        // first. Base 0 reads 0x10 as 16 and 010 as 8; in 08 it stops at the 8, and *end then
        // shows that the token is no number.
        errno = 0;
        char* end = nullptr;
        const uint64_t value = std::strtoull(token.text.c_str(), &end, 0);
        if (errno || *end) throw Error(token.place, "\"" + token.text + "\" is no number that fits");
        return value;
    }
    uint32_t expectFieldNumber() {
        if (token_.kind != Token::Integer) failExpecting("a field number");
        const uint64_t number = integerOf(token_);
        // The limit is 2^29 - 1: a tag holds the number above three bits of wire type, so the
        // writer's number << 3 still fits in 32 unsigned bits.
        if (number < 1 || number > 536870911) throw Error(token_.place, "expected a field number from 1 to 536870911");
        advance();
        return uint32_t(number);
    }
    std::string expectTypeName(const std::string& what) {
        std::string name;
        if (accept(".")) name = ".";
        name += expectName(what);
        while (accept(".")) name += "." + expectName(what);
        return name;
    }
    // The sign is kept apart from the magnitude: -5 gives negative, integer 5, text "5" and real
    // -5. A plain name, such as true or the name of an enum's value, fills only text and keeps the
    // kind that Constant begins with.
    Constant expectConstant() {
        Constant constant;
        constant.place = token_.place;
        if (token_.kind == Token::Text) {
            constant.kind = Constant::Text;
            constant.text = expectText("a text");
            return constant;
        }
        if (accept("-"))
            constant.negative = true;
        else
            accept("+");
        constant.text = token_.text;
        if (token_.kind == Token::Integer) {
            constant.kind = Constant::Integer;
            constant.integer = integerOf(token_);
            // Set for integers too, because a Float or Double field may say default = 1, and for
            // those the writer reads real.
            constant.real = double(constant.integer);
        } else if (token_.kind == Token::Real) {
            constant.kind = Constant::Real;
            constant.real = std::strtod(token_.text.c_str(), nullptr);
        } else if (is("inf") || is("nan")) {
            constant.real = token_.text == "inf" ? std::numeric_limits<double>::infinity() : std::numeric_limits<double>::quiet_NaN();
        } else if (token_.kind != Token::Name || constant.negative) {
            failExpecting("a value");
        }
        if (constant.negative) constant.real = -constant.real;
        advance();
        return constant;
    }
    void skipBraces() {
        // Runs from "{" to the "}" that matches it: in { a { b } } depth goes 1, 2, 1, 0. Braces
        // in quoted texts don't count, since is() ignores Text tokens.
        for (int depth = 0;;) {
            if (token_.kind == Token::End) failExpecting("\"}\"");
            if (is("{")) ++depth;
            if (is("}") && --depth == 0) return advance();
            advance();
        }
    }

    // Declarations

    /// "name = value". What the generator has no use for is read over.
    std::pair<std::string, Constant> parseOption() {
        // Parentheses stay part of the name, so (a.b).c comes back as written and a custom option
        // (packed) can't be mistaken for packed.
        std::string name;
        do {
            if (accept("(")) {
                name += "(" + expectTypeName("the name of an option") + ")";
                expect(")");
            } else {
                name += expectName("the name of an option");
            }
        } while (accept(".") && (name += ".", true));
        expect("=");
        if (is("{")) {
            skipBraces();
            return {name, {}};
        }
        auto value = expectConstant();
        return {name, value};
    }
    std::pair<std::string, Constant> parseOptionStatement() {
        auto option = parseOption();
        expect(";");
        return option;
    }

    void parseTopLevel() {
        const Place place = token_.place;
        if (accept(";")) return;
        if (accept("import")) {
            Import import{place, "", false, nullptr};
            if (accept("public"))
                import.isPublic = true;
            else
                accept("weak");
            import.path = expectText("the path of a file");
            file_->imports.push_back(import);
            return expect(";");
        }
        if (accept("package")) {
            file_->package = expectTypeName("the name of a package");
            return expect(";");
        }
        if (accept("option")) {
            auto [name, value] = parseOptionStatement();
            if (name == "objc_class_prefix") file_->prefix = value.text;
            if (name == "java_outer_classname") file_->root = value.text;
            return;
        }
        if (accept("message")) return file_->messages.push_back(parseMessage(place));
        if (accept("enum")) return file_->enums.push_back(parseEnum(place));
        // A group inside an extend declares a message as well, which lands beside the extend, here
        // at the top level of the file.
        if (accept("extend")) return parseExtend(file_->extensions, file_->messages);
        if (accept("service")) {
            expectName("the name of a service");
            return skipBraces();
        }
        failExpecting("\"message\", \"enum\", \"extend\", \"import\", \"option\" or \"package\"");
    }

    std::unique_ptr<Message> parseMessage(const Place& place) {
        auto message = std::make_unique<Message>();
        message->place = place;
        message->name = expectName("the name of a message");
        parseMessageBody(*message);
        return message;
    }
    void parseMessageBody(Message& message) {
        expect("{");
        while (!accept("}")) {
            const Place place = token_.place;
            if (accept(";")) continue;
            if (accept("message"))
                message.messages.push_back(parseMessage(place));
            else if (accept("enum"))
                message.enums.push_back(parseEnum(place));
            else if (accept("extend"))
                parseExtend(message.extensions, message.messages);
            else if (accept("extensions"))
                parseExtensionRanges(message);
            else if (accept("reserved"))
                while (!accept(";")) token_.kind == Token::End ? failExpecting("\";\"") : advance();
            else if (accept("option")) {
                auto [name, value] = parseOptionStatement();
                if (name == "message_set_wire_format") message.messageSet = value.text == "true";
            } else {
                message.fields.push_back(parseField(message.messages));
            }
        }
    }
    void parseExtensionRanges(Message& message) {
        do {
            const uint32_t start = expectFieldNumber();
            uint32_t last = start;
            if (accept("to")) last = accept("max") ? 536870911 : expectFieldNumber();
            // The end is exclusive: "100 to 199" is stored as 100 and 200, a single 5 as 5 and 6,
            // and max as 536870912.
            message.extensionRanges.push_back({start, last + 1});
        } while (accept(","));
        expect(";");
    }
    void parseExtend(std::vector<Extension>& extensions, std::vector<std::unique_ptr<Message>>& groups) {
        const auto extendee = expectTypeName("the name of a message");
        expect("{");
        while (!accept("}"))
            if (!accept(";")) extensions.push_back({parseField(groups), extendee, nullptr, nullptr});
    }
    // A group declares two things at once: "optional group Result = 1 { }" answers a field Result
    // of type Result and adds a message Result to groups. The caller passes the list of the scope
    // that the field stands in.
    Field parseField(std::vector<std::unique_ptr<Message>>& groups) {
        Field field;
        field.place = token_.place;
        if (!is("optional") && !is("required") && !is("repeated")) failExpecting("\"optional\", \"required\" or \"repeated\"");
        field.label = expectName("");
        if (accept("group")) {
            field.group = true;
            field.place = token_.place;
            field.typeName = field.name = expectName("the name of a group");
            if (field.name[0] < 'A' || field.name[0] > 'Z')
                throw Error(field.place, "expected the name of a group to begin with a capital");
        } else {
            field.typeName = expectTypeName("a type");
            field.place = token_.place;
            field.name = expectName("the name of a field");
        }
        expect("=");
        field.number = expectFieldNumber();
        if (accept("[")) {
            do {
                auto [name, value] = parseOption();
                if (name == "default") field.standard = value;
                if (name == "packed") field.packed = value.text == "true";
                if (name == "json_name") field.jsonName = value.text;
            } while (accept(","));
            expect("]");
        }
        if (!field.group) {
            expect(";");
            return field;
        }
        auto message = std::make_unique<Message>();
        message->place = field.place;
        message->name = field.name;
        parseMessageBody(*message);
        groups.push_back(std::move(message));
        return field;
    }
    std::unique_ptr<Enum> parseEnum(const Place& place) {
        auto result = std::make_unique<Enum>();
        result->place = place;
        result->name = expectName("the name of an enum");
        expect("{");
        while (!accept("}")) {
            if (accept(";")) continue;
            if (accept("option")) {
                parseOptionStatement();
                continue;
            }
            if (accept("reserved")) {
                while (!accept(";")) token_.kind == Token::End ? failExpecting("\";\"") : advance();
                continue;
            }
            EnumValue value{token_.place, expectName("the name of a value"), "", 0};
            expect("=");
            const Constant number = expectConstant();
            // negative adds one to the limit, so the values run from -2147483648 to 2147483647.
            // The negation below is done in 64 bits, where 2147483648 still fits.
            if (number.kind != Constant::Integer || number.integer > uint64_t(INT32_MAX) + number.negative)
                throw Error(number.place, "expected a number of 32 bits");
            value.number = int32_t(number.negative ? -int64_t(number.integer) : int64_t(number.integer));
            if (accept("[")) {
                do parseOption();
                while (accept(","));
                expect("]");
            }
            expect(";");
            result->values.push_back(value);
        }
        // The writer counts on this: enumDefault reads values[0], and tableOfEnum takes the least
        // and greatest number.
        if (result->values.empty()) throw Error(place, "expected at least one value in enum \"" + result->name + "\"");
        return result;
    }

    Tokenizer tokenizer_;
    Token token_;
    std::unique_ptr<File> file_;
};

}  // namespace

// The Parser and its reference to text last only for this expression, so the caller may drop text
// once the File is back.
std::unique_ptr<File> parse(const std::string& path, const std::string& text) { return Parser(path, text).parseFile(); }

}  // namespace generator
