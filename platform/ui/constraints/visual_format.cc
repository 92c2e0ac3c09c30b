/*
 * Reads a layout written as text, such as "H:|-[a]-[b(==a)]-|", and makes constraints of it. The
 * reader eats rest_ from the front by recursive descent: take() tries, expect() insists and
 * refuse() throws. read() goes from view to view and keeps each gap until the view behind it is
 * known, then join() turns the gap into constraints. Sizes in round brackets become constraints as
 * soon as their view is read.
 */
#include <charconv>

#include "platform/base/result.h"
#include "platform/ui/constraints/layout_constraint.h"

namespace dulm {
namespace {

/// format     = ["H:" | "V:"] ["|" gap] view {gap view} [gap "|"]
/// view       = "[" name [predicates] "]"
/// gap        = "" | "-" | "-" (number | metric | predicates) "-"
/// predicates = "(" predicate {"," predicate} ")"
/// predicate  = ["==" | "<=" | ">="] (number | metric | view's name) ["@" (number | metric)]
class VisualFormatReader {
public:
    using Metrics = std::map<std::string, double>;
    using Views = std::map<std::string, std::shared_ptr<UIView>>;
    VisualFormatReader(const std::string& format, const Metrics& metrics, const Views& views)
        : format_(format), rest_(format), metrics_(metrics), views_(views) {}

    NSLayoutConstraints read(unsigned options) {
        const bool vertical = take("V:");
        // Without a prefix the direction is horizontal.
        if (!vertical) take("H:");
        const auto start = vertical ? NSLayoutAttributeTop : NSLayoutAttributeLeading;
        const auto end = vertical ? NSLayoutAttributeBottom : NSLayoutAttributeTrailing;
        const auto length = vertical ? NSLayoutAttributeHeight : NSLayoutAttributeWidth;

        const bool fromEdge = take("|");
        // The gap has to wait, because the superview is known only through the view that follows.
        const Gap firstGap = fromEdge ? gap() : Gap();
        UIView* last = view(length);
        // At the start the view is the later one, at the end the superview is, so distances count
        // inwards on both sides. "|-[a]-|" gives a.leading = superview.leading + 20 and
        // superview.trailing = a.trailing + 20.
        if (fromEdge) join(firstGap, distanceToEdge, last, start, superviewOf(*last), start);
        while (!rest_.empty()) {
            const Gap between = gap();
            if (take("|")) {
                join(between, distanceToEdge, superviewOf(*last), end, last, end);
                break;
            }
            UIView* next = view(length);
            join(between, distanceBetweenViews, next, start, last, end);
            // Bit n of the options aligns attribute n of both neighbours, so with three views it
            // is done for two pairs. Bits outside this range are ignored.
            for (int attribute = NSLayoutAttributeLeft; attribute <= NSLayoutAttributeBaseline; ++attribute)
                if (options & 1u << attribute) add({}, last, NSLayoutAttribute(attribute), next, NSLayoutAttribute(attribute));
            last = next;
        }
        // Only text behind a closing '|' can be left here.
        if (!rest_.empty()) refuse("the end is expected");
        return std::move(constraints_);
    }

private:
    static constexpr double distanceBetweenViews = 8, distanceToEdge = 20;
    // One condition on a distance or a size. When view is set the constant stays 0, otherwise the
    // constant alone counts.
    struct Predicate {
        NSLayoutRelation relation = NSLayoutRelationEqual;
        double constant = 0, priority = UILayoutPriorityRequired;
        UIView* view = nullptr;
    };
    using Gap = std::optional<std::vector<Predicate>>;  // none: the usual distance

    // "[a(50)]" yields a constraint without a second view, and "[a(>=b)]" compares the same
    // dimension of both views.
    UIView* view(NSLayoutAttribute length) {
        expect("[");
        const auto found = views_.find(name());
        if (found == views_.end() || !found->second) refuse("there is no such view");
        if (take("("))
            for (auto& predicate : predicates(true)) add(predicate, found->second.get(), length, predicate.view, length);
        expect("]");
        return found->second.get();
    }

    // Three outcomes: without "-" the neighbours touch, at distance 0; a "-" right before '[' or
    // '|' gives none, for which join() puts the usual distance; otherwise a second "-" must close
    // the gap. The bracket or bar is only looked at and stays for the caller.
    Gap gap() {
        if (!take("-")) return std::vector<Predicate>(1);
        if (rest_.starts_with('[') || rest_.starts_with('|')) return std::nullopt;
        const auto result = take("(") ? predicates(false) : std::vector{predicate(false)};
        expect("-");
        return result;
    }

