import { azureDiskResourceId, type AzureDiskReference } from "./diskReference.ts";
import { storageError, type StorageError, type StorageErrorCategory } from "./azure-storage/storageErrors.ts";

/** A disk or snapshot as Azure describes it, in Azure's own words. */
export interface DiskCopySource {
    ref: AzureDiskReference;
    location?: string;
    networkAccessPolicy?: string;
    publicNetworkAccess?: string;
    encryption?: { diskEncryptionSet?: string; type?: string };
    securityType?: string;
    state?: string;
    /** How far a snapshot has been copied. */
    completionPercent?: number;
    osType?: string;
    hyperVGeneration?: string;
    architecture?: string;
    dataAccessAuthMode?: string;
    uniqueId?: string;
}

const osTypes = ["Windows", "Linux"] as const;
const hyperVGenerations = ["V1", "V2"] as const;
const architectures = ["x64", "Arm64"] as const;

export interface DiskProtections {
    /** Data access needs Microsoft Entra. */
    entraDataAccess: boolean;
    networkAccessPolicy: "AllowAll" | "DenyAll";
    publicNetworkAccess: "Enabled" | "Disabled";
}

/** The settings of the new disk. */
export interface DiskCopyOptions extends DiskProtections {
    location: string;
    sku: string;
    zone?: string;
    osType?: (typeof osTypes)[number];
    hyperVGeneration?: (typeof hyperVGenerations)[number];
    architecture?: (typeof architectures)[number];
    copyFrom: AzureDiskReference;
}

/** What was approved: this source, with these protections. */
export interface DiskCopyApproval {
    sourceUniqueId?: string;
    protections: DiskProtections;
}

/** Marks a disk made by a copy; the value is the id of the transfer job. */
export const CREATION_TAG = "transfer-job";

const refuse = (category: StorageErrorCategory, code: string, message: string): StorageError => storageError(category, message, { code });

/** Why the source must not be copied, or nothing when it may. */
export function copyRefusal(source: DiskCopySource, { crossRegion = false }: { crossRegion?: boolean } = {}): StorageError | undefined {
    const { ref, networkAccessPolicy, encryption, securityType, completionPercent, state } = source;
    const subject = `${ref.kind === "disk" ? "disk" : "snapshot"} ${ref.resourceGroup}/${ref.name}`;

    if (networkAccessPolicy === "AllowPrivate") {
        return refuse(
            "unsupported",
            "CopyAllowPrivate",
            `The ${subject} is reachable only through a private endpoint (AllowPrivate); copying it is not supported in this release.`,
        );
    }
    if (encryption?.diskEncryptionSet || encryption?.type?.toLowerCase().includes("customerkey")) {
        return refuse(
            "unsupported",
            "CopyCustomerKey",
            `The ${subject} is encrypted with a customer-managed key; copying it is not supported in this release.`,
        );
    }
    if (securityType && securityType !== "Standard") {
        return refuse(
            "unsupported",
            "CopySecurityType",
            `The ${subject} has the security type ${securityType}; copying it is not supported in this release.`,
        );
    }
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
    if (!source.location) {
        return refuse("unknown", "SourceLocationUnknown", `Azure did not say where the ${subject} is.`);
    }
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

/** The value under its name when it is one of those that Azure takes back, else nothing. */
function carried<Name extends string, Value extends string>(
    name: Name,
    value: string | undefined,
    allowed: readonly Value[],
): { [key in Name]?: Value } {
    const known = allowed.find((one) => one === value);
    return (known === undefined ? {} : { [name]: known }) as { [key in Name]?: Value };
}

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

/** The request body with which Azure Resource Manager makes the new disk. */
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

/** What the user is told of the copy, a line each. */
export function copyPreservationLines({ entraDataAccess, networkAccessPolicy, publicNetworkAccess }: DiskProtections): string[] {
    return [
        "OS type, Hyper-V generation and architecture are copied from the source.",
        ...(entraDataAccess ? ["The copy keeps Microsoft Entra data access (Entra-secured)."] : []),
        ...(networkAccessPolicy === "DenyAll" ? ["The copy keeps network access policy DenyAll."] : []),
        ...(publicNetworkAccess === "Disabled" ? ["The copy keeps public network access disabled."] : []),
        "Tags, performance tier and bursting are not copied.",
    ];
}
