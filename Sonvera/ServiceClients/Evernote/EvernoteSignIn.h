#pragma once

#include "Platform/Network/BrowserReturn.h"
#include "Platform/Network/HttpTransfer.h"
#include "Platform/Optional/NoteSession.h"

inline const QString EvernoteSessionErrorDomain = u"com.vexmora.EvernoteSession"_s;
namespace EvernoteSessionError {
enum Code : qint64 {
    /// The answer lacks what it should bring.
    BadAnswer = 4,
    Refused = -3000,
    /// There is nobody who could show the page.
    NoPage = -3001,
};
}

/// Has the user sign in to Evernote in the user's own browser, and fetches what comes of it, as OAuth 1.0a
/// has it. For the main thread.
class EvernoteSignIn : public Object {
public:
    struct Service {
        /// The host's name, with its port if it has a special one.
        QString host;
        QString consumerKey, consumerSecret;

        /// Where it answers; with https, unless it runs on this machine.
        QString address(const QString &path) const;
    };
    using Fields = QHash<QString, QString>;
    /// Once, with the service's own fields; without them and an error when the user didn't agree.
    using Completion = std::function<void(const Error &error, const Fields &fields)>;

    /// Runs until its end, whoever keeps it.
    static std::shared_ptr<EvernoteSignIn> start(
        const Service &service, const NoteSession::OpenPage &openPage, const Completion &completion);
    void cancel() { end({}); }

    /// A form's fields. What isn't a name and a value is left out.
    static Fields fieldsInText(const QString &text);

private:
    struct Question;

    void begin();
    /// Asks for a token: one for the page with a way back, and the lasting one with what came back.
    void askForToken(const QString &name, const QString &value, const QString &token);
    void answerCame(const Error &error, int status, const QByteArray &data);
    void browserReturned(const Fields &fields);
    void end(const Error &error, const Fields &fields = {});

    Service m_service;
    NoteSession::OpenPage m_openPage;
    Completion m_completion;
    std::shared_ptr<Question> m_question;
    std::unique_ptr<BrowserReturn> m_return;
    QString m_tokenSecret;
    std::shared_ptr<HttpTransfer> m_transfer;
    /// Keeps it.
    std::shared_ptr<EvernoteSignIn> m_self;
};
