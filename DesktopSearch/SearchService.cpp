/*
 * Answers D-Bus calls of two search interfaces, one of GNOME's shell and one of KRunner, from the
 * same memo index. handleMessage picks the interface, and a function for each turns the method's
 * name and arguments into the reply's arguments; no value means that the method is unknown.
 * Results are named by the memo's uid, which comes back when the user chooses one and then goes
 * into an address that the main program is started with. The only state kept between calls is
 * KRunner's activation token.
 */
#include "DesktopSearch/SearchService.h"

#include "Platform/Formats/DatePattern.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/Url.h"
#include "Platform/Linux/ActivationToken.h"

#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QProcess>

namespace {
const QString shellInterface = u"org.gnome.Shell.SearchProvider2"_s;
const QString runnerInterface = u"org.kde.krunner1"_s;

// The signatures have to agree with what the answers contain: `a(sssida{sv})` is a list of Match,
// `a(sss)` one of Action and `aa{sv}` one of QVariantMap.
constexpr char Description[] = R"xml(
<interface name="org.gnome.Shell.SearchProvider2">
  <method name="GetInitialResultSet">
    <arg type="as" name="terms" direction="in"/><arg type="as" name="results" direction="out"/>
  </method>
  <method name="GetSubsearchResultSet">
    <arg type="as" name="previous_results" direction="in"/><arg type="as" name="terms" direction="in"/>
    <arg type="as" name="results" direction="out"/>
  </method>
  <method name="GetResultMetas">
    <arg type="as" name="identifiers" direction="in"/><arg type="aa{sv}" name="metas" direction="out"/>
  </method>
  <method name="ActivateResult">
    <arg type="s" name="identifier" direction="in"/><arg type="as" name="terms" direction="in"/>
    <arg type="u" name="timestamp" direction="in"/>
  </method>
  <method name="LaunchSearch">
    <arg type="as" name="terms" direction="in"/><arg type="u" name="timestamp" direction="in"/>
  </method>
</interface>
<interface name="org.kde.krunner1">
  <method name="Actions"><arg type="a(sss)" name="matches" direction="out"/></method>
  <method name="Match">
    <arg type="s" name="query" direction="in"/><arg type="a(sssida{sv})" name="matches" direction="out"/>
  </method>
  <method name="Run">
    <arg type="s" name="matchId" direction="in"/><arg type="s" name="actionId" direction="in"/>
  </method>
  <method name="SetActivationToken"><arg type="s" name="token" direction="in"/></method>
</interface>
)xml";

/// KRunner shows a few of each kind, the most relevant first.
constexpr qsizetype MostMatches = 20;
/// KRunner asks for what is begun to be typed; one letter is everywhere.
constexpr qsizetype ShortestQuery = 3;
/// Most words of Chinese, Japanese and Korean have two characters, which come behind all alphabets.
constexpr qsizetype ShortestEasternQuery = 2;
constexpr char16_t FirstEasternCharacter = u'\u2e80';

struct Match {
    enum Type { Possible = 30, Exact = 100 };
    QString id, text, icon;
    int type = Possible;
    double relevance = 0;
    QVariantMap properties;
};
// The fields go out in the order of the signature `sssida{sv}`: three strings, an int, a double
// and a map. Another order would give a reply of another type than the one described.
QDBusArgument &operator<<(QDBusArgument &argument, const Match &match) {
    argument.beginStructure();
    argument << match.id << match.text << match.icon << match.type << match.relevance << match.properties;
    argument.endStructure();
    return argument;
}
// qDBusRegisterMetaType needs both directions; matches are only sent, so nothing is read here.
const QDBusArgument &operator>>(const QDBusArgument &argument, Match &) {
    return argument;
}

struct Action {
    QString id, text, icon;
};
QDBusArgument &operator<<(QDBusArgument &argument, const Action &action) {
    argument.beginStructure();
    argument << action.id << action.text << action.icon;
    argument.endStructure();
    return argument;
}
const QDBusArgument &operator>>(const QDBusArgument &argument, Action &) {
    return argument;
}

QString dateOf(const FoundMemo &memo) {
    static const DatePattern pattern =
        DatePattern::styled(DatePattern::Style::Medium, DatePattern::Style::Short);
    return pattern.text(memo.date);
}

QStringList uidsOf(const QList<FoundMemo> &memos) {
    QStringList uids;
    for (const FoundMemo &memo : memos)
        uids << memo.uid;
    return uids;
}

/// In Sonvera, which may run already. The token lets its window take the focus.
void open(const QString &address, const QString &activationToken = {}) {
    QProcess program;
    program.setProgram(QCoreApplication::applicationDirPath() + u"/Sonvera"_s);
    program.setArguments({address});
    auto environment = QProcessEnvironment::systemEnvironment();
    if (!activationToken.isEmpty())
        environment.insert(QString::fromLatin1(activationTokenKey), activationToken);
    program.setProcessEnvironment(environment);
    // Detached, so that the program outlives this service, which quits when it has been idle.
    program.startDetached();
}

