#pragma once

#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Accounts/SendNames.h"
#include "InHouseLibrary/Accounts/SendNote.h"
#include "Platform/Kernel/DispatchQueue.h"

class KTNSFileManager;

/// Sends items to one account, one file after the other. Meanwhile the next item may be made ready, and the
/// last one be told that it has arrived. Where the server refuses the login, the user may repair the account,
/// which then is the one for the rest. Where it stays refused, or the server can't be reached at all, nothing
/// else is tried.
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
        /// That of its item.
        std::optional<Date> date;
        /// Nobody changes it meanwhile.
        bool isKept;
        bool isThere, isSpare;
        Progress progress, itemProgress;
    };
    /// One item, from before it is sent until it has been told of the end.
    struct Turn {
        /// Keeps the item's progress from ending between two files.
        Progress waiting;
        SendItem::Contents contents;
        Error error;
        /// Ahead of its turn, and not too long.
        bool isReady = false;
        Semaphore hasCome;
    };
    /// Whether the server has a file already.
    enum class Presence { Unknown, Same, Other };

    void send();
    std::shared_ptr<Turn> newTurn(qsizetype index) const;
    /// Ahead of its turn. Waits for that a while.
    void prepare(qsizetype index, Turn &turn);
    /// No files on failure.
    SendItem::Contents contentsOf(qsizetype index, Error *error);
    /// Begins anew when the item has changed under way.
    bool sendItem(qsizetype index, Turn &turn);
    bool sendContents(qsizetype index, SendItem::Contents contents, Error *error);
    /// What of the present item this run has sent.
    void removeArrived();
    /// Also true when something else has the name by now.
    bool removeEarlier(const SendItem::Contents &contents, Error *error) const;
    void end(qsizetype index, const Progress &waiting, bool hasArrived, const Error &error);
    /// Whether the items that are left would fail as this one has. Asks the server, unless it's the last one.
    bool isInTheWayOfAll(const Error &error, bool isLast) const;
    /// What keeps items from being sent that wait for their server. Empty if nothing does.
    Error reasonToWait();
    /// Empty if it answers at all, and soon.
    Error reasonOfSilence() const;
    /// The files then become parts of it.
    void makeNote();
    /// Null on failure.
    Url folderOf(const SentNote &note, Error *error);
    /// Removes a note that was made for what then didn't come.
    void removeEmptyNote() const;
    /// Their identifiers; nothing when the service doesn't tell, or with an error when it can't now.
    std::optional<QStringList> filesInNote(Error *error) const;
    /// With the login of now.
    Url noteURL() const;
    /// Looks for the account's folder where only its name is known.
    bool findFolder(Error *error);
    /// For an account that was taken while its server was off. False where that isn't the reason.
    bool makeFolder();
    /// It's there. Should it go later, its user is told: its disk may only be missing.
    void noteFolder();
    /// Whether the account had to be checked, and that has been done.
    bool mayTryAgain(const Error &error, const Progress &progress);
    Url urlFor(const QString &name) const;
    /// Whether the server is said to have a file of any name, as by a web page that answers every path.
    bool hasAnyName();
    /// Which files an earlier run has sent. False when other files have some of the names, nothing when that
    /// can't be found out.
    std::optional<bool> lookFor(const QStringList &names, const SendItem::Contents &contents,
        QList<bool> *areThere, Error *error) const;
    /// `presence` tells of a file that has the name on the server, and was read.
    bool sendFile(Step step, const SendItem &item, Presence *presence, Error *error);
    /// What a server has that refuses a file because of its name: the item was sent before, or an earlier try
    /// had arrived, and only the answer hadn't.
    Presence presenceOf(const Step &step, const SendItem &item) const;
    bool sendOnce(const Step &step, Error *error);
    bool sendFrom(const Url &place, const Step &step, KTNSFileManager &store, Error *error);

    const SendRequest m_request;
    const KTUISendSelectorViewController::Progresses m_progresses;
    KTACAccount::Pointer m_account;
    QStringList m_sentNames;
    /// Null without one.
    Url m_note;
    /// The files of the present item on the server.
    QList<Url> m_arrived;
    SendNames m_names;
    /// Since a name was free that had to be.
    int m_takenNames = 0;
    bool m_mayAsk;
};
