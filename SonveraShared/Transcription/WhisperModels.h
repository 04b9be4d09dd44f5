#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

#include <optional>

/// A model that can be fetched. Larger ones are slower and more accurate.
struct WhisperModel {
    QString name;
    /// Bytes, about.
    qint64 size = 0;
    /// Of the whole file, in hexadecimal.
    QByteArray sha1;
};

/// The models that whisper can use: files in the caches, which come by download or are put there by the user.
namespace WhisperModels {

/// $CACHES/Whisper. A model's file there is "ggml-NAME.bin", or just "NAME.bin".
QString folder();

/// The smallest first.
const QList<WhisperModel> &downloadable();
/// The models in the folder, by name, as it was when somebody last looked. Any thread.
QStringList names();
/// Where a model is; null when it isn't in the folder.
QString path(const QString &name);
/// Looks into the folder. Not for the main thread.
void update();
/// Whisper doesn't take that file. Until there is another one in its place, the model counts as missing, and
/// can be fetched again. Not for the main thread.
void leaveOut(const QString &path);

/// Fetches a model from where the library setting "WhisperModelsURL" says. What came before a break is kept,
/// and the next call goes on from there. It counts only when it is exactly the model that it should be. The
/// progress counts bytes, and can be cancelled.
KTNSProgress::Pointer download(const WhisperModel &model);
/// Null when that model isn't being fetched.
KTNSProgress::Pointer runningDownload(const QString &name);

} // namespace WhisperModels
