import type { Ipc } from "../../desktop/ipc.ts";
import { watchState } from "../watchState.ts";
import { AZURE_ENVIRONMENT_CHANNELS, type AzureEnvironmentRequests } from "./requests.ts";
import type { AzureSettingsStore } from "./settingsStore.ts";

export function registerAzureEnvironmentIpcHandlers(ipc: Ipc, store: AzureSettingsStore): void {
    ipc.handle<AzureEnvironmentRequests>(AZURE_ENVIRONMENT_CHANNELS, {
        watch: watchState(store.read, store.onChange),
        use: (environment) => store.change((settings) => ({ ...settings, environment })),
        setApp: (environment, app) => store.change((settings) => ({ ...settings, apps: { ...settings.apps, [environment]: app } })),
        signOut: store.signOut,
    });
}
