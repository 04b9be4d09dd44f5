#pragma once

class DiskFile;
class Error;

/// False for a file whose ID3 tags unpack to more than any picture needs, and for one that can't be read. To
/// be asked before a library gets the file: those unpack without a limit.
bool hasModestTags(const DiskFile &file, Error *error);
