#pragma once
// How the start screen divides the window.

bool isNarrow();       // too little room for the column's words beside a page
float sidebarWidth();  // pixels
