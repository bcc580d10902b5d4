import { create } from "zustand";
import {
    AZURE_ENVIRONMENT_CHANNELS,
    type AzureEnvironmentRequests,
    type AzureSettings,
} from "../../backend/azure-environments/requests.ts";
import { backend } from "../backend/index.ts";

export const azureRequests = backend.client<AzureEnvironmentRequests>(AZURE_ENVIRONMENT_CHANNELS);

/** The current environment, the registered apps and the sign-ins, as reported by the back end. */
export const useAzureSettings = create<AzureSettings>(() => ({ environment: "public", apps: {}, signIns: [] }));

export function followAzureSettings(): void {
    azureRequests
        .watch()
        .onPart((settings) => useAzureSettings.setState(settings))
        // This only fails when the back end ends, which the window reports itself.
        .catch(() => {});
}
