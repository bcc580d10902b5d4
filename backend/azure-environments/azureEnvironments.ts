/** A separate cloud: an account in one cloud doesn't exist in the others. */
interface AzureEnvironment {
    name: string;
    /** The sign-in page. */
    authority: string;
    /** The service that manages accounts, disks and subscriptions. The scope of its tokens is this address and "/.default". */
    management: string;
    /** Follows the names of the account and the service: "shopfiles.blob." and this. */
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
