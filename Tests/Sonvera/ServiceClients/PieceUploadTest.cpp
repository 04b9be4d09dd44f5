/*
 * Runs an upload of 25 bytes in pieces of 10, with lambdas in place of the service, and records
 * the offsets at which pieces are sent. After a lost connection the upload asks for the service's
 * place and goes on from there; a refusal ends it.
 */
#include "Sonvera/ServiceClients/PieceUpload.h"

#include "Tests/Support/CloudStoreFixture.h"

#include "Tests/Support/QtPrinters.h"

namespace {
TEST(PieceUploadTest, GoesOnWhereTheServiceWantsToAndEndsAtARefusal) {
    const Error lost = Error::url(UrlError::NetworkConnectionLost);
    const Error refused(CloudClientErrorDomain, 403);
    const struct {
        const char *name;
        /// What happens to the second piece, and where the service is after it.
        Error error;
        // At 15, the last piece covers 15 to 25. At 25 all has arrived, so nothing more is sent.
        qint64 place;
        QList<qint64> sent;
        bool isWhole;
    } cases[] = {
        {"nothing", {}, 20, {0, 10, 20}, true},
        {"it is lost", lost, 10, {0, 10, 10, 20}, true},
        {"half of it comes", lost, 15, {0, 10, 15}, true},
        {"the answer is lost", lost, 20, {0, 10, 20}, true},
        {"the answer to all is lost", lost, 25, {0, 10}, true},
        {"it is refused", refused, 10, {0, 10}, false},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        QList<qint64> sent;
        const PieceUpload upload = {.size = 25,
            .pieceSize = 10,
            .send = [&](qint64 offset, qint64 length, Error *error) -> std::optional<qint64> {
                sent.append(offset);
                EXPECT_EQ(length, std::min<qint64>(10, 25 - offset));
                // Only the second call can fail; each other one takes its whole piece.
                if (sent.size() != 2 || !c.error)
                    return offset + length;
                fail(error, c.error);
                return std::nullopt;
            },
            .findPlace = [&](Error *) { return std::optional(c.place); }};
        offMainThread([&] {
            Error error;
            EXPECT_EQ(upload.run(&error, make<PlatformProgress>(-1)), c.isWhole);
            // An error that was overcome mustn't be left behind.
            EXPECT_EQ(bool(error), !c.isWhole);
        });
        EXPECT_EQ(sent, c.sent);
    }
}
} // namespace
