/*
 * Offers selection commands, the switch of the strip and the series of the images in one menu. The
 * constructor adds the fixed items; ShowSeries deletes the series items and builds them anew below
 * these each time the menu opens. Choosing a study or a series passes series IDs as a filter to
 * AssignImageList of the panel that is active at that moment.
 */
#include "viewer/frame/menus/series_menu.h"

#include "foundation/application.h"
#include "foundation/input_query.h"
#include "platform/date_time.h"
#include "platform/text/text_routines.h"
#include "viewer/panels/viewing_area.h"
#include "viewer/windows/select_images.h"

namespace {

// Qt takes a single ampersand in a menu text for the mark of a shortcut letter; a doubled one is
// shown as a character.
QString MenuText(QString text)
{
    return text.replace('&', "&&");
}

} // namespace

TSeriesMenu::TSeriesMenu(TfrmPanelImageAll &panels, QAction *strip) : QMenu(&panels), FPanels(panels)
{
    // Without a strip the menu consists of "Все серии" and the series alone.
    if (strip) {
        CreateSelectionItems();
        AddStripItem(*strip);
    }
    ConnectHandler(addAction("Все серии"), &QAction::triggered, this,
                   [this] { FPanels.ActivePanel()->AssignImageList(*FPanels.GetIsobrList(), {}, true); });
    ConnectHandler(this, &QMenu::aboutToShow, this, &TSeriesMenu::ShowSeries);
}

void TSeriesMenu::CreateSelectionItems()
{
    const auto add = [this](const char *caption, auto command) {
        ConnectHandler(addAction(caption), &QAction::triggered, this, command);
    };
    add("Выделить все", [this] { FPanels.SelectAllImages(true); });
    add("Выделить все на панели", [this] { FPanels.ActivePanel()->SelectAllImages(true); });
    add("Выделить видимые", [this] { FPanels.SelectVisibleImages(); });
    add("Выделить диапазон", [this] {
        SelectRange("Введите диапазон номеров изображений\r(например: 1/1, 1/3, 2/5 - 2/12)",
                    &TPanelImage::SelectDiapasonImages);
    });
    add("Выделить через ...", [this] { AskAndSelectImages(*FPanels.ActivePanel()); });
    add("Выделить текущую серию", [this] {
        // There may be no view, or a view without an image; the selection then stays as it is. For
        // a kino image -1 is passed in place of its series number.
        const TImageView *const view = FPanels.ActiveImage();
        const IIsobr image = view ? view->IsobrView() : nullptr;
        if (image)
            FPanels.ActivePanel()->SelectSeriesImages(image->IsKino() ? -1 : image->DataID().NumberSerii);
    });
    add("Выделить диапазон серий", [this] {
        SelectRange("Введите диапазон номеров серий изображений\r(например: 1,3,5-7)",
                    &TPanelImage::SelectDiapasonSeries);
    });
    add("Выделить дубликаты", [this] { FPanels.ActivePanel()->SelectDublicateImages(); });
    add("Отменить выделение", [this] { FPanels.SelectAllImages(false); });
    addSeparator();
}

// The strip's own action would open the menu that its button has.
void TSeriesMenu::AddStripItem(QAction &strip)
{
    QAction *const item = addAction(strip.text());
    item->setCheckable(true);
    ConnectHandler(item, &QAction::triggered, &strip, [&strip] { strip.trigger(); });
    ConnectHandler(this, &QMenu::aboutToShow, item, [item, &strip] {
        item->setChecked(strip.isChecked());
        item->setEnabled(strip.isEnabled());
    });
}

void TSeriesMenu::SelectRange(const QString &prompt, void (TPanelImage::*select)(const QString &))
{
    // Asks nothing while there are no images, and a cancelled question leaves the selection alone.
    // The member pointer lets images and series share this dialogue.
    QString text;
    if (FPanels.GetIsobrList()->Count() > 0 && ShowInputQuery("Ввод данных", prompt, text))
        (FPanels.ActivePanel()->*select)(text);
}

