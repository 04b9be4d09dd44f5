#include "SonveraShared/Model/TagList.h"

#include "SonveraShared/Settings/UserDefaults.h"

const QString TagList::countKey = QStringLiteral("count");

const TagList::Pointer &TagList::sharedList() {
    static const auto list = make<TagList>();
    return list;
}

QStringList TagList::tags() const {
    return QVariant(UserDefaults::standardUserDefaults().array(QStringLiteral("TagArray"))).toStringList();
}

void TagList::setTags(const QStringList &) {}

void TagList::persistTagsToAllTags(const QStringList &) {}

void TagList::persistTagsInStringToAllTags(const QString &) {}

void TagList::removeTagsFromAllTags(const QStringList &) {}

quint64 TagList::addObservingBlock(const Block &) {
    return 0;
}

void TagList::removeObservingBlock(quint64) {}

QString TagList::stringFromTags(const QStringList &) {
    return {};
}

std::optional<QStringList> TagList::tagsFromString(const QString &) {
    return {};
}

QString TagList::descriptionForStringWithTags(const QString &) {
    return {};
}

bool TagList::stringContainsTag(const QString &, const QString &) {
    return false;
}

bool TagList::stringContainsTags(const QString &, const QStringList &) {
    return false;
}

QString TagList::searchStringForTag(const QString &) {
    return {};
}

TagList::Search TagList::scannString(const QString &) {
    return {};
}
