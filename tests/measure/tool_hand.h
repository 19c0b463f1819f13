/*
 * Plays the user's mouse on the measuring tools of a blank image. Press, Move and Release turn
 * image points into canvas points and pass them to the tool that has the mouse; a press without
 * such a tool asks the tool list for one. The member Tool links the calls: a press fills it, and a
 * release clears it unless the tool is still being drawn. The drawing helpers string these calls
 * together and return the last tool of the list.
 */
#pragma once

#include "image_model/image/isobr.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/measuring_tools/points_tool.h"
#include "platform/files/data_stream.h"

#include <QImage>
#include <QPainter>

#include <gtest/gtest.h>

// Draws and drags tools of an image as a view does with the user's mouse. Places are image
// pixels; the view shows them moved and enlarged.
class MeasuringHand : public testing::Test, public IhxMeasuringOwner {
protected:
    MeasuringHand()
    {
        Image.CreateIsobrBuffer(400, 300, 16);
        // Clears the samples, so that what a tool measures does not depend on what the new buffer
        // held.
        std::fill_n(Image.BitsPtr(), Image.SizeIsobr(), std::uint8_t{0});
    }

    ThxMeasuringToolList &Tools() { return Image.MeasuringToolList(); }
    TMeasuringScale Scale() const
    {
        return {static_cast<float>(Image.ScaleX()), static_cast<float>(Image.ScaleY())};
    }
    TPoint Canvas(TPointF p) const
    {
        return PointFToPoint(ImageToCanvasPoint(p, Area, static_cast<float>(Area.Zoom)));
    }

    void Press(TPointF pos, Qt::MouseButton button = Qt::LeftButton, std::uint16_t toolID = 0)
    {
        const TMeasuringMouse mouse{Canvas(pos), button, button, {}};
        // The toolID counts only when no tool has the mouse; otherwise the press goes to the tool
        // in progress.
        if (Tool)
            Tool->MouseDown(*this, mouse, Area);
        else
            Tool = Tools().MouseCaptured(*this, mouse, toolID, Area);
    }
    void Move(TPointF pos)
    {
        if (Tool)
            Tool->MouseMove(*this, {Canvas(pos), {}, {}, {}}, Area);
    }
    TMouseUpResult Release(TPointF pos, Qt::MouseButton button = Qt::LeftButton)
    {
        TMouseUpResult result = murToolNotChanged;
        // EditText sets Tool to null, also when it is called during MouseUp; the copy still names
        // the tool to remove.
        ThxCustomMeasuringTool *const tool = Tool;
        if (!tool)
            return result;
        tool->MouseUp(*this, {Canvas(pos), button, {}, {}}, Area, result);
        if (result == murNewToolRemove)
            Tools().Remove(tool);
        if (result != murNewToolInProcessing)
            Tool = nullptr;
        return result;
    }

    // With a drag from the first point to the second, then from the third to the fourth and so
    // on; a last single one is clicked.
    template <class T = TPointsTool>
    T &DrawByDrags(std::uint16_t toolID, const std::vector<TPointF> &points)
    {
        for (std::size_t i = 0; i < points.size(); ++i) {
            // Three points give a press at 0, a release at 1, then just a move to 2 and a release
            // there, which an unfinished tool takes as its next point.
            if (i % 2 == 0 && (i == 0 || i + 1 < points.size()))
                Press(points[i], Qt::LeftButton, toolID);
            Move(points[i]);
            if (i % 2 == 1 || (i > 0 && i + 1 == points.size()))
                Last = Release(points[i]);
        }
        return LastTool<T>();
    }
    template <class T = TPointsTool>
    T &DrawByClicks(std::uint16_t toolID, const std::vector<TPointF> &points)
    {
        for (const TPointF point : points) {
            Move(point);
            Press(point, Qt::LeftButton, toolID);
            Last = Release(point);
        }
        return LastTool<T>();
    }
    template <class T = TPointsTool>
    T &LastTool()
    {
        // The list must not be empty, and a last tool of another type than T raises std::bad_cast.
        return dynamic_cast<T &>(Tools().GetItem(Tools().Count() - 1));
    }
    TMouseUpResult Drag(TPointF from, TPointF to)
    {
        Press(from, Qt::RightButton);
        Move(to);
        return Release(to, Qt::RightButton);
    }

    QString Text(TPointsTool &tool, int label = 0) { return tool.GetLabelText(label, Scale()).join('|'); }

    QImage Paint()
    {
        QImage picture(900, 700, QImage::Format_RGB32);
        picture.fill(Qt::black);
        QPainter canvas(&picture);
        Tools().Draw(canvas, Scale(), Area);
        // Drawn after the list, so that the tool in progress lies on top.
        if (Tool)
            Tool->Draw(canvas, Scale(), Area);
        return picture;
    }

    QString GetMeasuringFontName() override { return {}; }
    int MeasuringFontSize() override { return 16; }
    void RepaintImage() override {}
    void SetMeasuringCursor(const QCursor &) override {}
    void EditText(ThxCustomMeasuringTool &tool, TMeasuringText text) override
    {
        // Stands in for the text editor: the tool gives up the mouse, the next press goes to the
        // list again, and the test reads the text from Edited.
        tool.MouseCaptured = false;
        Tool = nullptr;
        Edited = std::move(text);
    }
    bool ShowAddParams(ThxCustomMeasuringTool &) override { return false; }

    // Owns the image. It stays ahead of Image and Pixels, which are initialised from it.
    const IIsobr FImage = std::make_shared<TIsobr>();
    TIsobr &Image = *FImage;
    const TImgRef Pixels{Image};
    TImageViewArea Area{{10, 20}, 2};
    ThxCustomMeasuringTool *Tool = nullptr; // that has the mouse
    TMouseUpResult Last = murToolNotChanged;
    TMeasuringText Edited;
};
