import type { FileHeader, Tier } from "../../../backend/azure-storage/properties/propertiesPort.ts";

export const headerNames: Record<FileHeader, string> = {
    contentType: "Content type",
    contentEncoding: "Encoding",
    contentLanguage: "Language",
    contentDisposition: "Disposition",
    cacheControl: "Cache control",
};

/** What should be known before a file goes there. */
export const tiers: Record<Tier, string | undefined> = {
    Hot: undefined,
    Cool: "Meant for 30 days or more: whatever leaves earlier is billed for 30 days.",
    Cold: "Meant for 90 days or more: whatever leaves earlier is billed for 90 days.",
    Archive: "In the archive nothing can be read, and taking it out takes hours. What leaves before 180 days is billed for them.",
};
