#include "InHouseLibrary/Storage/Remote/KTNSFileManagerGoogleDriveItem.h"

#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"

namespace {
using Item = KTNSFileManagerGoogleDriveItem;

class KTNSFileManagerGoogleDriveItemTest : public testing::Test {
protected:
    Item::Pointer add(const QString &identifier, const QString &parent) const {
        return Item::updateOrCreateItemWithIdentifier(identifier, parent, tree);
    }
    const std::shared_ptr<Item::Tree> tree = std::make_shared<Item::Tree>();
};

TEST_F(KTNSFileManagerGoogleDriveItemTest, PutsFoldersTogetherInWhateverOrderTheyCome) {
    const auto inner = add("c", "b");
    add("b", "a");
    const auto outer = add("a", "drive");
    EXPECT_EQ(inner->fullPath(), "/a/b/c");
    EXPECT_EQ(tree->value("drive")->fullPath(), "/");
    EXPECT_EQ(outer->descendantsIdentifiers(), QSet<QString>({"b", "c"}));
    add("c", "a");
    EXPECT_EQ(inner->parentIdentifier(), "b");
    EXPECT_EQ(add("alone", "root")->parent(), nullptr);
    EXPECT_FALSE(tree->contains("root"));
}

TEST_F(KTNSFileManagerGoogleDriveItemTest, FollowsWhatIsMovedAndRemoved) {
    const auto inner = add("c", "b");
    const auto outer = add("b", "drive");
    const auto other = add("other", "drive");
    inner->moveToParentIdentifier("other");
    EXPECT_EQ(inner->fullPath(), "/other/c");
    EXPECT_TRUE(outer->children().isEmpty());
    tree->remove("c");
    EXPECT_TRUE(other->descendants().isEmpty());
    EXPECT_EQ(other->childrenIdentifiers(), QSet<QString>({"c"}));
    outer->moveToParentIdentifier("unknown");
    EXPECT_EQ(outer->fullPath(), "/");
}

TEST_F(KTNSFileManagerGoogleDriveItemTest, EndsWhereFoldersLieInOneAnother) {
    const auto outer = add("a", "drive");
    const auto inner = add("b", "a");
    // Somebody else has taken "b" out before.
    outer->moveToParentIdentifier("b");
    EXPECT_EQ(inner->descendantsIdentifiers(), QSet<QString>({"a"}));
    EXPECT_EQ(inner->fullPath(), "/a/b");
}
} // namespace
