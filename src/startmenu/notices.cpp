// What happened outside this run: crashes, work that was not saved, a newer version.

#include <algorithm>
#include <filesystem>

#include "app/diag.h"
#include "app/platform.h"
#include "app/telemetry.h"
#include "app/version.h"
#include "startmenu/start_menu.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr size_t kReportsSent = 3;  // older ones tell the same story
constexpr size_t kNotesShown = 110;

constexpr float kBannerHeight = 64, kBannerText = 54, kBannerMargin = 15;

// Begins a banner; `buttons` is the width that they take at its right end, in pixels.
void beginBanner(ui::Icon icon, const std::string& title, const std::string& line, float buttons) {
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const ImVec2 to(at.x + ImGui::GetContentRegionAvail().x, at.y + scaled(kBannerHeight));
    ImDrawList* list = ImGui::GetWindowDrawList();
    list->AddRectFilled(at, to, ui::packed(ui::kAccent, 0.12f));
    list->AddRectFilled(at, ImVec2(at.x + scaled(4), to.y), ui::packed(ui::kAccent));
    ui::drawIcon(list, icon, ImVec2(at.x + scaled(30), (at.y + to.y) / 2), scaled(20), ui::packed(ui::kAccent), scaled(1.7f));

    const float left = at.x + scaled(kBannerText), right = to.x - scaled(kBannerMargin) - buttons;
    const float room = right - scaled(12) - left;
    textAt(list, ImVec2(left, at.y + scaled(13)), uiFonts().semibold, 15, ui::packed(ui::kText), title, room);
    textAt(list, ImVec2(left, at.y + scaled(34)), uiFonts().body, 13.5f, ui::packed(ui::kTextDim), line, room);
    ImGui::SetCursorScreenPos(ImVec2(right, at.y + scaled(kBannerMargin)));
    ImGui::BeginGroup();
}

void endBanner() {
    ImGui::EndGroup();
    ImGui::SetCursorPosY(ImGui::GetCursorPosY() + scaled(kBannerMargin));
    gap(6);
}

// On one line, and cut between letters, not inside one.
std::string beginning(std::string text, size_t bytes) {
    std::replace(text.begin(), text.end(), '\n', ' ');
    if (text.size() <= bytes) return text;
    while (bytes > 0 && (text[bytes] & 0xc0) == 0x80) --bytes;
    return text.substr(0, bytes);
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
    const float width = ui::iconButtonWidth("Restore"), gapBetween = scaled(8), height = scaled(34);
    beginBanner(ui::Icon::Recover, "Unsaved changes can be restored",
                "Korvantis closed before " + name + " was saved. Autosaved " + ui::relativeTime(recoveryTime) + ".",
                width + gapBetween + ui::iconButtonWidth("Discard"));
    if (ui::iconButton("recover", ui::Icon::Back, "Restore", ImVec2(0, height), true)) menuAction.kind = MenuAction::Recover;
    ImGui::SameLine(0, gapBetween);
    if (ui::iconButton("discard", ui::Icon::Delete, "Discard", ImVec2(0, height))) {
        menuAction.kind = MenuAction::DiscardRecovery;
        hasRecovery = false;
    }
    endBanner();
}

void StartMenu::updateBanner() {
    const telemetry::Update update = telemetry::latestVersion();
    if (update.version.empty() || !telemetry::newerThanThis(update.version)) return;
    beginBanner(ui::Icon::Up, "Korvantis " + update.version + " is available",
                update.notes.empty() ? std::string("You have ") + kVersion + "." : beginning(update.notes, kNotesShown),
                ui::iconButtonWidth("Download"));
    if (ui::iconButton("getupdate", ui::Icon::Down, "Download", ImVec2(0, scaled(34)), true))
        openWithDefaultApp(update.url.empty() ? telemetry::service() + "/download" : update.url);
    endBanner();
}
