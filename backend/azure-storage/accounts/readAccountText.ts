import { azureEnvironments, type AzureEnvironmentId } from "../../azure-environments/azureEnvironments.ts";
import type { StorageContent } from "./requests.ts";
import { storageServices, type StorageAccount, type StorageSecrets, type StorageService } from "./storageAccount.ts";

/** What a pasted text contains about an account. */
export interface GivenAccount {
    account: Pick<StorageAccount, "account" | "environment" | "access" | "endpoints" | "only">;
    secrets: StorageSecrets;
}

/** The default account of Azure's emulator. Its key is the same on every computer, and protects nothing. */
const emulatorText =
    "AccountName=devstoreaccount1;AccountKey=Eby8vdM02xNOcqFlqUwJPLlmEtlCDXJ1OUzFT50uSRZ6IFsuFq2UVErCz4I6tq/K1SZFPTOtr/KBHBeksoGMGw==;"
    + "BlobEndpoint=http://127.0.0.1:10000/devstoreaccount1;QueueEndpoint=http://127.0.0.1:10001/devstoreaccount1;"
    + "TableEndpoint=http://127.0.0.1:10002/devstoreaccount1";

interface Place {
    service: StorageService;
    account: string;
    environment: AzureEnvironmentId;
    /** Missing if the service is at its usual address. */
    endpoint?: string;
    /** The name after the account, if there is one. */
    name?: string;
}

const environmentIds = Object.keys(azureEnvironments) as AzureEnvironmentId[];

const isStorageService = (text: string | undefined): text is StorageService => storageServices.includes(text as StorageService);

/** Some signatures contain the kind of resource that they are for. */
const serviceIn = (query: URLSearchParams): StorageService =>
    query.has("tn") ? "table" : ["s", "f"].includes(query.get("sr") ?? "") ? "file" : "blob";

/** A pasted address may contain a literal "%". */
function decoded(name: string): string {
    try {
        return decodeURIComponent(name);
    } catch {
        return name;
    }
}

function readPlace({ protocol, hostname, host, pathname, searchParams }: URL): Place {
    const names = pathname
        .split("/")
        .filter((name) => name !== "")
        .map(decoded);
    const [account = "", ...others] = hostname.split(".");
    // Accounts with a DNS zone have its name before the service.
    const at = others.findIndex(isStorageService);
    const service = others[at];
    const suffix = others.slice(at + 1).join(".");
    // If the host is an IP address or localhost, the account is in the path.
    if (/^[\d.]+$|^\[|^localhost$/.test(hostname)) {
        const [inPath = "", name] = names;
        return {
            service: serviceIn(searchParams),
            account: inPath,
            environment: "public",
            endpoint: `${protocol}//${host}/${inPath}`,
            name,
        };
    }
    const environment = environmentIds.find((id) => azureEnvironments[id].storageSuffix === suffix);
    return {
        service: isStorageService(service) ? service : "blob",
        account,
        environment: environment ?? "public",
        ...(!(environment && isStorageService(service)) && { endpoint: `${protocol}//${host}` }),
        name: names[0],
    };
}

const contentOf: Record<StorageService, StorageContent> = {
    blob: "containers",
    dfs: "containers",
    file: "shares",
    queue: "queues",
    table: "tables",
};

function readUrl(text: string): GivenAccount | undefined {
    const url = URL.canParse(text) ? new URL(text) : undefined;
    if (!url || !/^https?:$/.test(url.protocol)) {
        return undefined;
    }
    const { service, account, environment, endpoint, name } = readPlace(url);
    const table = url.searchParams.get("tn");
    // A signature for a complete account lists its services.
    const reached = url.searchParams.has("ss") ? undefined : (table ?? name);
    return {
        account: {
            account,
            environment,
            access: "address",
            ...(endpoint !== undefined && { endpoints: { [service]: endpoint } }),
            ...(reached !== undefined && { only: { kind: contentOf[service], name: reached } }),
        },
        secrets: { signature: url.search.slice(1) },
    };
}

function readConnectionString(text: string): GivenAccount | undefined {
    const settings = new Map(
        text.split(";").flatMap((part): [string, string][] => {
            const at = part.indexOf("=");
            return at < 0 ? [] : [[part.slice(0, at).trim().toLowerCase(), part.slice(at + 1).trim()]];
        }),
    );
    if (settings.get("usedevelopmentstorage")?.toLowerCase() === "true") {
        return readConnectionString(emulatorText);
    }
    const places = storageServices.flatMap((service): Place[] => {
        const endpoint = settings.get(`${service}endpoint`);
        return endpoint !== undefined && URL.canParse(endpoint) ? [{ ...readPlace(new URL(endpoint)), service }] : [];
    });
    const key = settings.get("accountkey");
    const signature = settings.get("sharedaccesssignature")?.replace(/^\?/, "");
    const account = settings.get("accountname") ?? places[0]?.account;
    if (!account || (key === undefined && signature === undefined)) {
        return undefined;
    }
    const suffix = settings.get("endpointsuffix");
    const environment = environmentIds.find((id) => azureEnvironments[id].storageSuffix === suffix) ?? places[0]?.environment ?? "public";
    const isUsual = places.every(({ endpoint }) => endpoint === undefined);
    const endpoints =
        !isUsual || (suffix !== undefined && azureEnvironments[environment].storageSuffix !== suffix)
            ? Object.fromEntries(
                  places.length > 0
                      ? places.map(({ service }) => [service, settings.get(`${service}endpoint`)!.replace(/\/$/, "")])
                      : storageServices.map((service) => [service, `https://${account}.${service}.${suffix}`]),
              )
            : undefined;
    return {
        account: { account, environment, access: key === undefined ? "address" : "key", ...(endpoints && { endpoints }) },
        secrets: key === undefined ? { signature } : { key },
    };
}

/** Reads a connection string, or the address of an account or of a single item in it, signed or not. Returns nothing for other texts. */
export const readAccountText = (text: string): GivenAccount | undefined => readUrl(text.trim()) ?? readConnectionString(text.trim());

/** Azure's emulator with its default settings on this computer. */
export const emulatorAccount = (): GivenAccount => readConnectionString(emulatorText)!;
