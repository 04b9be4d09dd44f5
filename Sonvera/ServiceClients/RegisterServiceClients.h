#pragma once

/// Lets the stores of cloud services find their clients.
void registerServiceClients();
