#pragma once

#include "network/schema/schema_text.h"

#include <QHash>
#include <QStringList>

#include <memory>
#include <vector>

// What the schema knows by a name.
struct TBrlNode {
    explicit TBrlNode(QString name) : Name(std::move(name)) {}
    TBrlNode(const TBrlNode &) = delete;
    TBrlNode &operator=(const TBrlNode &) = delete;

    const QString Name;
};

// Owns nodes of different names, in the order in which they were added.
template <class TItem>
class TBrlCollect {
public:
    // The node that bears the name from now on: a later one of the same name is dropped.
    TItem *Add(std::unique_ptr<TItem> item)
    {
        TItem *&known = FByName[item->Name];
        if (!known) {
            known = item.get();
            FItems.push_back(std::move(item));
        }
        return known;
    }

    void Clear()
    {
        FByName.clear();
        FItems.clear();
    }

    int Count() const { return static_cast<int>(FItems.size()); }
    TItem *GetItem(int index) const { return FItems.at(static_cast<std::size_t>(index)).get(); }
    TItem *GetByName(const QString &name) const { return FByName.value(name); }
    auto begin() const { return FItems.begin(); }
    auto end() const { return FItems.end(); }

    QStringList GetNames() const
    {
        QStringList names;
        for (const auto &item : FItems)
            names.append(item->Name);
        return names;
    }

    QStringList GetForProfile(const QString &profile) const
    {
        QStringList names;
        for (const auto &item : FItems) {
            if (item->IsForProfile(profile))
                names.append(item->Name);
        }
        return names;
    }

    QString GetText(const QString &pre) const { return JoinTexts(*this, {}, pre); }

private:
    std::vector<std::unique_ptr<TItem>> FItems;
    QHash<QString, TItem *> FByName;
};
