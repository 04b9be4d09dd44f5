#pragma once

#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Accounts/SendNames.h"
#include "InHouseLibrary/Accounts/SendNote.h"
#include "Platform/Kernel/DispatchQueue.h"

class KTNSFileManager;

/// Sends items to one account, one file after the other. Meanwhile the next item may be made ready, and the
/// last one be told that it has arrived. Where the server refuses the login, the user may repair the account,
/// which then is the one for the rest.
class SendRun {
public:
    /// One progress for each item, and one more for a note.
    SendRun(const SendRequest &request, const KTUISendSelectorViewController::Progresses &progresses,
        bool mayAskUser);
    /// Whether the request's text becomes a note in the account.
    static bool isNote(const SendRequest &request);
    /// Returns at the end. Not for the main thread.
    void run();

private:
    using Progress = KTNSProgress::Pointer;
    /// One file, on its way.
    struct Step {
        Url file;
        /// What it is called there.
        QString name;
        /// Nobody changes it meanwhile.
        bool isKept;
        bool isThere;
        Progress progress, itemProgress;
    };

    struct Turn {
        qsizetype index = 0;
        /// Keeps the item's progress from ending between two files.
        Progress waiting;
        SendItem::Contents contents;
        Error error;
        bool isReady = false;
        Semaphore hasCome;
    };

    std::shared_ptr<Turn> newTurn(qsizetype index) const;
    void prepare(Turn &turn);
    /// No files on failure.
    SendItem::Contents contentsOf(qsizetype index, Error *error);
    bool sendContents(qsizetype index, const SendItem::Contents &contents, Error *error);
    void end(qsizetype index, const Progress &waiting, bool hasArrived, const Error &error);
    /// The files then become parts of it.
    void makeNote();
    /// Lets the note be a new one, unless that of an earlier run has all of it. Answers the earlier one if
    /// nobody needs it once the new one is complete.
    Url leaveUnfinishedNote(SentNote &note) const;
    /// Null on failure.
    Url folderOf(const SentNote &note, Error *error);
    /// Removes a note that was made for what then didn't come.
    void removeEmptyNote() const;
    void removeNote(const Url &url) const;
    /// Their identifiers; nothing when the service doesn't tell, or with an error when it can't now.
    std::optional<QStringList> filesInNote(Error *error) const;
    /// With the login of now.
    Url noteURL() const;
    /// Looks for the account's folder where only its name is known.
    bool findFolder(Error *error);
    /// Whether the account has to be checked, and the user has done so.
    bool mayTryAgain(const Error &error, const Progress &progress);
    Url urlFor(const QString &name) const;
    /// Which files an earlier run has sent. False when other files have some of the names, nothing when that
    /// can't be found out.
    std::optional<bool> lookFor(const QStringList &names, const QList<SendItem::File> &files,
        QList<bool> *areThere, Error *error) const;
    bool sendFile(Step step, Error *error);
    /// Whether the server refuses the file because it has it already, byte for byte: an earlier try had
    /// arrived, and only the answer hadn't.
    bool wasThere(const Step &step, const Error &refusal) const;
    bool sendOnce(const Step &step, Error *error);
    bool sendFrom(const Url &place, const Step &step, KTNSFileManager &store, Error *error);

    const SendRequest m_request;
    const KTUISendSelectorViewController::Progresses m_progresses;
    KTACAccount::Pointer m_account;
    /// Null without one.
    Url m_note;
    /// What the files of the present item are called on the server.
    QStringList m_arrived;
    SendNames m_names;
    bool m_mayAsk;
};
