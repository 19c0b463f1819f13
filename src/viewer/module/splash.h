#pragma once

// Shows the program's picture, which soon fades away.
void ShowSplash();
