#pragma once
#include <deque>

#include "platform/ui/collection/collection_view_controller.h"
#include "platform/ui/label.h"
#include "ui/framework/text/word_collection_layout.h"

namespace dulm {

class JEUWord : public NSObject {
public:
    explicit JEUWord(std::string text, Value userData = {}) : text(std::move(text)), userData(std::move(userData)) {}
    static std::vector<std::shared_ptr<JEUWord>> wordsSeparatedBySpace(const std::string& text);  // two blanks give an empty one

    std::string text;
    Value userData;  // the owner's

    std::string description() const override { return text; }
    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return std::hash<std::string>()(text); }
};
using JEUWords = std::vector<std::shared_ptr<JEUWord>>;

class JEUWordCollectionCell : public UICollectionViewCell {
public:
    explicit JEUWordCollectionCell(const CGRect& frame = {});
    const std::shared_ptr<UILabel> wordLabel = make<UILabel>();
    void setWord(const std::string& word, const TextAttributes& stringAttributes);
};

/// A sentence on one line that changes word by word. Changes are shown one after the other, each to its end. Main thread.
class JEUWordCollectionViewController : public UICollectionViewController, public JEUWordCollectionViewDelegate {
public:
    explicit JEUWordCollectionViewController(const std::optional<TextAttributes>& attributes = {});
    static auto collectionViewControllerWithStringAttributes(const std::optional<TextAttributes>& attributes) {
        return make<JEUWordCollectionViewController>(attributes);
    }
    TextAttributes stringAttributes;

    const JEUWords& currentWords() const { return currentWords_; }
    /// The words themselves lose the punctuation at their ends. One stays only if it is written exactly as before.
    void setWords(JEUWords words, bool animated, Job completion = {});
    void removeAllWords(bool animated);         // at once, whatever is waiting
    double heightWithMaximumLineCount(size_t);  // there is only one line

    void viewDidLoad() override;
    size_t collectionViewNumberOfItemsInSection(UICollectionView&, size_t) override { return currentWords_.size(); }
    std::shared_ptr<UICollectionViewCell> collectionViewCellForItem(UICollectionView& collection, const NSIndexPath& path) override;
    CGSize sizeForWordAtIndex(size_t index) const override { return sizeOf(currentWords_.at(index)->text); }
    double widthForSpaceCharacter() const override { return sizeOf(" ").width; }
    bool shouldAnimate() const override { return changes_.empty() || changes_.front().animated; }

private:
    struct Change {
        JEUWords words;
        bool animated;
        Job completion;
    };
    CGSize sizeOf(const std::string& text) const { return sizeOfText(text, stringAttributes.fontOrDefault()); }
    void showFirstChange();
    void updateViewWithNewWords(const JEUWords& newWords);
    void layoutDidFinish();

    JEUWords currentWords_;
    std::deque<Change> changes_;  // the first is being shown
};

}  // namespace dulm
