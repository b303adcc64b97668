// An isolated network for tests that send broadcasts.
#pragma once

// Moves the process into a new network namespace, in which every IP address belongs to this
// machine. Must be called before the process starts threads. Returns false if the system doesn't
// allow it.
bool EnterOwnNetwork();
