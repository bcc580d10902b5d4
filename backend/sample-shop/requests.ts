import type { Channels, Lasting } from "../../desktop/requests.ts";

/** The id of the connection to the small database that comes with the program. */
export const sampleShopId = "sample-shop";

export interface SampleShopRequests {
    /** Whether no connection had ever been saved when the program started. */
    isFirstStart: () => boolean;
    /** Makes the sample's database as it was in the beginning, and its connection if that was removed. */
    renew: () => Lasting<never>;
}

export const SAMPLE_SHOP_CHANNELS = {
    isFirstStart: "sampleShop:isFirstStart",
    renew: "sampleShop:renew",
} as const satisfies Channels<SampleShopRequests>;
