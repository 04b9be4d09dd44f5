#pragma once

#include "InHouseLibrary/Services/Actions/KTSCommandRegistry.h"

/// Commands that read, compare and change the user's settings.
void registerSettingsCommands(KTSCommandRegistry &registry);
/// All others.
void registerCommands(KTSCommandRegistry &registry);

/// A command that answers for each of its parameters.
template <typename Call>
KTSCommand commandForEachParameter(const Call &call) {
    return [call](const KTSCommandCall &run) {
        QVariantList results;
        for (const auto &[name, value] : run.parameters.asKeyValueRange())
            results << call(run, name, value.toString());
        return results;
    };
}

/// The parameter of this name turns the answer round.
inline const QString KTSInvertingParameter = u"not"_s;
