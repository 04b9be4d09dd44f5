#include "SonveraShared/Model/RecordingList.h"

KTNSProgress::Pointer RecordingList::updateAndAddRecordingsForReferenceLocations() {
    return KTNSProgress::finishedProgressWithError(Error::cocoa(CocoaError::FeatureUnsupported));
}
