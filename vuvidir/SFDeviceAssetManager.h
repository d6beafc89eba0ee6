#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/values/Files.h"
#include "vuvidir/Queues.h"

// Which product, in which colour.
class SFDeviceAssetQuery {
public:
    static SFDeviceAssetQuery withPhoneProductType(std::string_view productType, std::string_view colorHousing,
                                                   std::string_view colorCoverGlass);
    static SFDeviceAssetQuery withWatchProductType(std::string_view productType,
                                                   std::string_view marketingProductNumber,
                                                   std::string_view enclosureMaterial);
    static SFDeviceAssetQuery withBluetoothProductIdentifier(std::uint32_t productIdentifier, std::uint32_t color,
                                                             bool engagement = false);
    static SFDeviceAssetQuery withRoomelColor(std::uint32_t color);

    // The product's folder and the colour's in it: "accessory-6012" and "3", "Roomel" and "1", "watch-Watch4,2" and
    // the material, "phone-Phone11,2" and housing-glass. Each is safe as a file's name.
    const std::string& product() const { return product_; }
    const std::string& color() const { return color_; }

    std::string stringIdentifier() const;  // equal for equal queries, and safe as a file's name too
    std::string description() const { return stringIdentifier(); }
    auto operator<=>(const SFDeviceAssetQuery&) const = default;

private:
    SFDeviceAssetQuery(std::string_view product, std::string_view color, std::string_view variant = {});

    std::string product_, color_, variant_;
};

// A folder of pictures and films.
struct SFDeviceAssetBundle {
    Path path;

    std::optional<Path> pathForResource(std::string_view name) const;  // as findResource()
};

struct SFDeviceAssetRequestConfiguration {
    // Without an error there is a bundle. `productName` is the query's product.
    std::function<void(std::optional<SFDeviceAssetBundle> bundle, std::string productName, bool isFallback,
                       Error error)>
        queryResultHandler;
    Duration timeout = forever;  // never reached, since nothing is downloaded
};

// Finds the bundles that are shipped in resources/assets/PRODUCT/COLOUR; a colour that has none gets the product's
// folder "fallback". The fact `assets` plays the ways in which a download goes wrong. Results come on its queue, also
// after the manager has gone; its functions are for any queue.
class SFDeviceAssetManager {
public:
    explicit SFDeviceAssetManager(std::shared_ptr<Queue> queue = SFMainQueue());
    SFDeviceAssetManager(std::shared_ptr<Queue> queue, Path assetsFolder);

    // Notes the query in the device's Library/DeviceAssets, as a download would leave its files there.
    void getAssetBundleForDeviceQuery(const SFDeviceAssetQuery& query,
                                      SFDeviceAssetRequestConfiguration configuration) const;
    void purgeAssetsMatchingQuery(const SFDeviceAssetQuery& query) const;

    std::string networkStatus() const;

private:
    const std::shared_ptr<Queue> queue_;
    const Path assetsFolder_;
};
