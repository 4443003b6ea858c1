// Plays the media of strangers' books. Readers start it.

#include "platform/media/serve.h"

int main() { return platform::ServePlayers(); }
