#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <vector>

namespace dulm {

/// Finds numbers that satisfy linear equations and inequalities: all that are required, and the others as nearly as can be. A
/// wish of a higher priority comes before any number of lower ones. It keeps its work, so that one more rule, one less or another
/// constant costs a few steps. Lives on the thread that made it.
///
/// It is the simplex method over a sparse tableau: every row says how one symbol follows from those that have no row, and these
/// are 0. Each rule brings a symbol of its own, its marker, by which it is found again in the tableau.
class LinearSolver {
public:
    using Variable = uint32_t;
    using RuleId = uint32_t;
    static constexpr double required = 1000;

    struct Term {
        Variable variable;
        double factor;
        friend bool operator==(const Term&, const Term&) = default;
    };
    enum Relation { AtMost = -1, Equal = 0, AtLeast = 1 };
    /// The sum of terms and constant stands in this relation to 0.
    struct Rule {
        std::vector<Term> terms;
        double constant = 0;
        Relation relation = Equal;
        double priority = required;
    };

    Variable newVariable() { return newSymbol(Free); }
    /// None, and nothing has changed, when it is required and can't hold beside the other required ones.
    std::optional<RuleId> add(const Rule& rule);
    void remove(RuleId id);
    /// False when it can't hold with that constant: then the rule is gone.
    bool setConstant(RuleId id, double constant);
    double value(Variable variable) const;

private:
    using Symbol = uint32_t;  // a serial number, with the kind in its lowest bits
    enum Kind { Free, NotNegative, Zero };
    static Kind kindOf(Symbol symbol) { return Kind(symbol & 3); }
    Symbol newSymbol(Kind kind) { return ++symbols_ << 2 | kind; }

    struct Row {
        double constant = 0;
        std::vector<Term> terms;  // ordered by symbol
        double factorOf(Symbol symbol) const;
        double take(Symbol symbol);
        void add(const Row& other, double factor);
        void add(Symbol symbol, double factor) { add({0, {{symbol, 1}}}, factor); }
        void scale(double factor);
    };
    struct Entry {
        Rule rule;
        Symbol marker;               // stands in the rule's equation with the factor -1
        std::vector<Symbol> misses;  // by how much a wish isn't met
    };

    bool insert(const Entry& entry);
    Row equationOf(const Entry& entry) const;
    void addExpanded(Row& row, Symbol symbol, double factor) const;
    void solveFor(Symbol symbol, Row equation);
    void pivot(Symbol leaving, Symbol entering);
    std::optional<Symbol> rowToLeaveFor(Symbol symbol, double direction) const;
    std::optional<Symbol> rowToGiveUp(Symbol marker) const;
    std::optional<Symbol> cheapestToRaise(const Row& row) const;
    std::optional<Symbol> symbolThatImproves() const;
    void improve();
    bool restoreFeasibility();
    void startAgain();

    uint32_t symbols_ = 0;
    std::map<RuleId, Entry> entries_;
    std::map<Symbol, Row> rows_;
    std::map<double, Row, std::greater<>> costs_;  // the sum of the misses, for each priority
};

}  // namespace dulm
