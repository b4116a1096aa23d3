// All that a screen is made of.
//
// Every widget is a function that draws what it is told and returns what the person did with it in this frame. It keeps
// no value: who gets "clicked" from a switch changes what the switch shows, or asks the service to. Labels are texts of
// the program, in Russian, and what people wrote goes through as_is (text.h). Colours come from palette() (theme.h).
#pragma once
#include "ui/buttons.h"
#include "ui/chrome.h"
#include "ui/fields.h"
#include "ui/file_dialog.h"
#include "ui/labels.h"
#include "ui/panels.h"
#include "ui/rows.h"
#include "ui/status.h"
#include "ui/theme.h"
#include "ui/ui.h"
