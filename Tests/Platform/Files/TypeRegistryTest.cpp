#include "Platform/Files/TypeRegistry.h"

#include <gtest/gtest.h>

using namespace TypeRegistry;

TEST(TypeRegistry, MapsExtensionsTypesAndMimeTypes) {
    EXPECT_EQ(typeForExtension(u"M4A"_s), u"public.mpeg-4-audio");
    EXPECT_EQ(preferredMimeType(typeForExtension(u"mp3"_s)), u"audio/mpeg");
    EXPECT_EQ(preferredExtension(TypeIdentifier::jpeg), u"jpeg");
    EXPECT_EQ(typeForMimeType(u"Text/Plain; charset=iso-8859-1"_s), u"public.plain-text");
    EXPECT_TRUE(typeForExtension(u"nothing"_s).isNull());
    EXPECT_TRUE(preferredMimeType(TypeIdentifier::audio).isNull());
}

TEST(TypeRegistry, KindsOfKinds) {
    EXPECT_TRUE(conforms(typeForExtension(u"wav"_s), TypeIdentifier::audio));
    EXPECT_TRUE(conforms(typeForExtension(u"svg"_s), TypeIdentifier::image));
    EXPECT_TRUE(conforms(typeForExtension(u"svg"_s), TypeIdentifier::text));
    EXPECT_TRUE(conforms(TypeIdentifier::folder, TypeIdentifier::directory));
    EXPECT_FALSE(conforms(TypeIdentifier::audio, typeForExtension(u"wav"_s)));
    EXPECT_TRUE(conforms(u"own.type"_s, u"own.type"_s));
}
