#pragma once

#include "Sonvera/ServiceClients/Box/BoxAPIAuthenticatedOperation.h"

/// A call that the service answers with a JSON object. Made again by itself, once, after a refused token: the
/// failure block then comes twice, first with TokenRejectedAndReenqueued.
class BoxAPIJSONOperation : public BoxAPIAuthenticatedOperation {
public:
    /// Gets an empty map where the service has nothing to say (status 204).
    std::function<void(const QVariantMap &)> success;

protected:
    void prepare(HttpTransferOptions *options) const override;
    void processResponseData(const QByteArray &data, Error *error) override;
    void performSuccess() override;
    qint64 doneOf(const HttpTransfer::Counts &counts) const override { return counts.sent; }
    std::shared_ptr<BoxAPIAuthenticatedOperation> copy() const override;

private:
    QVariantMap m_responseJSON;
};
