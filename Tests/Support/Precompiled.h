#pragma once

#include "CMake/Precompiled.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"
