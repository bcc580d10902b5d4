/*
 * Gives the wording for a file's headers and for what moving a file to a tier entails.
 */
import type { FileHeader, Tier } from "../../../backend/azure-storage/properties/propertiesPort.ts";

/**
 * Record demands a name for each FileHeader, so a header added to that type without a name here
 * fails type checking.
 */
export const headerNames: Record<FileHeader, string> = {
    contentType: "Content type",
    contentEncoding: "Encoding",
    contentLanguage: "Language",
    contentDisposition: "Disposition",
    cacheControl: "Cache control",
};

/** What the user should know before moving a file to this tier. */
export const tiers: Record<Tier, string | undefined> = {
    Hot: undefined,
    Cool: "Meant for 30 days or more. Files deleted or moved earlier are billed for 30 days.",
    Cold: "Meant for 90 days or more. Files deleted or moved earlier are billed for 90 days.",
    Archive: "Files in the archive can't be read, and moving them out takes hours. Files deleted or moved earlier are billed for 180 days.",
};
