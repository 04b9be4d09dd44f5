#pragma once

#include "Platform/Interface/TableViewController.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

/// The list of all memos.
class FileListViewController : public ViewController, public TableViewDataSource, public TableViewDelegate {
public:
    using Pointer = std::shared_ptr<FileListViewController>;

    void init(const RecordingList::Pointer &list, const RecordingAudioManager::Pointer &coordinator);

    void viewDidLoad() override;

    int numberOfRows(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;

protected:
    QWidget *loadView() override;

private:
    TableView *tableView() { return static_cast<TableView *>(view()); }

    RecordingList::Pointer m_list;
    RecordingAudioManager::Pointer m_coordinator;
    std::vector<Observation> m_observations;
};
