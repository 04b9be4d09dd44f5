#pragma once

/// For a program's start. Else, each thread that ever worked on sound would keep what it had freed, up to
/// many megabytes.
void giveFreedMemoryBack();
