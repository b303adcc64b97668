// A network with nobody else in it, for tests that send to everyone.
#pragma once

// Moves the process into a network namespace of its own, where every address is this machine. Call
// it before any thread runs. False where the system doesn't allow that.
bool EnterOwnNetwork();
