/*
 * Writes the tree as text or as binary records and builds it again from either. In text a node is
 * one line, with a tab for each level before its own text, and the readers take the level back
 * from the leading blanks. The binary form stores no levels: each record carries its number of
 * children, and the nesting follows from these counts. Both forms rest on the order of GetNext, a
 * parent before its children.
 */
#include "foundation/controls/tree/tree_view.h"

#include "foundation/save_dialog.h"
#include "platform/files/byte_stream.h"
#include "platform/files/record_fields.h"
#include "platform/text/code_page.h"

#include <algorithm>
#include <stdexcept>

namespace {

constexpr QChar EndOfFileMark(26);

struct TTreeLine {
    int Level;
    QString Text;
};

// Each leading tab or space counts as one level, so "\t\tabc" gives level 2 and "abc". A line of
// blanks alone gives an empty text.
TTreeLine ParseLine(const QString &line)
{
    const auto text = std::find_if(line.begin(), line.end(), [](QChar c) { return c != '\t' && c != ' '; });
    const auto level = text - line.begin();
    return {static_cast<int>(level), line.mid(level)};
}

QString LineOf(const TkivTreeNode &node)
{
    return QString(node.Level(), '\t') + node.Text();
}

[[noreturn]] void RaiseTreeError(const QString &text)
{
    throw std::runtime_error(text.toStdString());
}

} // namespace

void TkivTreeView::LoadFromFile(const QString &fileName)
{
    TFileStream file(fileName, TFileMode::OpenRead);
    LoadFromStream(file);
}

void TkivTreeView::LoadFromStream(TByteStream &stream)
{
    const TByteBuffer bytes = stream.ReadBuffer(static_cast<std::uint64_t>(stream.BytesLeft()));
    QString text = DecodeText({reinterpret_cast<const char *>(bytes.Data()), bytes.Size()});
    // Pairs go first; otherwise "\r\n" would become two line ends and add an empty node.
    text.replace("\r\n", "\n").replace('\r', '\n');
    // The last line end closes a line and starts no new one, so just one is dropped.
    if (text.endsWith('\n'))
        text.chop(1);
    // The old nodes go only after the stream has been read and decoded, so a failing read leaves
    // them in place.
    Clear();
    if (text.isEmpty())
        return;
    BeginUpdate();
    // The deleter runs even for a null pointer, so updates are switched on again when a bad line
    // raises.
    const std::shared_ptr<void> update(nullptr, [this](void *) { EndUpdate(); });
    std::vector<TkivTreeNode *> path; // the last node on each level
    for (const QString &line : text.split('\n')) {
        auto [level, name] = ParseLine(line);
        // The first line becomes a root however far it is indented.
        if (path.empty())
            level = 0;
        // A line may go one level deeper than the one before. After levels 0 and 1 the path holds
        // two nodes, so level 2 is accepted and 3 raises.
        if (level > static_cast<int>(path.size()))
            RaiseTreeError(
                QStringLiteral("Invalid level (%1) for item \"%2\"").arg(QString::number(level), name));
        // Leaves just the ancestors: with levels 0, 1 and 2 in the path, a line of level 1 keeps
        // the root, which becomes its parent.
        path.resize(static_cast<std::size_t>(level));
        path.push_back(AddChild(path.empty() ? nullptr : path.back(), name));
    }
}

void TkivTreeView::SaveToFile(const QString &fileName) const
{
    // The text is complete in memory before the file is touched.
    TMemoryStream text;
    SaveToStream(text);
    SaveSmallFile(fileName, text.Bytes());
}

void TkivTreeView::SaveToStream(TByteStream &stream) const
{
    for (const TkivTreeNode *node = GetFirstNode(); node; node = node->GetNext()) {
        const std::string line = ToAnsi(LineOf(*node) + "\r\n");
        stream.Write(line.data(), line.size());
    }
}

// GetNode walks from the first node and raises for a bad index, so reading all lines this way
// takes quadratic time.
QString TkivTreeView::GetLine(int index) const
{
    return LineOf(*GetNode(index));
}