void TSeriesMenu::ShowSeries()
{
    // Deleting an action takes it out of the menu as well. The list must be cleared after it, or
    // the next opening would delete the same items again.
    qDeleteAll(FSeriesItems);
    FSeriesItems.clear();
    TIsobrList &images = *FPanels.GetIsobrList();
    const TImageView *const view = FPanels.ActiveImage();
    const IIsobr image = view ? view->IsobrView() : nullptr;
    // -1 stands for no active series, be it that no image is shown or that the image has no
    // series.
    const int activeSeries = image && image->Series() ? image->SeriesID() : -1;
    const bool severalStudies = images.ProtocolCount() > 1;
    for (int i = 0; i < images.ProtocolCount(); ++i) {
        const IProtocolItem study = images.GetProtocolItem(i);
        if (severalStudies)
            AddStudy(study);
        // Goes through the whole series list for each study, so that the series stand below their
        // own study even if the list mixes them. With a single study there is neither a heading
        // nor an indent.
        for (int k = 0; k < images.SeriesList().Count(); ++k)
            if (const ISeriesItem series = images.SeriesList().GetSeriesItem(k);
                series && series->Protocol() == study)
                AddSeries(series, severalStudies ? "   " : "", series->SeriesID() == activeSeries);
    }
}

void TSeriesMenu::AddStudy(const IProtocolItem &study)
{
    const TImagesProtocolData2 &data = study->ProtocolData();
    QStringList parts = {FormatSurnameInitials(ShownPatientName(study)), data.StudyTypeName};
    if (data.DateTimeIssl != 0)
        parts += ToQDateTime(data.DateTimeIssl).toString("dd.MM.yy");
    // Drops what is empty, so that a study without a type name shows the name and the date with
    // one dash between them and not two.
    parts.removeAll(QString());
    QAction *const item = addAction(MenuText(parts.join(" - ")));
    FSeriesItems += item;
    // The item outlives this opening of the menu and must not keep the study alive. If the study
    // is gone by the time of the click, nothing happens.
    ConnectHandler(item, &QAction::triggered, this, [this, weak = std::weak_ptr(study)] {
        if (const IProtocolItem chosen = weak.lock())
            LoadStudy(chosen);
    });
}

void TSeriesMenu::AddSeries(const ISeriesItem &series, const QString &indent, bool isActive)
{
    const TSeriesData &data = series->SeriesData();
    // Phase 0 counts as none. Series 7 with phase 2 reads as "7" padded to four places, a colon,
    // the description and " - phase 2".
    const QString phase =
        data.NumberPhase == 0 ? QString() : QStringLiteral(" - phase %1").arg(data.NumberPhase);
    QAction *const item = addAction(MenuText(
        QStringLiteral("%1%2:  %3%4")
            .arg(indent, QString::number(data.NumberSerii).rightJustified(4), data.SeriesDescript, phase)));
    FSeriesItems += item;
    item->setCheckable(true);
    item->setChecked(isActive);
    // Keeps the ID and not the series, so the item does not hold on to it; the panel is looked up
    // at the click.
    ConnectHandler(item, &QAction::triggered, this,
                   [this, id = series->SeriesID()] { LoadSeries(*FPanels.ActivePanel(), id); });
}

void TSeriesMenu::LoadSeries(TPanelImage &panel, int seriesID)
{
    panel.AssignImageList(*FPanels.GetIsobrList(), {seriesID}, false, true);
}

void TSeriesMenu::LoadStudy(const IProtocolItem &study)
{
    TSeriesList &list = FPanels.GetIsobrList()->SeriesList();
    // The panel's filter knows series, not studies, so the study is first turned into the IDs of
    // its series as the list has them now.
    TImageSerFilterList filter;
    for (int i = 0; i < list.Count(); ++i)
        if (const ISeriesItem series = list.GetSeriesItem(i); series && series->Protocol() == study)
            filter.push_back(series->SeriesID());
    FPanels.ActivePanel()->AssignImageList(*FPanels.GetIsobrList(), filter, false);
}