/// Without playing it aloud.
void showMemo(const QString &uid, const QString &activationToken = {}) {
    // Percent-encoding keeps a uid such as `a/b` in one part of the path, as `a%2Fb`; a `?` in it
    // can't begin the query.
    open(u"sonvera:///memos/"_s + percentEncoded(uid, UrlCharacters::unreserved) + u"?show"_s,
        activationToken);
}

// Takes a trimmed query. `ab` is too short and `abc` long enough; `日本` passes with two, as its
// first character, U+65E5, lies behind U+2E80. The size is tested before front(), which an empty
// string doesn't have.
bool isLongEnough(const QString &query) {
    return query.size() >= ShortestQuery ||
           (query.size() >= ShortestEasternQuery && query.front() >= FirstEasternCharacter);
}
} // namespace

Q_DECLARE_METATYPE(Match)
Q_DECLARE_METATYPE(Action)

SearchService::SearchService(const MemoIndex &index, std::function<void()> wasAsked)
    : m_index(index)
    , m_wasAsked(std::move(wasAsked)) {
    // Qt can send these types only once they are registered, the lists as well as what they
    // contain, so it happens before the first answer.
    qDBusRegisterMetaType<Match>();
    qDBusRegisterMetaType<QList<Match>>();
    qDBusRegisterMetaType<Action>();
    qDBusRegisterMetaType<QList<Action>>();
    qDBusRegisterMetaType<QList<QVariantMap>>();
}

QString SearchService::introspect(const QString &) const {
    return QString::fromLatin1(Description);
}

bool SearchService::handleMessage(const QDBusMessage &message, const QDBusConnection &connection) {
    const bool isShell = message.interface() == shellInterface;
    if (!isShell && message.interface() != runnerInterface)
        return false;
    m_wasAsked();
    const auto answer = isShell ? answerToShell(message.member(), message.arguments())
                                : answerToRunner(message.member(), message.arguments());
    // A method without results answers with an empty list, which still sends a reply; only a
    // missing value sends none and returns false.
    if (answer)
        connection.send(message.createReply(*answer));
    return answer.has_value();
}

std::optional<QVariantList> SearchService::answerToShell(
    const QString &member, const QVariantList &arguments) {
    const auto listAt = [&](qsizetype place) { return arguments.value(place).toStringList(); };
    if (member == u"GetInitialResultSet")
        return {{uidsOf(m_index.memosWithWords(listAt(0)))}};
    // The earlier results, which are the first argument, aren't used: the search starts afresh
    // with the terms.
    if (member == u"GetSubsearchResultSet")
        return {{uidsOf(m_index.memosWithWords(listAt(1)))}};
    if (member == u"GetResultMetas") {
        QList<QVariantMap> metas;
        for (const FoundMemo &memo : m_index.memosWithUids(listAt(0)))
            metas.append({{u"id"_s, memo.uid}, {u"name"_s, memo.title}, {u"description"_s, dateOf(memo)},
                {u"gicon"_s, Identity::bundleIdentifier}});
        return {{QVariant::fromValue(metas)}};
    }
    if (member == u"ActivateResult") {
        showMemo(arguments.value(0).toString());
        return QVariantList();
    }
    if (member == u"LaunchSearch") {
        open(u"sonvera:///memos?search="_s + percentEncoded(listAt(0).join(u' '), UrlCharacters::unreserved));
        return QVariantList();
    }
    return {};
}

std::optional<QVariantList> SearchService::answerToRunner(
    const QString &member, const QVariantList &arguments) {
    const QString text = arguments.value(0).toString();
    if (member == u"Match") {
        // A query that is too short becomes no words, for which the index finds nothing and
        // doesn't open the database.
        const QStringList words =
            isLongEnough(text.trimmed()) ? text.simplified().split(u' ') : QStringList();
        QList<Match> matches;
        for (const FoundMemo &memo : m_index.memosWithWords(words))
            matches.append({memo.uid, memo.title, Identity::bundleIdentifier,
                memo.isInTitle ? Match::Exact : Match::Possible, memo.isInTitle ? 0.8 : 0.5,
                {{u"subtext"_s, dateOf(memo)}}});
        // Sorted before it is cut, so that an old memo with the words in its title isn't lost. A
        // stable sort keeps the newest first among equals: of 25 matches, with only the oldest in
        // the title, that one leads and the 19 newest follow.
        std::ranges::stable_sort(matches, std::greater(), &Match::relevance);
        return {{QVariant::fromValue(matches.mid(0, MostMatches))}};
    }
    if (member == u"Actions")
        return {{QVariant::fromValue(QList<Action>())}};
    if (member == u"SetActivationToken") {
        m_activationToken = text;
        return QVariantList();
    }
    if (member == u"Run") {
        // The token comes in a call before this one and serves once; it is taken out so that a
        // later Run doesn't pass on a used one.
        showMemo(text, std::exchange(m_activationToken, {}));
        return QVariantList();
    }
    return {};
}
