/*
 * Finds values that satisfy the required rules and miss the wishes as little as possible, higher
 * priorities first. Each symbol with a row in rows_ is written as a constant plus multiples of
 * symbols without one; these stand at 0, so the constants are the solution. Rules come and go by
 * solving an equation for one symbol and substituting it everywhere. Then improve lowers the cost
 * of missed wishes, or restoreFeasibility lifts what has sunk below 0. When a rule can't hold,
 * startAgain rebuilds the rows from entries_.
 */
#include "platform/ui/constraints/solver.h"

#include <algorithm>
#include <cmath>

namespace dulm {

constexpr double smallestFactor = 1e-9, smallestDistance = 1e-6;  // less than these is a rounding error
// Always taking the lowest symbol can't go round in circles, but for rounding errors; this is for them.
constexpr int mostPivots = 100'000;

// Rows

static auto placeOfSymbol(auto& terms, uint32_t symbol) {
    // Terms are kept sorted by symbol, without doubles; this search and the merge in Row::add rely
    // on it.
    return std::lower_bound(terms.begin(), terms.end(), symbol, [](auto& term, uint32_t wanted) { return term.variable < wanted; });
}

double LinearSolver::Row::factorOf(Symbol symbol) const {
    const auto found = placeOfSymbol(terms, symbol);
    return found != terms.end() && found->variable == symbol ? found->factor : 0;
}

double LinearSolver::Row::take(Symbol symbol) {
    const double factor = factorOf(symbol);
    if (factor != 0) terms.erase(placeOfSymbol(terms, symbol));
    return factor;
}

void LinearSolver::Row::add(const Row& other, double factor) {
    constant += other.constant * factor;
    std::vector<Term> sum;
    sum.reserve(terms.size() + other.terms.size());
    auto own = terms.begin();
    for (Term term : other.terms) {
        while (own != terms.end() && own->variable < term.variable) sum.push_back(*own++);
        term.factor *= factor;
        if (own != terms.end() && own->variable == term.variable) term.factor += (own++)->factor;
        // What cancels out but for rounding must vanish entirely, because symbolThatImproves and
        // take compare factors with exactly 0.
        if (std::abs(term.factor) > smallestFactor) sum.push_back(term);
    }
    sum.insert(sum.end(), own, terms.end());
    terms = std::move(sum);
}

void LinearSolver::Row::scale(double factor) {
    constant *= factor;
    for (auto& term : terms) term.factor *= factor;
}

// Rules

std::optional<LinearSolver::RuleId> LinearSolver::add(const Rule& rule) {
    const bool finite = std::all_of(rule.terms.begin(), rule.terms.end(), [](auto& term) { return std::isfinite(term.factor); });
    // An infinite number or NaN would spread through the rows with each substitution, so it is
    // refused before anything has changed.
    if (!finite || !std::isfinite(rule.constant)) return std::nullopt;
    const bool isWish = rule.priority < required;
    // The marker is what the rule has too much: 0 for a required equation, otherwise not below 0.
    // A wish also gets a symbol for what it lacks. A wish for equality pays for both, other wishes
    // only for the lack.
    Entry entry{rule, newSymbol(rule.relation == Equal && !isWish ? Zero : NotNegative), {}};
    if (isWish) entry.misses.push_back(newSymbol(NotNegative));
    if (isWish && rule.relation == Equal) entry.misses.push_back(entry.marker);
    // A failed insert leaves the rows half changed. The entry isn't in entries_ yet, so starting
    // again leaves it out.
    if (!insert(entry)) {
        startAgain();
        return std::nullopt;
    }
    entries_.emplace(entry.marker, entry);
    return entry.marker;
}

static double signOfRule(const LinearSolver::Rule& rule) { return rule.relation == LinearSolver::AtMost ? -1 : 1; }

/// 0 = the rule's sum - what it has too much + what it lacks, in symbols that have no row.
LinearSolver::Row LinearSolver::equationOf(const Entry& entry) const {
    Row equation{entry.rule.constant, {}};
    for (auto& term : entry.rule.terms) addExpanded(equation, term.variable, term.factor);
    // AtMost is turned round: width ≤ 100 becomes 0 = 100 - width - marker, so the marker is the
    // room left.
    equation.scale(signOfRule(entry.rule));
    equation.add(entry.marker, -1);
    if (!entry.misses.empty()) equation.add(entry.misses.front(), 1);
    return equation;
}

bool LinearSolver::insert(const Entry& entry) {
    Row equation = equationOf(entry);
    for (Symbol miss : entry.misses) costs_[entry.rule.priority].add(miss, 1);
    // A free symbol may take any value, so it alone can meet the rule, with marker and miss left
    // at 0.
    const auto free = std::find_if(equation.terms.begin(), equation.terms.end(), [](auto& term) { return kindOf(term.variable) == Free; });
    if (free != equation.terms.end()) {
        solveFor(free->variable, equation);
        return true;
    }
    if (!entry.misses.empty()) {
        // Picks the symbol that starts out not negative. If a width of 100 is wished and 120
        // stands, the marker starts at 20; if 80 stands, the miss does.
        solveFor(equation.constant >= 0 ? entry.marker : entry.misses.front(), equation);
        improve();
        return true;
    }
    if (kindOf(entry.marker) == NotNegative) {
        solveFor(entry.marker, equation);
        return restoreFeasibility();
    }

    const bool holds = std::abs(equation.constant) < smallestDistance;
    // With the sum at or below 0, a symbol with a positive factor has to raise it, and so ends up
    // not negative itself.
    if (equation.constant > 0) equation.scale(-1);
    auto subject = cheapestToRaise(equation);
    if (!subject && !holds) return false;
    if (!subject) {
        equation.scale(-1);
        subject = cheapestToRaise(equation);
    }
    solveFor(subject.value_or(entry.marker), equation);  // its marker, when it only repeats what others say
    return restoreFeasibility();
}

void LinearSolver::remove(RuleId id) {
    const Entry entry = std::move(entries_.extract(id).mapped());
    for (Symbol miss : entry.misses) addExpanded(costs_[entry.rule.priority], miss, -1);
    // The marker stands for this rule alone, so once it has a row of its own, erasing that row
    // takes away the rule and nothing else.
    if (const auto leaving = rows_.contains(entry.marker) ? std::nullopt : rowToGiveUp(entry.marker)) pivot(*leaving, entry.marker);
    rows_.erase(entry.marker);
    improve();
}

bool LinearSolver::setConstant(RuleId id, double constant) {
    Entry& entry = entries_.at(id);
    const double gain = (constant - std::exchange(entry.rule.constant, constant)) * signOfRule(entry.rule);
    bool holds = std::isfinite(gain);
    for (auto& [symbol, row] : rows_) {  // the marker takes up the difference
        // A required width that goes from 100 to 120 has a gain of -20. In width = 100 + marker
        // the factor is 1, so the constant becomes 120. Costs can stay, as only their factors are
        // ever compared.
        row.constant += symbol == entry.marker ? gain : -gain * row.factorOf(entry.marker);
        // This equation only repeated others and now contradicts them.
        if (kindOf(symbol) == Zero && std::abs(row.constant) > smallestDistance) holds = false;
    }
    if (holds && restoreFeasibility()) return true;
    entries_.erase(id);
    startAgain();
    return false;
}

double LinearSolver::value(Variable variable) const {
    const auto found = rows_.find(variable);
    return found == rows_.end() ? 0 : found->second.constant;
}

/// After a conflict, which is rare, the tableau is made anew from the rules that held together.
void LinearSolver::startAgain() {
    rows_.clear();
    costs_.clear();
    for (auto& [id, entry] : entries_) insert(entry);
}

// The tableau

void LinearSolver::addExpanded(Row& row, Symbol symbol, double factor) const {
    if (const auto found = rows_.find(symbol); found != rows_.end())
        row.add(found->second, factor);
    else
        row.add(symbol, factor);
}

void LinearSolver::solveFor(Symbol symbol, Row equation) {
    // 0 = -100 + 2a + b becomes a = 50 - 0.5b. The symbol must occur in the equation and have no
    // row yet.
    equation.scale(-1 / equation.take(symbol));
    const auto substitute = [&](Row& row) {
        if (const double factor = row.take(symbol); factor != 0) row.add(equation, factor);
    };
    for (auto& [other, row] : rows_) substitute(row);
    for (auto& [priority, cost] : costs_) substitute(cost);
    rows_.emplace(symbol, std::move(equation));
}

void LinearSolver::pivot(Symbol leaving, Symbol entering) {
    Row equation = std::move(rows_.extract(leaving).mapped());
    // The row says leaving = sum, which as an equation is 0 = sum - leaving.
    equation.add(leaving, -1);
    solveFor(entering, std::move(equation));
}

/// The row that comes down to 0 first when the symbol moves up (1) or down (-1).
std::optional<LinearSolver::Symbol> LinearSolver::rowToLeaveFor(Symbol symbol, double direction) const {
    std::optional<Symbol> first;
    double shortest = INFINITY;
    for (auto& [owner, row] : rows_) {
        const double fall = kindOf(owner) == NotNegative ? -direction * row.factorOf(symbol) : 0;
        // When s moves up, a = 10 - 2s reaches 0 at 5 and b = 6 - s at 6, so the row of a is
        // chosen; going on to 6 would make a negative. In a tie the earlier row stays.
        if (fall <= 0 || row.constant / fall >= shortest - smallestFactor) continue;
        shortest = row.constant / fall;
        first = owner;
    }
    return first;
}

/// The row that goes with a rule, so that all others stay satisfied. Best is that of a rule which only repeated it.
std::optional<LinearSolver::Symbol> LinearSolver::rowToGiveUp(Symbol marker) const {
    const auto lastOfKind = [&](Kind kind) -> std::optional<Symbol> {
        for (auto row = rows_.rbegin(); row != rows_.rend(); ++row)
            if (kindOf(row->first) == kind && row->second.factorOf(marker) != 0) return row->first;
        return std::nullopt;
    };
    if (const auto repetition = lastOfKind(Zero)) return repetition;
    // The rule is on its way out, so its marker may move down as well as up.
    for (double direction : {1, -1})
        if (const auto row = rowToLeaveFor(marker, direction)) return row;
    return lastOfKind(Free);
}

/// The symbol by which the row can be raised with the least harm to the wishes.
std::optional<LinearSolver::Symbol> LinearSolver::cheapestToRaise(const Row& row) const {
    const auto isCheaper = [&](const Term& a, const Term& b) {
        for (auto& [priority, cost] : costs_) {
            // Harm for each unit gained: a cost of 4 with a factor of 2 makes 2 and beats a cost
            // of 3 with a factor of 1. Lower priorities only decide ties.
            const double difference = cost.factorOf(a.variable) / a.factor - cost.factorOf(b.variable) / b.factor;
            if (std::abs(difference) > smallestFactor) return difference < 0;
        }
        return false;
    };
    const Term* best = nullptr;
    for (auto& term : row.terms)
        if (kindOf(term.variable) == NotNegative && term.factor > 0 && (!best || isCheaper(term, *best))) best = &term;
    return best ? std::optional(best->variable) : std::nullopt;
}

/// The lowest symbol that serves some priority and means nothing to the higher ones.
std::optional<LinearSolver::Symbol> LinearSolver::symbolThatImproves() const {
    for (auto level = costs_.begin(); level != costs_.end(); ++level)
        for (auto& term : level->second.terms) {
            // A negative factor means that the cost falls as the symbol rises. A symbol that must
            // be 0 may not rise.
            if (term.factor >= 0 || kindOf(term.variable) != NotNegative) continue;
            if (std::all_of(costs_.begin(), level, [&](auto& higher) { return higher.second.factorOf(term.variable) == 0; }))
                return term.variable;
        }
    return std::nullopt;
}

void LinearSolver::improve() {
    for (int step = 0; step < mostPivots; ++step) {
        const auto entering = symbolThatImproves();
        const auto leaving = entering ? rowToLeaveFor(*entering, 1) : std::nullopt;
        if (!leaving) return;
        pivot(*leaving, *entering);
    }
}

/// Brings up what must not be negative, and keeps the solution the best one meanwhile.
bool LinearSolver::restoreFeasibility() {
    for (int step = 0; step < mostPivots; ++step) {
        const auto broken = std::find_if(rows_.begin(), rows_.end(), [](auto& row) {
            return kindOf(row.first) == NotNegative && row.second.constant < -smallestDistance;
        });
        if (broken == rows_.end()) return true;
        const auto entering = cheapestToRaise(broken->second);
        // Nothing can lift this row, as in marker = -20 - t, where t is never below 0: the rules
        // conflict.
        if (!entering) return false;
        pivot(broken->first, *entering);
    }
    // Running out of steps counts as a conflict too, so the callers drop the rule.
    return false;
}

}  // namespace dulm
