/*
 * Makes one remote call: ThriftWriter turns the arguments into bytes, THTTPClient carries them,
 * and ThriftReader turns the reply into a QVariant. A failure at one stage sets the error and
 * keeps the later ones from running. Writer, transport and reader are local, so calls on one
 * object share only its constant address.
 */
#include "Sonvera/ServiceClients/Evernote/ThriftCaller.h"

#include "Sonvera/ServiceClients/Evernote/EdamErrors.h"
#include "Sonvera/ServiceClients/Evernote/EdamTypes.h"
#include "Sonvera/ServiceClients/Evernote/THTTPClient.h"
#include "Sonvera/ServiceClients/Evernote/ThriftReader.h"
#include "Sonvera/ServiceClients/Evernote/ThriftWriter.h"

QVariant ThriftCaller::call(const QString &name, const QList<Argument> &arguments,
    const ThriftType &resultType, Error *error, const std::shared_ptr<PlatformProgress> &progress) const {
    ThriftWriter writer(name);
    // A null argument still uses up its number: of a value, a null and a value, 1 and 3 are sent.
    for (qint16 id = 1; const Argument &argument : arguments)
        writer.writeArgument(id++, *argument.type, argument.value);
    if (!writer.misfit().isNull()) {
        fail(error, errorForMisfit(name, writer.misfit()));
        return {};
    }
    THTTPClient transport(m_url);
    for (const QByteArray &piece : writer.finish())
        transport.write(piece);
    if (!transport.flush(error, progress))
        return {};

    static constexpr ThriftField failureFields[] = {
        {1, "message", &Thrift::text}, {2, "type", &Thrift::int32}};
    static constexpr ThriftType failure = Thrift::record(failureFields);
    // Not static like the table above, because the type of field 0 changes with the call.
    const ThriftField answerFields[] = {{0, "success", &resultType}, {1, "user", &Edam::userException},
        {2, "system", &Edam::systemException}, {3, "notFound", &Edam::notFoundException}};
    ThriftReader reader(transport.responseData());
    const bool hasFailed = reader.readMessage() == ThriftReader::Message::Exception;
    const QVariantMap answer = reader.read(hasFailed ? failure : Thrift::record(answerFields)).toMap();
    const QVariant result = answer.value(u"success"_s);
    // Soundness is asked first, since nothing read from broken bytes can be relied on. A sound
    // reply without a success field counts as a refusal.
    if (!reader.ok())
        fail(error, errorForUnreadableReply());
    else if (hasFailed)
        fail(error, errorFromFailure(answer));
    else if (!result.isValid())
        fail(error, errorFromRefusal(name, answer));
    return reader.ok() ? result : QVariant();
}
