// What happened outside this run: crashes, work that was not saved, a newer version.

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <filesystem>

#include "services/diag.h"
#include "services/platform.h"
#include "services/shown_text.h"
#include "services/telemetry.h"
#include "services/version.h"
#include "startmenu/start_menu.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr size_t kReportsSent = 3;  // older ones tell the same story
constexpr size_t kNotesShown = 110;

constexpr float kLeastWords = 230;
constexpr float kBannerHeight = 64, kBannerText = 54, kBannerMargin = 15, kButtonHeight = 34;

// Begins a banner, as high as its words need. `buttons` is the width that they take at its right end, in pixels, or below the
// words where there is little room. Returns where the page goes on below it.
ImVec2 beginBanner(ui::Icon icon, const std::string& title, const std::string& line, float buttons) {
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const float end = at.x + ImGui::GetContentRegionAvail().x, margin = scaled(kBannerMargin), left = at.x + scaled(kBannerText);
    const bool below = end - margin - buttons - left < scaled(kLeastWords);
    const float room = end - margin - left - (below ? 0 : buttons + scaled(12));
    needGlyphs(line);
    ImFont* font = fontAt(uiFonts().body, 13.5f);
    const float wordsEnd = at.y + scaled(34) + font->CalcTextSizeA(font->FontSize, FLT_MAX, room, line.c_str()).y;
    const float button = scaled(kButtonHeight);
    const float bottom = std::max(at.y + scaled(kBannerHeight), wordsEnd + scaled(13) + (below ? button + scaled(4) : 0));

    ImDrawList* list = ImGui::GetWindowDrawList();
    list->AddRectFilled(at, ImVec2(end, bottom), ui::packed(ui::kAccent, 0.12f));
    list->AddRectFilled(at, ImVec2(at.x + scaled(4), bottom), ui::packed(ui::kAccent));
    ui::drawIcon(list, icon, ImVec2(at.x + scaled(30), at.y + scaled(kBannerHeight / 2)), scaled(20), ui::packed(ui::kAccent),
                 scaled(1.7f));
    textAt(list, ImVec2(left, at.y + scaled(13)), uiFonts().semibold, 15, ui::packed(ui::kText), title, room);
    list->AddText(font, font->FontSize, ImVec2(left, std::floor(at.y + scaled(34))), ui::packed(ui::kTextDim), line.c_str(),
                  nullptr, room);

    ImGui::Dummy(ImVec2(0, bottom - at.y + scaled(12)));
    const ImVec2 next = ImGui::GetCursorScreenPos();
    const ImVec2 beside(end - margin - buttons, std::floor((at.y + bottom - button) / 2));
    ImGui::SetCursorScreenPos(below ? ImVec2(left, std::floor(wordsEnd + scaled(8))) : beside);
    return next;
}

}  // namespace

void StartMenu::handleCrashReports() {
    if (crashReportsHandled) return;
    crashReportsHandled = true;
    const std::vector<std::string> reports = diag::pendingCrashReports();
    for (size_t i = 0; i < reports.size(); ++i) {
        if (i < kReportsSent) telemetry::sendCrashReport(reports[i], {});
        diag::retireCrashReport(reports[i]);
    }
}

void StartMenu::recoveryBanner() {
    if (!hasRecovery) return;
    const std::string name =
        recoveryDocPath.empty() ? "an unsaved map" : "\"" + std::filesystem::path(recoveryDocPath).stem().string() + "\"";
    const float width = ui::iconButtonWidth("Restore"), gapBetween = scaled(8), height = scaled(kButtonHeight);
    const ImVec2 below =
        beginBanner(ui::Icon::Recover, "Unsaved changes can be restored",
                    "Korvantis closed before " + name + " was saved. Autosaved " + ui::relativeTime(recoveryTime) + ".",
                    width + gapBetween + ui::iconButtonWidth("Discard"));
    if (ui::iconButton("recover", ui::Icon::Back, "Restore", ImVec2(0, height), true)) menuAction.kind = MenuAction::Recover;
    ImGui::SameLine(0, gapBetween);
    if (ui::iconButton("discard", ui::Icon::Delete, "Discard", ImVec2(0, height))) {
        menuAction.kind = MenuAction::DiscardRecovery;
        hasRecovery = false;
        lastRefresh = ImGui::GetTime();  // what waits is offered in a while: a double click would discard that, too
    }
    ImGui::SetCursorScreenPos(below);
}

void StartMenu::updateBanner() {
    const telemetry::Update update = telemetry::latestVersion();
    if (update.version.empty() || !telemetry::newerThanThis(update.version)) return;
    const ImVec2 below =
        beginBanner(ui::Icon::Up, "Korvantis " + update.version + " is available",
                    update.notes.empty() ? std::string("You have ") + kVersion + "." : shortLine(update.notes, kNotesShown),
                    ui::iconButtonWidth("Download"));
    if (ui::iconButton("getupdate", ui::Icon::Down, "Download", ImVec2(0, scaled(kButtonHeight)), true))
        openWithDefaultApp(update.url.empty() ? telemetry::service() + "/download" : update.url);
    ImGui::SetCursorScreenPos(below);
}
