/*
 * Decides whether an Azure disk or snapshot can be copied, and derives the new disk's settings,
 * its request body and the lines for the user. copyRefusal is the gate and has to come first,
 * since the other functions reject nothing: copyCreateOptions replaces or drops the values it
 * can't carry over. Its result feeds both copyDiskBody and copyPreservationLines. copyApprovalOf
 * gets the protections from copyCreateOptions too, so an approval and a request for the same
 * source follow the same rules. No state is kept here, and the request is only built, not sent.
 */
import { azureDiskResourceId, type AzureDiskReference } from "./diskReference.ts";
import { storageError, type StorageError, type StorageErrorCategory } from "./azure-storage/storageErrors.ts";

/** A disk or snapshot, with Azure's own names for its properties. */
export interface DiskCopySource {
    ref: AzureDiskReference;
    /**
     * A missing or empty location leads to a refusal.
     */
    location?: string;
    networkAccessPolicy?: string;
    publicNetworkAccess?: string;
    /**
     * Either property can show that the customer manages the key, so copyRefusal looks at both.
     */
    encryption?: { diskEncryptionSet?: string; type?: string };
    securityType?: string;
    state?: string;
    /** The progress of a snapshot that is still being copied. */
    completionPercent?: number;
    osType?: string;
    hyperVGeneration?: string;
    architecture?: string;
    /**
     * Only the exact value "AzureActiveDirectory" counts as Entra access; anything else, or
     * nothing, means that it isn't required.
     */
    dataAccessAuthMode?: string;
    uniqueId?: string;
}

/**
 * These three lists serve twice: `carried` compares values with them at run time, and the types in
 * DiskCopyOptions are derived from them. The comparison is exact, so "windows" or "X64" is
 * dropped.
 */
const osTypes = ["Windows", "Linux"] as const;
const hyperVGenerations = ["V1", "V2"] as const;
const architectures = ["x64", "Arm64"] as const;

export interface DiskProtections {
    /** Whether data access requires Microsoft Entra. */
    entraDataAccess: boolean;
    /**
     * "AllowPrivate" has no place here, because copyRefusal turns such a source away.
     */
    networkAccessPolicy: "AllowAll" | "DenyAll";
    publicNetworkAccess: "Enabled" | "Disabled";
}

/** The settings of the new disk. */
export interface DiskCopyOptions extends DiskProtections {
    /**
     * Empty if the source has no location, a case that copyRefusal reports.
     */
    location: string;
    sku: string;
    zone?: string;
    osType?: (typeof osTypes)[number];
    hyperVGeneration?: (typeof hyperVGenerations)[number];
    architecture?: (typeof architectures)[number];
    /**
     * Given separately from the source's properties; copyDiskBody builds the source's resource id
     * from it.
     */
    copyFrom: AzureDiskReference;
}

/** What the user has approved: this source, with these protections. */
export interface DiskCopyApproval {
    /**
     * Absent if Azure gave no id. A disk that is deleted and created again under the same name
     * gets another one, which the name alone wouldn't show.
     */
    sourceUniqueId?: string;
    protections: DiskProtections;
}

/** The tag of a disk created by a copy. Its value is the id of the transfer job. */
export const CREATION_TAG = "transfer-job";

const refuse = (category: StorageErrorCategory, code: string, message: string): StorageError => storageError(category, message, { code });

/** Returns why the source can't be copied, or undefined if it can. */
export function copyRefusal(source: DiskCopySource, { crossRegion = false }: { crossRegion?: boolean } = {}): StorageError | undefined {
    // The first rule that applies decides what the user reads, so the order of the checks matters.
    // Obstacles that waiting can't remove, such as the kind of encryption, come before a running
    // copy or upload; otherwise the user would wait and then be refused anyway. The rules for
    // another region come last.
    const { ref, networkAccessPolicy, encryption, securityType, completionPercent, state } = source;
    const subject = `${ref.kind === "disk" ? "disk" : "snapshot"} ${ref.resourceGroup}/${ref.name}`;

    if (networkAccessPolicy === "AllowPrivate") {
        return refuse(
            "unsupported",
            "CopyAllowPrivate",
            `The ${subject} is reachable only through a private endpoint (AllowPrivate); copying it is not supported in this release.`,
        );
    }
    // An encryption set is enough by itself. Otherwise the type is searched in lower case:
    // "EncryptionAtRestWithPlatformAndCustomerKeys" contains "customerkey" and is refused, while
    // "EncryptionAtRestWithPlatformKey" passes.
    if (encryption?.diskEncryptionSet || encryption?.type?.toLowerCase().includes("customerkey")) {
        return refuse(
            "unsupported",
            "CopyCustomerKey",
            `The ${subject} is encrypted with a customer-managed key; copying it is not supported in this release.`,
        );
    }
    // A missing or empty security type counts as standard.
    if (securityType && securityType !== "Standard") {
        return refuse(
            "unsupported",
            "CopySecurityType",
            `The ${subject} has the security type ${securityType}; copying it is not supported in this release.`,
        );
    }
    // Compared with undefined explicitly, because 0 is a real progress and must be refused. A
    // snapshot without a progress counts as finished, and a disk's progress is ignored.
    if (ref.kind === "snapshot" && completionPercent !== undefined && completionPercent < 100) {
        return refuse(
            "conflict",
            "SnapshotCopying",
            `The ${subject} is still copying (${Math.floor(completionPercent)} %); copy it once that finishes.`,
        );
    }
    if (state === "ReadyToUpload" || state === "ActiveUpload") {
        return refuse("conflict", "DiskUploading", `The ${subject} is still being uploaded; copy it once the upload is finished.`);
    }
    // An empty text counts as missing too. Without this check, copyCreateOptions would give the
    // new disk an empty location.
    if (!source.location) {
        return refuse("unknown", "SourceLocationUnknown", `Azure did not say where the ${subject} is.`);
    }
    // Within the region, neither this policy nor disabled public access prevents a copy; the new
    // disk takes both over. If a source has both and goes abroad, this reason is the one reported.
    if (crossRegion && networkAccessPolicy === "DenyAll") {
        return refuse(
            "unsupported",
            "CopyDenyAllCrossRegion",
            `The ${subject} denies all network access (DenyAll), so it cannot be copied to another region; copy it within its region instead.`,
        );
    }
    if (crossRegion && source.publicNetworkAccess === "Disabled") {
        return refuse(
            "unsupported",
            "CopyPublicAccessCrossRegion",
            `Public network access to the ${subject} is disabled, so it cannot be copied to another region; copy it within its region instead.`,
        );
    }
    return undefined;
}

