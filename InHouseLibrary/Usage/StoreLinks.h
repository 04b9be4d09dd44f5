#pragma once

#include "Platform/Kernel/Url.h"

// Links to the store that offers the program. The library setting "StoreURL" names the store, "AppiTunesID"
// or "AppiTunesName" the program in it; what isn't offered has no link, and the answers are null.

/// Ends in "/".
QString KT_baseAppStoreURLString();
/// Tells the store who sends the user there.
QString KT_affiliateQuerry();
Url KT_appStoreURLForAppID(const QString &appID, bool withAffiliation);
Url KT_affiliateURLForAppID(const QString &appID);
Url KT_appStoreURLWithAffiliate(bool withAffiliate);
Url KT_appStoreReviewURL();
Url KT_appStoreUpdateURL();
/// All that the maker offers.
Url KT_appStoreCompanyURL();
/// Whether the user lives in a country where European rules count.
bool KT_isLocaleCountryInEU();
