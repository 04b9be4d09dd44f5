#pragma once

/// Makes the encryption of short texts known to the library.
void registerPasswordEncryption();