/** Returns the value under its name if Azure accepts it for a new disk, and otherwise an empty object. */
function carried<Name extends string, Value extends string>(
    name: Name,
    value: string | undefined,
    allowed: readonly Value[],
): { [key in Name]?: Value } {
    // Returns the element of the list rather than the given text, so that the result has the
    // narrow type without a check of its own.
    const known = allowed.find((one) => one === value);
    // An empty object adds no key when it is spread, not even one that is undefined. The cast is
    // needed because TypeScript widens a computed key of a generic type to any string.
    return (known === undefined ? {} : { [name]: known }) as { [key in Name]?: Value };
}

/**
 * Derives the new disk's settings from a source that copyRefusal has accepted. Optional settings
 * with a missing or unknown value are left out, but the protections always get one: unless the
 * source says exactly "DenyAll" or "Disabled", the result is "AllowAll" or "Enabled".
 */
export function copyCreateOptions(
    source: DiskCopySource,
    { sku, zone }: { sku: string; zone?: string },
    copyFrom: AzureDiskReference,
): DiskCopyOptions {
    return {
        location: source.location ?? "",
        sku,
        ...(zone && { zone }),
        ...carried("osType", source.osType, osTypes),
        ...carried("hyperVGeneration", source.hyperVGeneration, hyperVGenerations),
        ...carried("architecture", source.architecture, architectures),
        entraDataAccess: source.dataAccessAuthMode === "AzureActiveDirectory",
        networkAccessPolicy: source.networkAccessPolicy === "DenyAll" ? "DenyAll" : "AllowAll",
        publicNetworkAccess: source.publicNetworkAccess === "Disabled" ? "Disabled" : "Enabled",
        copyFrom,
    };
}

/**
 * Takes the protections from copyCreateOptions instead of reading the source again, so that the
 * two can't drift apart. The SKU and the empty subscription only fill required parameters and
 * don't reach the result.
 */
export function copyApprovalOf(source: DiskCopySource): DiskCopyApproval {
    // The protections depend on neither the SKU nor the subscription.
    const { entraDataAccess, networkAccessPolicy, publicNetworkAccess } = copyCreateOptions(
        source,
        { sku: "Standard_LRS" },
        { ...source.ref, subscriptionId: "" },
    );
    return {
        ...(source.uniqueId && { sourceUniqueId: source.uniqueId }),
        protections: { entraDataAccess, networkAccessPolicy, publicNetworkAccess },
    };
}

/** Returns the request body with which Azure Resource Manager creates the new disk. */
export function copyDiskBody(options: DiskCopyOptions, transferJobId: string) {
    const {
        location,
        sku,
        zone,
        osType,
        hyperVGeneration,
        architecture,
        entraDataAccess,
        networkAccessPolicy,
        publicNetworkAccess,
        copyFrom,
    } = options;
    // Settings that are undefined leave no key in the body. The two network settings are always
    // written out, so the request doesn't depend on Azure's defaults for them.
    return {
        location,
        sku: { name: sku },
        ...(zone && { zones: [zone] }),
        tags: { [CREATION_TAG]: transferJobId },
        properties: {
            creationData: { createOption: "Copy", sourceResourceId: azureDiskResourceId(copyFrom) },
            ...(osType && { osType }),
            ...(hyperVGeneration && { hyperVGeneration }),
            ...(architecture && { supportedCapabilities: { architecture } }),
            ...(entraDataAccess && { dataAccessAuthMode: "AzureActiveDirectory" }),
            networkAccessPolicy,
            publicNetworkAccess,
        },
    };
}

/** Returns what the user is told about the copy, one line each. */
export function copyPreservationLines({ entraDataAccess, networkAccessPolicy, publicNetworkAccess }: DiskProtections): string[] {
    // The first and last lines are fixed, and each protection in force adds one between them,
    // which makes two to five. An open setting isn't mentioned.
    return [
        "OS type, Hyper-V generation and architecture are copied from the source.",
        ...(entraDataAccess ? ["The copy keeps Microsoft Entra data access (Entra-secured)."] : []),
        ...(networkAccessPolicy === "DenyAll" ? ["The copy keeps network access policy DenyAll."] : []),
        ...(publicNetworkAccess === "Disabled" ? ["The copy keeps public network access disabled."] : []),
        "Tags, performance tier and bursting are not copied.",
    ];
}
