#pragma once

#include <QString>

// This process's own folder for temporary files, closed to other users: images
// of patients pass through it. Made at the first call, deleted with all it holds
// when the process ends; what a crash left behind goes with the next start.
QString TempFolder();
