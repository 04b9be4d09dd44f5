/*
 * Writes the words as a UTF-8 text, named after the memo's title, into the documents folder and
 * shows an alert that says where it is. If that fails, the alert holds the reason and the words
 * themselves, so that they can still be read.
 */
#include "SonveraShared/Model/Files/LeftWords.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Format.h"

#include <QStandardPaths>

void keepWordsOfDeletedMemo(const QString &title, const SVTranscription &words) {
    if (words.isEmpty())
        return;
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    Error error;
    bool isKept = FileManager::defaultManager().createFolder(folder, true, {}, &error);
    const Url file = KT_uniqueFileURLWithName(title, u"txt"_s, Url::fromFilePath(folder, true));
    // A folder that couldn't be made stops the writing, so the alert gets the error of the first
    // step that failed.
    isKept = isKept && FileManager::defaultManager().writeFile(
                           words.formattedString().toUtf8(), file.path(), &error);
    UserAlert{format(localizedText(u"DeletedMeanwhileTitle"_s), title),
        isKept ? format(localizedText(u"DeletedMeanwhileMessage"_s), file.lastPathComponent(), folder)
               : UserAlert::reasonOf(error) + u"\n\n"_s + words.formattedString(),
        {}}
        .present();
}
