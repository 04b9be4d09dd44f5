#pragma once

/// Makes zip archives available to the system. To be called once, at the program's start.
void registerQuillar();
