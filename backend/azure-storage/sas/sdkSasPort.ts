import type { SASProtocol, StorageSharedKeyCredential, UserDelegationKey } from "@azure/storage-blob";
import { endpointOf, type StorageService } from "../accounts/storageAccount.ts";
import type { StorageClients } from "../storageClients.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { checkPath } from "../storageItems.ts";
import type { SasPort, SasTarget, SasTerms } from "./sasPort.ts";
import { targetKind, type SasTargetKind } from "./sasRules.ts";

/** The services don't accept the newer version that the clients would use. */
const version = "2025-11-05";

/** The account's key, or a key that the service has issued for a sign-in, with the account's name. */
type Signer = [StorageSharedKeyCredential] | [UserDelegationKey, string];

/** The signing functions of the clients. Each of them has separate types for the two signers. */
type Sign<Values> = (values: Values, ...signer: Signer) => { toString(): string };

/** The common values of all signatures. */
interface Common {
    version: string;
    protocol?: SASProtocol;
    expiresOn?: Date;
    identifier?: string;
}

interface Signing {
    /** The name of the container or the share. */
    name: string;
    path: string;
    /** Empty if a stored policy contains them. */
    permissions: string;
    common: Common;
    signer: Signer;
}

async function signBlobs({ name, path, permissions, common, signer }: Signing): Promise<string> {
    const { BlobSASPermissions, ContainerSASPermissions, generateBlobSASQueryParameters } = await import("@azure/storage-blob");
    const sign = generateBlobSASQueryParameters as Sign<object>;
    const allowed = path === "" ? ContainerSASPermissions.parse(permissions) : BlobSASPermissions.parse(permissions);
    return sign(
        { ...common, containerName: name, blobName: path || undefined, permissions: permissions ? allowed : undefined },
        ...signer,
    ).toString();
}

async function signShare({ name, path, permissions, common, signer }: Signing): Promise<string> {
    const { FileSASPermissions, ShareSASPermissions, generateFileSASQueryParameters } = await import("@azure/storage-file-share");
    const sign = generateFileSASQueryParameters as Sign<object>;
    const allowed = path === "" ? ShareSASPermissions.parse(permissions) : FileSASPermissions.parse(permissions);
    return sign({ ...common, shareName: name, filePath: path || undefined, permissions: allowed }, ...signer).toString();
}

async function signFolder({ name, path, permissions, common, signer }: Signing): Promise<string> {
    const { DirectorySASPermissions, generateDataLakeSASQueryParameters } = await import("@azure/storage-file-datalake");
    const sign = generateDataLakeSASQueryParameters as Sign<object>;
    const allowed = permissions ? DirectorySASPermissions.parse(permissions) : undefined;
    const folder = { fileSystemName: name, pathName: path.replace(/\/$/, ""), isDirectory: true };
    return sign({ ...common, ...folder, permissions: allowed }, ...signer).toString();
}

async function signAccount({ permissions, common, signer: [key] }: Signing): Promise<string> {
    const { AccountSASPermissions, generateAccountSASQueryParameters } = await import("@azure/storage-blob");
    const allowed = AccountSASPermissions.parse(permissions);
    // Includes all services and everything in them.
    const terms = { ...common, expiresOn: common.expiresOn!, permissions: allowed, services: "bfqt", resourceTypes: "sco" };
    return generateAccountSASQueryParameters(terms, key as StorageSharedKeyCredential).toString();
}

interface Signature {
    service: StorageService;
    sign: (signing: Signing) => Promise<string>;
}

const signatures: Record<SasTargetKind, Signature> = {
    file: { service: "blob", sign: signBlobs },
    container: { service: "blob", sign: signBlobs },
    folder: { service: "dfs", sign: signFolder },
    share: { service: "file", sign: signShare },
    account: { service: "blob", sign: signAccount },
};

async function signerOf(clients: StorageClients, { account: id }: SasTarget, { expiresOn }: SasTerms): Promise<Signer> {
    const { account, secrets } = await clients.access(id);
    if (account.access === "key") {
        const { StorageSharedKeyCredential } = await import("@azure/storage-blob");
        return [new StorageSharedKeyCredential(account.account, secrets.key ?? "")];
    }
    // Clocks differ: a key that is valid from now might not be valid yet on the service's clock.
    const startsOn = new Date(Date.now() - 5 * 60_000);
    return [await (await clients.blob(id)).getUserDelegationKey(startsOn, new Date(expiresOn!)), account.account];
}

/** Signs with the account's key, or with the sign-in if there is no key. Only the sign-in needs a request to the service. */
export const createSdkSasPort = (clients: StorageClients): SasPort => ({
    async sign(target, terms) {
        const { holder, path = "" } = target;
        checkPath(path);
        const kind = targetKind(target);
        const { service, sign } = signatures[holder?.kind === "share" ? "share" : kind];
        const { account } = await clients.access(target.account);
        if (
            account.access !== "key"
            && (service === "file" || kind === "account" || terms.expiresOn === undefined || terms.policy !== undefined)
        ) {
            throw new StorageRefusal(
                storageError("unsupported", "Only the account's key can sign this. Add the account with its key, or allow less."),
            );
        }
        const endpoint = endpointOf(account, service);
        const signature = await sign({
            name: holder?.name ?? "",
            path,
            permissions: terms.permissions ?? "",
            common: {
                version,
                protocol: endpoint.startsWith("https:") ? ("https" as SASProtocol) : undefined,
                expiresOn: terms.expiresOn === undefined ? undefined : new Date(terms.expiresOn),
                identifier: terms.policy,
            },
            signer: await signerOf(clients, target, terms),
        });
        const names = holder ? [holder.name, ...(path === "" ? [] : path.replace(/(?<=.)\/$/, "").split("/"))] : [];
        return `${endpoint}/${names.map(encodeURIComponent).join("/")}?${signature}`;
    },
});