// Returns the index of the new node, which equals the old count because it becomes the last one.
// The mark for the end of a file adds nothing.
int TkivTreeView::AddLine(const QString &line)
{
    const int count = Count();
    if (line == EndOfFileMark)
        return count;
    const auto [level, text] = ParseLine(line);
    TkivTreeNode *parent = count == 0 ? nullptr : GetNode(count - 1);
    const int deepest = parent ? parent->Level() + 1 : 0;
    if (level > deepest)
        RaiseTreeError("Invalid item level assignment");
    // Climbs from the last node to the parent. If that node has level 2, deepest is 3, and a line
    // of level 1 climbs twice, to the node of level 0.
    for (int i = deepest; i > level; --i)
        parent = parent->Parent();
    AddChild(parent, text);
    return count;
}

// A 32-bit count of roots, then each node followed by its children: a 32-bit size and
// so many bytes, little-endian.
namespace {

// Six 32-bit numbers and the byte with the text's length; a text of three bytes makes a record of
// 28.
constexpr int kNodeSize = 25; // without the text
constexpr int kMaxTextSize = 255;
constexpr std::size_t kMaxDepth = 1000;

} // namespace

void TkivTreeView::WriteNodes(TByteStream &stream) const
{
    WriteValue<std::int32_t>(stream, topLevelItemCount());
    for (const TkivTreeNode *node = GetFirstNode(); node; node = node->GetNext()) {
        const std::string text = ToAnsi(node->Text().left(kMaxTextSize));
        WriteValue<std::int32_t>(stream, kNodeSize + static_cast<int>(text.size()));
        // The fifth number was an address once.
        for (const int value :
             {node->ImageIndex, node->SelectedIndex, node->StateIndex, node->OverlayIndex, 0, node->Count()})
            WriteValue<std::int32_t>(stream, value);
        const auto length = static_cast<std::uint8_t>(text.size());
        stream.Write(&length, 1);
        stream.Write(text.data(), text.size());
    }
}

void TkivTreeView::ReadNodes(TByteStream &stream)
{
    Clear();
    BeginUpdate();
    const std::shared_ptr<void> update(nullptr, [this](void *) { EndUpdate(); });
    struct TOpenNode {
        TkivTreeNode *Node;
        int ChildrenLeft;
    };
    // The bottom entry has no node and counts the roots. Each entry above it is a node whose
    // children are still being read.
    std::vector<TOpenNode> path{{nullptr, ReadValue<std::int32_t>(stream)}};
    while (!path.empty()) {
        // A node is reported once its last child has been read, so children are reported before
        // their parent.
        if (path.back().ChildrenLeft-- <= 0) {
            if (path.back().Node)
                Fire(OnAddition, path.back().Node);
            path.pop_back();
            continue;
        }
        const int size = ReadValue<std::int32_t>(stream);
        // The tree owns the node as soon as it is placed, so an error further on in the record
        // leaks nothing.
        TkivTreeNode *node = CreateNode().release();
        Place(node, path.back().Node, naAddChild);
        node->setFlags(node->flags() | Qt::ItemIsEditable);
        for (int *value : {&node->ImageIndex, &node->SelectedIndex, &node->StateIndex, &node->OverlayIndex})
            *value = ReadValue<std::int32_t>(stream);
        ReadValue<std::int32_t>(stream);
        const int children = ReadValue<std::int32_t>(stream);
        std::uint8_t length = 0;
        stream.ReadExactly(&length, 1);
        // The size must agree with the length byte before the text is read. The path includes the
        // entry for the roots, so the deepest level allowed is 999.
        if (size != kNodeSize + length || children < 0 || path.size() > kMaxDepth)
            RaiseTreeError("Stream read error");
        std::string text(length, '\0');
        stream.ReadExactly(text.data(), text.size());
        node->setText(0, FromAnsi(text));
        path.push_back({node, children});
    }
}
