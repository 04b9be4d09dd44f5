/*
 * Picks a Digest challenge out of the values a server sent and works out an answer for each
 * request. among() takes the fields apart and passes over challenges whose hash or protection
 * answer() can't serve. Realm, nonce and opaque stay escaped as they came, since they are sent
 * back that way; the escapes come off just for hashing. The count grows with each answer, so the
 * same object has to serve the requests that follow under its nonce.
 */
#include "Platform/Network/DigestChallenge.h"

#include <QHash>
#include <QRandomGenerator>
#include <QRegularExpression>

namespace {
/// Whatever stands behind a backslash means itself.
QByteArray unquoted(const QByteArray &text) {
    QByteArray result;
    for (qsizetype i = 0; i < text.size(); ++i)
        result += text[i] == '\\' && i + 1 < text.size() ? text[++i] : text[i];
    return result;
}

QByteArray quoted(QByteArray text) {
    // Backslashes come first: the other way round, those just put before quotes would be doubled
    // as well.
    return text.replace('\\', "\\\\").replace('"', "\\\"");
}

/// The parameters of each Digest challenge. One field can hold several challenges, of other kinds too.
QList<QHash<QByteArray, QByteArray>> digestChallengesIn(const QByteArray &field) {
    // Captures a scheme's name, which stands only before a challenge's first parameter, then the
    // parameter's name and its quoted or bare value. Commas within quotes don't split:
    // qop="auth,auth-int" is one value.
    static const QRegularExpression parameter(QStringLiteral(
        R"re((?:^|,)\s*(?:([^\s,="]+)\s+)?([^\s,="]+)\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^\s,"]*)))re"));
    QList<QHash<QByteArray, QByteArray>> challenges;
    bool isDigest = false;
    // Every byte is a character of its own.
    auto matches = parameter.globalMatch(QString::fromLatin1(field));
    while (matches.hasNext()) {
        const auto match = matches.next();
        // A parameter without a scheme belongs to the challenge named last. From: Basic realm="a",
        // Digest realm="b", nonce="c" comes one entry, with realm b and nonce c.
        if (match.hasCaptured(1)) {
            isDigest = match.captured(1).compare(u"Digest", Qt::CaseInsensitive) == 0;
            if (isDigest)
                challenges.emplaceBack();
        }
        if (isDigest)
            challenges.last().insert(match.captured(2).toLower().toLatin1(),
                (match.hasCaptured(3) ? match.captured(3) : match.captured(4)).toLatin1());
    }
    return challenges;
}
} // namespace

std::optional<DigestChallenge> DigestChallenge::among(const QList<QByteArray> &fields) {
    for (const QByteArray &field : fields)
        for (const auto &parameters : digestChallengesIn(field)) {
            DigestChallenge challenge;
            challenge.m_realm = parameters.value("realm");
            challenge.m_nonce = parameters.value("nonce");
            challenge.m_opaque = parameters.value("opaque");
            challenge.m_algorithm = parameters.value("algorithm");
            // The server's spelling is kept for the answer; this copy is for comparing. "MD5-sess"
            // becomes "MD5-SESS", then "MD5". Without an algorithm, MD5 holds.
            QByteArray algorithm = challenge.m_algorithm.toUpper();
            challenge.m_isForSession = algorithm.endsWith("-SESS");
            if (challenge.m_isForSession)
                algorithm.chop(5);
            if (algorithm == "SHA-256")
                challenge.m_hash = QCryptographicHash::Sha256;
            else if (!algorithm.isEmpty() && algorithm != "MD5")
                continue;
            // Without "qop", the split gives one empty part and the older, uncounted answer is
            // used. With "auth-int" alone, the challenge is passed over.
            bool signsOnlyBodies = false;
            for (const QByteArray &protection : parameters.value("qop").split(',')) {
                challenge.m_isCounted |= protection.trimmed().toLower() == "auth";
                signsOnlyBodies |= !protection.trimmed().isEmpty();
            }
            if (!challenge.m_nonce.isEmpty() && (challenge.m_isCounted || !signsOnlyBodies))
                return challenge;
        }
    return std::nullopt;
}

QByteArray DigestChallenge::answer(
    const QByteArray &user, const QByteArray &password, const QByteArray &method, const QByteArray &target) {
    const auto hash = [this](const QList<QByteArray> &parts) {
        return QCryptographicHash::hash(parts.join(':'), m_hash).toHex();
    };
    const QByteArray own = QByteArray::number(QRandomGenerator::system()->generate64(), 16);
    // Eight hexadecimal digits: the tenth answer has 0000000a.
    const QByteArray count = QByteArray::number(++m_count, 16).rightJustified(8, '0');
    QByteArray login = hash({user, unquoted(m_realm), password});
    if (m_isForSession)
        login = hash({login, unquoted(m_nonce), own});
    const QByteArray request = hash({method, target});
    const QByteArray response = m_isCounted ? hash({login, unquoted(m_nonce), count, own, "auth", request})
                                            : hash({login, unquoted(m_nonce), request});
    QByteArray text = "Digest username=\"" + quoted(user) + "\", realm=\"" + m_realm + "\", nonce=\"" +
                      m_nonce + "\", uri=\"" + target + "\", response=\"" + response + '"';
    if (!m_algorithm.isEmpty())
        text += ", algorithm=" + m_algorithm;
    if (!m_opaque.isEmpty())
        text += ", opaque=\"" + m_opaque + '"';
    // A session's hash contains this value too, so the server needs it even when answers aren't
    // counted.
    if (m_isCounted || m_isForSession)
        text += ", cnonce=\"" + own + '"';
    if (m_isCounted)
        text += ", nc=" + count + ", qop=auth";
    return text;
}
