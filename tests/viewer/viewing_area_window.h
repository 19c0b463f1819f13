/*
 * Puts a viewing area into a test window and feeds it images one at a time. Load makes an image in
 * the window's study, adds it to the window's list and then gives it to the area. Series and Shown
 * turn the resulting layout into short texts that tests can compare.
 */
#pragma once

#include "viewer/panel_window.h"
#include "viewer/panels/viewing_area.h"

#include <set>

// A viewing area in a window that answers it as a viewer does, and images that arrive one by one.
struct TViewingAreaWindow {
    explicit TViewingAreaWindow(QSize size = {800, 602}) : Window(0, size)
    {
        // Double clicks reach the window's views, so they are passed on for the area to answer.
        Window.OnImageDblClick = [this](TImageView &view) { Area.MouseDblClick(view); };
        Area.resize(Window.size());
        Area.SetColRowCount(1, 1, 1, 1, aldNone);
        Area.show();
    }

    IIsobr Load(const TMadeImage &made)
    {
        const IIsobr image = made(Window.Study);
        Window.List.AddNewIsobr(image, false, 0);
        Area.LoadNextImage(image);
        return image;
    }

    // The images are numbered from 1; a count of 0 loads nothing.
    void Load(int series, int images)
    {
        for (int number = 1; number <= images; ++number)
            Load({.NumberSerii = series, .NumberIsobr = number});
    }

    TPanelImage &Panel(int index) const { return *Area.ImagePanels()[static_cast<std::size_t>(index)]; }
    TImageView &View(int panel, int index = 0) const { return *Panel(panel).ImageView(index); }

    // The series in each panel: "1", "1,2" or "-".
    std::string Series() const
    {
        std::string text;
        for (TPanelImage *panel : Area.ImagePanels()) {
            // A set drops repeats and sorts: images of series 2, 1 and 1 give "1,2".
            std::set<int> series;
            for (int i = 0; i < panel->IsobrListPanel().Count(); ++i)
                series.insert(panel->IsobrListPanel().Items(i)->Isobr->DataID().NumberSerii);
            text += text.empty() ? "" : " ";
            for (const int number : series)
                text += (number == *series.begin() ? "" : ",") + std::to_string(number);
            text += series.empty() ? "-" : "";
        }
        return text;
    }

    // The image numbers in all views, "-" for an empty one.
    std::string Shown() const
    {
        // Goes panel by panel and view by view, so a single panel with image 3 and an empty view
        // gives "3 -".
        std::string text;
        for (const TPanelImage *panel : Area.ImagePanels())
            for (int i = 0; i < panel->ImageViewCount(); ++i) {
                const IIsobr image = panel->ImageView(i)->IsobrView();
                text += (text.empty() ? "" : " ")
                        + (image ? std::to_string(image->DataID().NumberIsobr) : std::string("-"));
            }
        return text;
    }

    // Has to come before Area, which is built with the window as parent and with its list. Area is
    // destroyed first and leaves its parent, so the window doesn't delete it again.
    TPanelWindow Window;
    TfrmPanelImageAll Area{&Window, Window, &Window.List, {}};
};
