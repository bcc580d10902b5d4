import { create } from "zustand";
import {
    AZURE_ENVIRONMENT_CHANNELS,
    type AzureEnvironmentRequests,
    type AzureSettings,
} from "../../backend/azure-environments/requests.ts";
import { backend } from "../backend/index.ts";

export const azureRequests = backend.client<AzureEnvironmentRequests>(AZURE_ENVIRONMENT_CHANNELS);

/** The environment in use, the registered apps and who has signed in, as the back end tells of them. */
export const useAzureSettings = create<AzureSettings>(() => ({ environment: "public", apps: {}, signIns: [] }));

export function followAzureSettings(): void {
    azureRequests
        .watch()
        .onPart((settings) => useAzureSettings.setState(settings))
        // It ends with the back end, which the window tells in its own way.
        .catch(() => {});
}
