import type { ManagementClient, Operation } from "../azure-environments/managementClient.ts";
import { storageError, StorageRefusal, type StorageError } from "../azure-storage/storageErrors.ts";
import { CREATION_TAG, type DiskCopySource } from "../copyPolicy.ts";
import { azureDiskResourceId, type AzureDiskReference } from "../diskReference.ts";

/** A managed disk or a snapshot. */
export interface Disk extends DiskCopySource {
    /** In bytes. */
    size: number;
    sku?: string;
    zone?: string;
    /** The names of the machines that it is attached to. */
    usedBy: string[];
    /** A snapshot that contains only the changes since the previous one. */
    isIncremental?: boolean;
    /** The id of the transfer that created it. */
    job?: string;
    /** "Succeeded" when the service has completed the last request for it. */
    provisioningState?: string;
    /** Why the service stopped copying it from another region. */
    copyFailure?: string;
}

export interface Subscription {
    id: string;
    name: string;
}

export interface Region {
    /** "westeurope" */
    name: string;
    /** "West Europe" */
    title: string;
}

/** The operations of Azure's management that we need for disks. */
export interface DiskPort {
    subscriptions(signal: AbortSignal): Promise<Subscription[]>;
    regions(subscription: string, signal: AbortSignal): Promise<Region[]>;
    /** The names of a subscription's resource groups. */
    groups(subscription: string, signal: AbortSignal): Promise<string[]>;
    list(subscription: string, signal: AbortSignal): AsyncGenerator<Disk[]>;
    /** Returns nothing if it doesn't exist. */
    read(ref: AzureDiskReference, signal?: AbortSignal): Promise<Disk | undefined>;
    /** The body is sent to the service unchanged. */
    create(ref: AzureDiskReference, body: object, signal: AbortSignal): Promise<void>;
    remove(ref: AzureDiskReference): Promise<void>;
    /** Returns a signed address of the disk's content, which is as good as a password. */
    grant(ref: AzureDiskReference, access: "Read" | "Write", signal: AbortSignal): Promise<string>;
    /** Ends all access that was granted. This also completes an upload. */
    revoke(ref: AzureDiskReference): Promise<void>;
}

interface DiskResource {
    id: string;
    name: string;
    location?: string;
    sku?: { name?: string };
    zones?: string[];
    tags?: Record<string, string>;
    managedBy?: string;
    managedByExtended?: string[];
    properties: {
        diskSizeBytes?: number;
        diskSizeGB?: number;
        diskState?: string;
        provisioningState?: string;
        completionPercent?: number;
        copyCompletionError?: { errorMessage?: string };
        incremental?: boolean;
        networkAccessPolicy?: string;
        publicNetworkAccess?: string;
        encryption?: { type?: string; diskEncryptionSetId?: string };
        securityProfile?: { securityType?: string };
        osType?: string;
        hyperVGeneration?: string;
        supportedCapabilities?: { architecture?: string };
        dataAccessAuthMode?: string;
        uniqueId?: string;
    };
}

const diskVersion = "2025-01-02";
const subscriptionVersion = "2022-12-01";
const groupVersion = "2021-04-01";

/** How long (in s) the service grants access if nobody revokes it. */
const accessTime = 24 * 60 * 60;

const lastPart = (resource: string): string => resource.slice(resource.lastIndexOf("/") + 1);

function refOf(id: string): AzureDiskReference {
    // The service writes the names of types in varying letter case.
    const [, subscriptionId = "", resourceGroup = "", type, name = ""] =
        /^\/subscriptions\/([^/]+)\/resourceGroups\/([^/]+)\/providers\/Microsoft\.Compute\/(disks|snapshots)\/([^/]+)$/i.exec(id) ?? [];
    return { kind: type?.toLowerCase() === "snapshots" ? "snapshot" : "disk", subscriptionId, resourceGroup, name };
}

function diskOf({ id, location, sku, zones, tags, managedBy, managedByExtended, properties }: DiskResource): Disk {
    const { encryption, diskSizeBytes, diskSizeGB = 0 } = properties;
    const machines = new Set([...(managedBy ? [managedBy] : []), ...(managedByExtended ?? [])]);
    return {
        ref: refOf(id),
        location,
        size: diskSizeBytes ?? diskSizeGB * 1024 ** 3,
        sku: sku?.name,
        zone: zones?.[0],
        usedBy: [...machines].map(lastPart),
        isIncremental: properties.incremental,
        job: tags?.[CREATION_TAG],
        provisioningState: properties.provisioningState,
        copyFailure: properties.copyCompletionError?.errorMessage,
        state: properties.diskState,
        completionPercent: properties.completionPercent,
        networkAccessPolicy: properties.networkAccessPolicy,
        publicNetworkAccess: properties.publicNetworkAccess,
        encryption: encryption && { type: encryption.type, diskEncryptionSet: encryption.diskEncryptionSetId },
        securityType: properties.securityProfile?.securityType,
        osType: properties.osType,
        hyperVGeneration: properties.hyperVGeneration,
        architecture: properties.supportedCapabilities?.architecture,
        dataAccessAuthMode: properties.dataAccessAuthMode,
        uniqueId: properties.uniqueId,
    };
}