    // The opening bracket is already taken, the closing one is taken here.
    std::vector<Predicate> predicates(bool mayNameViews) {
        std::vector<Predicate> all{predicate(mayNameViews)};
        while (take(",")) all.push_back(predicate(mayNameViews));
        expect(")");
        return all;
    }

    Predicate predicate(bool mayNameView) {
        Predicate result;
        if (take("<="))
            result.relation = NSLayoutRelationLessThanOrEqual;
        else if (take(">="))
            result.relation = NSLayoutRelationGreaterThanOrEqual;
        else
            take("==");
        // The word is only looked at, since name() or number() has yet to consume it. A name that
        // is both a metric and a view counts as the metric.
        const std::string word(nextWord());
        if (mayNameView && views_.contains(word) && !metrics_.contains(word))
            result.view = views_.at(name()).get();
        else
            result.constant = number();
        if (take("@")) result.priority = number();
        return result;
    }

    double number() {
        // A metric is looked for before digits are read.
        if (const auto metric = metrics_.find(std::string(nextWord())); metric != metrics_.end()) return metrics_.at(name());
        double value = 0;
        // A minus sign is accepted, so "[a]--5-[b]" lets the views overlap by 5. An exponent
        // isn't: of "1e3" only the 1 is read, and the "e3" left over is refused later.
        const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value, std::chars_format::fixed);
        // from_chars also reads "inf" and "nan", which must not get into a constraint.
        if (error != std::errc() || !std::isfinite(value)) refuse("a number or a metric is expected");
        rest_.remove_prefix(size_t(end - rest_.data()));
        return value;
    }

    // A point doesn't end a word, so "7.5" stays whole.
    std::string_view nextWord() const { return rest_.substr(0, rest_.find_first_of("[]()|-,@<>=")); }
    std::string name() {
        const std::string word(nextWord());
        rest_.remove_prefix(word.size());
        return word;
    }
    // On failure nothing is consumed, so alternatives can be tried one after another.
    bool take(std::string_view text) {
        if (!rest_.starts_with(text)) return false;
        rest_.remove_prefix(text.size());
        return true;
    }
    void expect(const std::string& text) {
        if (!take(text)) refuse("'" + text + "' is expected");
    }
    [[noreturn]] void refuse(const std::string& why) const {
        throw NSException("NSInvalidArgumentException", "visual format \"" + format_ + "\", before \"" + std::string(rest_) + "\": " + why);
    }

    UIView* superviewOf(const UIView& view) const {
        if (!view.superviewOrNull()) refuse("'|' stands beside a view without a superview");
        return view.superviewOrNull();
    }
    // Each predicate says later = earlier + constant, or the same with <= or >=. "-(>=5,<=9)-"
    // thus makes two constraints on the same pair of edges.
    void join(const Gap& gap, double usual, UIView* later, NSLayoutAttribute laterEdge, UIView* earlier, NSLayoutAttribute earlierEdge) {
        for (auto& predicate : gap.value_or(std::vector{Predicate{.constant = usual}}))
            add(predicate, later, laterEdge, earlier, earlierEdge);
    }
    void add(const Predicate& predicate, UIView* first, NSLayoutAttribute firstAttribute, UIView* second,
             NSLayoutAttribute secondAttribute) {
        constraints_.push_back(
            make<NSLayoutConstraint>(first, firstAttribute, predicate.relation, second, secondAttribute, 1, predicate.constant));
        constraints_.back()->setPriority(predicate.priority);
    }

    const std::string& format_;
    // Points into format_, so the caller's string must outlive the reader.
    std::string_view rest_;
    const Metrics& metrics_;
    const Views& views_;
    NSLayoutConstraints constraints_;
};

}  // namespace

// Text that can't be read throws, and then no constraints are returned at all.
NSLayoutConstraints NSLayoutConstraint::constraintsWithVisualFormat(const std::string& format, unsigned options,
                                                                    const std::map<std::string, double>& metrics,
                                                                    const std::map<std::string, std::shared_ptr<UIView>>& views) {
    return VisualFormatReader(format, metrics, views).read(options);
}

}  // namespace dulm
