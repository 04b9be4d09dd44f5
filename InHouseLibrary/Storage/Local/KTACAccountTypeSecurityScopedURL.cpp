/*
 * Unpacks the credential in a service URL's password and gives the folder URL stored there, or
 * null without the account's own key.
 */
#include "InHouseLibrary/Storage/Local/KTACAccountTypeSecurityScopedURL.h"

#include "InHouseLibrary/Foundation/Values/TextExtensions.h"

Url KTACAccountTypeSecurityScopedURL::URLForServiceURL(const Url &url) {
    // The password part holds the account's packed credential.
    const QVariantMap credential = KT_parameterDictionary(url.password());
    return credential.contains("ktacaccount") ? Url::fromString(credential.value("u").toString()) : Url();
}
