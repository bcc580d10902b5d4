/** A cloud of its own: whoever has an account in one has none in the others. */
interface AzureEnvironment {
    name: string;
    /** Where people sign in. */
    authority: string;
    /** Where accounts, disks and subscriptions are managed. A token for it is asked for by this address and "/.default". */
    management: string;
    /** Behind the account's and the service's name: "shopfiles.blob." and this. */
    storageSuffix: string;
    storageScope: string;
}

const storageScope = "https://storage.azure.com/.default";

export const azureEnvironments = {
    public: {
        name: "Azure",
        authority: "https://login.microsoftonline.com",
        management: "https://management.azure.com",
        storageSuffix: "core.windows.net",
        storageScope,
    },
    china: {
        name: "Azure in China",
        authority: "https://login.chinacloudapi.cn",
        management: "https://management.chinacloudapi.cn",
        storageSuffix: "core.chinacloudapi.cn",
        storageScope,
    },
    usGovernment: {
        name: "Azure for the US Government",
        authority: "https://login.microsoftonline.us",
        management: "https://management.usgovcloudapi.net",
        storageSuffix: "core.usgovcloudapi.net",
        storageScope,
    },
} as const satisfies Record<string, AzureEnvironment>;

export type AzureEnvironmentId = keyof typeof azureEnvironments;
