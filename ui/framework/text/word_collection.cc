/*
 * Shows words as cells of a collection view and turns one sentence into the next by deleting,
 * moving and inserting cells. setWords puts a change in a queue whose front is the one being
 * shown; when its transaction completes, layoutDidFinish calls the owner back and starts the next.
 * Words and cells change within the same batch update, so the collection's count always fits the
 * data it reads.
 */
#include "ui/framework/text/word_collection.h"

#include "platform/base/text.h"
#include "platform/text/character_set.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/text/word_matching.h"

namespace dulm {

constexpr const char* wordCellIdentifier = "WordCellID";

JEUWords JEUWord::wordsSeparatedBySpace(const std::string& text) {
    JEUWords words;
    for (auto& piece : split(text, " ")) words.push_back(make<JEUWord>(piece));
    return words;
}

// The hash covers the text alone, which still fits: equal words have equal texts, and words that
// differ only in userData merely collide.
bool JEUWord::isEqual(const NSObject& other) const {
    const auto* word = dynamic_cast<const JEUWord*>(&other);
    return word && word->text == text && word->userData == userData;
}

JEUWordCollectionCell::JEUWordCollectionCell(const CGRect& frame) : UICollectionViewCell(frame) {
    wordLabel->setBackgroundColor(UIColor::clearColor());
    wordLabel->setLineBreakMode(NSLineBreakByClipping);
    contentView()->addSubview(wordLabel);
}

void JEUWordCollectionCell::setWord(const std::string& word, const TextAttributes& stringAttributes) {
    wordLabel->setAttributedText(NSAttributedString(word, stringAttributes));
    wordLabel->sizeToFit();
}

static TextAttributes usualWordAttributes() {
    return {.font = JEUFontProvider::searchFontOfSize(JEUFontProvider::searchHeaderFontSize()),
            .foregroundColor = UIColor::colorWithWhite(0.4),
            .backgroundColor = UIColor::clearColor()};
}

JEUWordCollectionViewController::JEUWordCollectionViewController(const std::optional<TextAttributes>& attributes)
    : UICollectionViewController(make<JEUWordCollectionLayout>()), stringAttributes(attributes ? *attributes : usualWordAttributes()) {}

void JEUWordCollectionViewController::viewDidLoad() {
    // The cast holds because the constructor passes in this very kind of layout.
    static_cast<JEUWordCollectionLayout&>(*collectionViewLayout()).delegate = weak(this);
    collectionView()->scrollsToTop = false;
    collectionView()->setBackgroundColor(UIColor::clearColor());
    collectionView()->registerClass<JEUWordCollectionCell>(wordCellIdentifier);
}

std::shared_ptr<UICollectionViewCell> JEUWordCollectionViewController::collectionViewCellForItem(UICollectionView& collection,
                                                                                                 const NSIndexPath& path) {
    const auto cell = collection.dequeueReusableCellWithReuseIdentifier<JEUWordCollectionCell>(wordCellIdentifier, path);
    cell->setWord(currentWords_.at(path.row())->text, stringAttributes);
    return cell;
}

double JEUWordCollectionViewController::heightWithMaximumLineCount(size_t) {
    // One line is as high as its first cell; without a cell the height is 0.
    const auto first = collectionView()->cellForItemAtIndexPath(NSIndexPath::forRow(0, 0));
    return first ? first->frame().height : 0;
}

void JEUWordCollectionViewController::setWords(JEUWords words, bool animated, Job completion) {
    changes_.push_back({std::move(words), animated, std::move(completion)});
    // A size of one means nothing was being shown. Otherwise the change waits for layoutDidFinish.
    if (changes_.size() == 1) showFirstChange();
}

void JEUWordCollectionViewController::removeAllWords(bool animated) {
    // Goes past the queue and leaves it alone, so changes that wait there still follow.
    if (animated) return updateViewWithNewWords({});
    currentWords_.clear();
    collectionView()->reloadData();
}

void JEUWordCollectionViewController::showFirstChange() {
    const auto update = [this] { updateViewWithNewWords(changes_.front().words); };
    // The transaction gathers the animations that update starts. Its completion block has to be
    // set before they are added, or it wouldn't wait for them.
    CATransaction::begin();
    // Later, too, when nothing moves: the collection must be done with this change before it gets the next.
    CATransaction::setCompletionBlock([finish = weakly(this, [this] { layoutDidFinish(); })] { mainQueue()->async(finish); });
    if (changes_.front().animated)
        update();
    else
        UIView::performWithoutAnimation(update);
    CATransaction::commit();
}

static std::vector<std::string> trimWordsByPunctuation(const JEUWords& words) {
    std::vector<std::string> texts;
    // Writes into the shared words, so the caller's objects change too: "Hi," becomes "Hi", and a
    // word of punctuation alone becomes empty.
    for (auto& word : words) texts.push_back(word->text = trim(word->text, NSCharacterSet::punctuationCharacterSet()));
    return texts;
}

void JEUWordCollectionViewController::updateViewWithNewWords(const JEUWords& newWords) {
    // Holds, for each new word, the index of the old word it continues, or none.
    const auto sources = matchWords(trimWordsByPunctuation(newWords), trimWordsByPunctuation(currentWords_), std::equal_to<>());
    const auto pathOf = [](size_t index) { return NSIndexPath::forRow(index, 0); };
    UICollectionView& collection = *collectionView();
    collection.performBatchUpdates([&] {
        // The collection counts its items through currentWords_, so the swap belongs inside the
        // batch: the old count must hold before it and the new one after.
        const size_t oldCount = std::exchange(currentWords_, newWords).size();
        for (size_t old = 0; old < oldCount; ++old)
            if (std::find(sources.begin(), sources.end(), old) == sources.end()) collection.deleteItemsAtIndexPaths({pathOf(old)});
        // Deletions and the start of a move use old indices, insertions and the end of a move new
        // ones. With three old words and sources {2, 0}, cell 1 goes, 2 moves to 0 and 0 moves to
        // 1.
        for (size_t now = 0; now < sources.size(); ++now) {
            if (sources[now])
                collection.moveItemAtIndexPath(pathOf(*sources[now]), pathOf(now));
            else
                collection.insertItemsAtIndexPaths({pathOf(now)});
        }
    });
}

void JEUWordCollectionViewController::layoutDidFinish() {
    // The finished change stays in front while the completion runs, so a setWords called from it
    // only queues. Were it removed first, that call would start its change at once, and the last
    // line here would start it a second time.
    if (const Job completion = std::move(changes_.front().completion)) completion();
    changes_.pop_front();
    if (!changes_.empty()) showFirstChange();
}

}  // namespace dulm
