#include "Sonvera/MemoList/FileListViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Formats/NumberText.h"
#include "Sonvera/Navigation/RootScreens.h"

void FileListViewController::init(
    const RecordingList::Pointer &list, const RecordingAudioManager::Pointer &coordinator) {
    m_list = list;
    m_coordinator = coordinator;
    setTitle(localizedText(QStringLiteral("RecordingsTitle")));
}

QWidget *FileListViewController::loadView() {
    auto *table = new TableView;
    table->setRowHeight(64);
    table->setDataSource(sharedFrom(this));
    table->setDelegate(sharedFrom(this));
    return table;
}

void FileListViewController::viewDidLoad() {
    ViewController::viewDidLoad();
    const auto reload = [this](const Change &) { tableView()->reloadData(); };
    m_observations.push_back(m_list->observe(KTNSSortedArrayArrayKey, reload));
    m_observations.push_back(m_coordinator->observe(RecordingAudioManager::recordingKey, reload));
}

int FileListViewController::numberOfRows(TableView *, int) {
    return int(m_list->count());
}

TableViewCell *FileListViewController::cellForRow(TableView *table, const IndexPath &path) {
    static const DatePattern day = DatePattern::styled(DatePattern::Style::Medium, DatePattern::Style::None);
    const Recording::Pointer recording = m_list->recordingAtIndex(path.row);
    auto *cell = table->dequeue(QStringLiteral("Memo"));
    cell->setText(recording->title());
    QStringList details;
    if (const auto date = recording->date())
        details.append(day.text(*date));
    details.append(NumberText::playingTime(recording->duration()));
    cell->setDetailText(details.join(QStringLiteral(" · ")));
    cell->setMarked(recording == m_coordinator->recording());
    return cell;
}

QVariant FileListViewController::elementForRow(TableView *, const IndexPath &path) {
    return variantOf(m_list->recordingAtIndex(path.row));
}

void FileListViewController::didSelectRow(TableView *table, const IndexPath &path) {
    table->deselectRow(path);
    if (auto *screens = RootScreens::shared())
        screens->presentRecordingAndStartPlaying(m_list->recordingAtIndex(path.row), false);
}
