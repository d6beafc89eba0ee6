/*
 * Turns requests for the photo stream into deeds or model changes and leaves storing and running
 * them to MSEngine. Additions, removals and clearing are queued, while dequeueing alters the model
 * after the running errand is given up.
 */
#include "platform/glimvar/MSGlimvarDaemon.h"

namespace glimvar {

Result<void> MSGlimvarDaemon::enqueueAssetCollections(std::vector<Item> collections, const std::string& personID) {
    std::vector<Deed> deeds;
    for (Item& collection : collections) {
        // The kind and the empty album are forced, because newItem() copies both from the caller.
        collection.kind = Item::Kind::collection;
        collection.albumGUID.clear();
        deeds.push_back({Deed::Verb::add, std::move(collection)});
    }
    return enqueue(personID, std::move(deeds));
}

Result<void> MSGlimvarDaemon::dequeueAssetCollectionWithGUIDs(const std::vector<std::string>& GUIDs,
                                                              const std::string& personID) {
    return changeAndResume(personID, [&](const Model& model) { return model.dequeue(GUIDs); });
}

void MSGlimvarDaemon::deleteAssetCollections(const std::vector<Item>& collections, const std::string& personID) {
    std::vector<Deed> deeds;
    // Only the GUID is kept. One improper GUID refuses the whole list, which is logged but not
    // reported.
    for (const Item& collection : collections) deeds.push_back({Deed::Verb::remove, {.GUID = collection.GUID}});
    (void)enqueue(personID, std::move(deeds));
}

void MSGlimvarDaemon::resetServer(const std::string& personID) { (void)enqueue(personID, {{Deed::Verb::clearStream}}); }

}  // namespace glimvar
