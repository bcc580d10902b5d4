import type { Channels, Lasting } from "../../desktop/requests.ts";

/** The id of the connection to the small database that comes with the program. */
export const sampleShopId = "sample-shop";

export interface SampleShopRequests {
    /** Whether no connection had ever been saved when the program started. */
    isFirstStart: () => boolean;
    /** Restores the sample's database to its original state, and its connection if that was removed. */
    renew: () => Lasting<never>;
}

export const SAMPLE_SHOP_CHANNELS = {
    isFirstStart: "sampleShop:isFirstStart",
    renew: "sampleShop:renew",
} as const satisfies Channels<SampleShopRequests>;