async function all<Item>(pages: AsyncIterable<Item[]>): Promise<Item[]> {
    const items: Item[] = [];
    for await (const page of pages) {
        items.push(...page);
    }
    return items;
}

/** Waits for the end of an operation. */
async function end<Answer>(work: Operation<Answer>, abortSignal?: AbortSignal): Promise<Answer> {
    try {
        return await work.pollUntilDone({ abortSignal });
    } catch (error) {
        // If an operation fails, the package puts the code and the message into one text.
        const [, code, words] = /^The long-running operation has failed\. (\w+)\. (.*)$/s.exec((error as Error).message) ?? [];
        throw code ? new StorageRefusal(storageError("conflict", `Azure refused this. It says: ${words}`, { code })) : error;
    }
}

export function createArmDiskPort(management: ManagementClient): DiskPort {
    return {
        async subscriptions(signal) {
            type Found = { subscriptionId: string; displayName: string };
            const found = await all(management.list<Found>("/subscriptions", subscriptionVersion, signal));
            return found.map(({ subscriptionId, displayName }) => ({ id: subscriptionId, name: displayName }));
        },
        async regions(subscription, signal) {
            type Found = { name: string; displayName: string; metadata?: { regionType?: string } };
            const found = await all(management.list<Found>(`/subscriptions/${subscription}/locations`, subscriptionVersion, signal));
            return found
                .filter(({ metadata }) => metadata?.regionType !== "Logical")
                .map(({ name, displayName }) => ({ name, title: displayName }))
                .toSorted((one, other) => one.title.localeCompare(other.title));
        },
        async groups(subscription, signal) {
            const path = `/subscriptions/${subscription}/resourcegroups`;
            const found = await all(management.list<{ name: string }>(path, groupVersion, signal));
            return found.map(({ name }) => name).toSorted((one, other) => one.localeCompare(other));
        },
        async *list(subscription, signal) {
            for (const type of ["disks", "snapshots"]) {
                const path = `/subscriptions/${subscription}/providers/Microsoft.Compute/${type}`;
                for await (const page of management.list<DiskResource>(path, diskVersion, signal)) {
                    yield page.map(diskOf);
                }
            }
        },
        async read(ref, signal) {
            try {
                return diskOf(await management.get<DiskResource>(azureDiskResourceId(ref), diskVersion, signal));
            } catch (error) {
                if ((error as { statusCode?: number }).statusCode === 404) {
                    return undefined;
                }
                throw error;
            }
        },
        async create(ref, body, abortSignal) {
            await end(management.start("put", azureDiskResourceId(ref), diskVersion, body), abortSignal);
        },
        async remove(ref) {
            await end(management.start("delete", azureDiskResourceId(ref), diskVersion));
        },
        async grant(ref, access, abortSignal) {
            const body = { access, durationInSeconds: accessTime };
            const path = `${azureDiskResourceId(ref)}/beginGetAccess`;
            return (await end(management.start<{ accessSAS: string }>("post", path, diskVersion, body), abortSignal)).accessSAS;
        },
        async revoke(ref) {
            await end(management.start("post", `${azureDiskResourceId(ref)}/endGetAccess`, diskVersion));
        },
    };
}

/** The resource group in which a copy needs rights, and in which its temporary snapshots are created. */
export const diskCopySourceScopeOf = ({
    subscriptionId,
    resourceGroup,
}: AzureDiskReference): Pick<AzureDiskReference, "subscriptionId" | "resourceGroup"> => ({ subscriptionId, resourceGroup });

/** "disk shop/ledger-data" */
export const subjectOf = ({ kind, resourceGroup, name }: AzureDiskReference): string => `${kind} ${resourceGroup}/${name}`;

/** The reason why the content can't be read by a signed address, if only signed-in users may read it. */
export function entraDiskDataRefusal({ ref, dataAccessAuthMode }: DiskCopySource): StorageError | undefined {
    return dataAccessAuthMode === "AzureActiveDirectory"
        ? storageError(
              "unsupported",
              `The ${subjectOf(ref)} only allows users who sign in with Microsoft Entra to read its data, which Pelquin can't do for disks yet. Copy it within Azure instead.`,
              { code: "EntraDiskData" },
          )
        : undefined;
}
