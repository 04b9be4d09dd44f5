// Labels: threads
#include "Platform/Kernel/Object.h"

#include <thread>

namespace {

class Shelf : public Object {
public:
    QVariantList books;
    QString title;
    QVariant valueForKey(const QString &key) const override {
        return key == u"books" ? QVariant(books) : key == u"title" ? QVariant(title) : QVariant();
    }
    void setTitle(const QString &value) {
        ChangeScope change(this, u"title"_s);
        title = value;
    }
    void insertBook(const QString &book, qint64 index) {
        ChangeScope change(this, u"books"_s, Change::Kind::Insertion, {index});
        books.insert(index, book);
    }
    void removeBook(qint64 index) {
        ChangeScope change(this, u"books"_s, Change::Kind::Removal, {index});
        books.removeAt(index);
    }
};

class Listener : public Observer {
public:
    QStringList heard;
    std::function<void()> action;
    std::atomic<int> count = 0;
    void observeValueForKey(const QString &key, Object *, const Change &change, void *) override {
        ++count;
        if (action)
            action();
        else
            heard << key + (change.isPrior ? " before " : " ") + change.oldValue.toString() + ">" +
                         change.newValue.toString();
    }
};

const QString title = u"title"_s;

} // namespace

TEST(Object, TellsBeforeAndAfterWithTheValuesAskedFor) {
    auto shelf = make<Shelf>();
    auto all = std::make_shared<Listener>(), plain = std::make_shared<Listener>();
    shelf->setTitle(u"A"_s);
    shelf->addObserver(all, title, ObserveNew | ObserveOld | ObservePrior | ObserveInitial);
    shelf->addObserver(plain, title);
    shelf->setTitle(u"B"_s);
    shelf->setTitle(u"B"_s);
    EXPECT_EQ(all->heard,
        (QStringList{"title >A", "title before A>", "title A>B", "title before B>", "title B>B"}));
    EXPECT_EQ(plain->heard, (QStringList{"title >", "title >"}));
}

TEST(Object, TellsWhichMembersOfACollectionChanged) {
    auto shelf = make<Shelf>();
    shelf->books = {"a", "c"};
    QList<Change> changes;
    auto observation = shelf->observe(
        u"books"_s, [&](const Change &change) { changes << change; }, ObserveNew | ObserveOld);
    shelf->insertBook(u"b"_s, 1);
    shelf->removeBook(0);
    ASSERT_EQ(changes.size(), 2);
    EXPECT_EQ(changes[0].kind, Change::Kind::Insertion);
    EXPECT_EQ(changes[0].indexes, IndexSet{1});
    EXPECT_EQ(changes[0].newValue, QVariant(QVariantList{"b"}));
    EXPECT_EQ(changes[1].kind, Change::Kind::Removal);
    EXPECT_EQ(changes[1].oldValue, QVariant(QVariantList{"a"}));
    EXPECT_FALSE(changes[1].newValue.isValid());
}

TEST(Object, ObserversLeaveInEveryWay) {
    auto shelf = make<Shelf>();
    auto twice = std::make_shared<Listener>(), dying = std::make_shared<Listener>();
    int blockCalls = 0, context = 0;
    auto observation = shelf->observe(title, [&](const Change &) { ++blockCalls; });
    shelf->addObserver(twice, title);
    shelf->addObserver(twice, title, 0, &context);
    shelf->addObserver(dying, title);
    // The first one to hear ends the others in the middle of the same notice.
    twice->action = [&] {
        dying.reset();
        shelf->removeObserver(twice.get(), title, &context);
    };
    shelf->setTitle({});
    EXPECT_EQ(twice->count, 1);
    EXPECT_EQ(blockCalls, 1);
    observation.end();
    shelf->setTitle({});
    EXPECT_EQ(twice->count, 2);
    EXPECT_EQ(blockCalls, 1);

    observation = shelf->observe(title, [](const Change &) {});
    shelf.reset();
    observation.end(); // The object is gone already.
}

TEST(Object, AnObserverMayLetGoOfTheObject) {
    auto shelf = make<Shelf>();
    auto first = std::make_shared<Listener>(), second = std::make_shared<Listener>();
    first->action = [&] { shelf.reset(); };
    shelf->addObserver(first, title);
    shelf->addObserver(second, title, ObserveNew);
    shelf->willChangeValueForKey(title);
    shelf->didChangeValueForKey(title);
    EXPECT_EQ(second->count, 1);
}

TEST(Object, ThreadsChangeObserveAndDieAtOnce) {
    auto shelf = make<Shelf>();
    auto steady = std::make_shared<Listener>();
    steady->action = [] {};
    shelf->addObserver(steady, title);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread) {
        threads.emplace_back([&, thread] {
            for (int round = 0; round < 500; ++round) {
                if (thread < 2) {
                    shelf->willChangeValueForKey(title);
                    shelf->didChangeValueForKey(title);
                } else {
                    auto brief = std::make_shared<Listener>();
                    brief->action = [] {};
                    shelf->addObserver(brief, title, ObservePrior);
                    auto observation = shelf->observe(title, [brief](const Change &) { ++brief->count; });
                    if (round % 2)
                        shelf->removeObserver(brief.get(), title);
                }
            }
        });
    }
    for (auto &thread : threads)
        thread.join();
    EXPECT_EQ(steady->count, 1000);
}

TEST(Object, AnObserverThatThrowsHarmsNobodyElse) {
    auto shelf = make<Shelf>();
    auto failing = std::make_shared<Listener>(), other = std::make_shared<Listener>();
    failing->action = [] { throw std::runtime_error("fault"); };
    shelf->addObserver(failing, title, ObservePrior);
    shelf->addObserver(other, title, ObserveNew);
    shelf->setTitle(u"a"_s);
    EXPECT_EQ(failing->count, 2);
    EXPECT_EQ(other->heard, QStringList{"title >a"});
}
