#include "Platform/Files/TypeRegistry.h"

#include <gtest/gtest.h>

using namespace TypeRegistry;

TEST(TypeRegistry, MapsExtensionsTypesAndMimeTypes) {
    EXPECT_EQ(typeForExtension(QStringLiteral("M4A")), u"public.mpeg-4-audio");
    EXPECT_EQ(preferredMimeType(typeForExtension(QStringLiteral("mp3"))), u"audio/mpeg");
    EXPECT_EQ(preferredExtension(TypeIdentifier::jpeg), u"jpeg");
    EXPECT_EQ(typeForMimeType(QStringLiteral("Text/Plain; charset=iso-8859-1")), u"public.plain-text");
    EXPECT_TRUE(typeForExtension(QStringLiteral("nothing")).isNull());
    EXPECT_TRUE(preferredMimeType(TypeIdentifier::audio).isNull());
}

TEST(TypeRegistry, KindsOfKinds) {
    EXPECT_TRUE(conforms(typeForExtension(QStringLiteral("wav")), TypeIdentifier::audio));
    EXPECT_TRUE(conforms(typeForExtension(QStringLiteral("svg")), TypeIdentifier::image));
    EXPECT_TRUE(conforms(typeForExtension(QStringLiteral("svg")), TypeIdentifier::text));
    EXPECT_TRUE(conforms(TypeIdentifier::folder, TypeIdentifier::directory));
    EXPECT_FALSE(conforms(TypeIdentifier::audio, typeForExtension(QStringLiteral("wav"))));
    EXPECT_TRUE(conforms(QStringLiteral("own.type"), QStringLiteral("own.type")));
}
