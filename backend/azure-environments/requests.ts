import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { AzureEnvironmentId } from "./azureEnvironments.ts";
import type { AppRegistration, DeviceCode, SignIn, SignInOrder } from "./signIn.ts";

export interface AzureSettings {
    /** The environment in use: where users sign in, and where new accounts are looked for. */
    environment: AzureEnvironmentId;
    /** Apps are registered separately in each environment. */
    apps: Partial<Record<AzureEnvironmentId, AppRegistration>>;
    signIns: SignIn[];
}

export interface AzureEnvironmentRequests {
    /** Sends the settings now and after each change. */
    watch: () => Lasting<AzureSettings>;
    use: (environment: AzureEnvironmentId) => void;
    setApp: (environment: AzureEnvironmentId, app: AppRegistration | undefined) => void;
    signOut: (id: string) => void;
}

export const AZURE_ENVIRONMENT_CHANNELS = {
    watch: "azure-environments:watch",
    use: "azure-environments:use",
    setApp: "azure-environments:setApp",
    signOut: "azure-environments:signOut",
} as const satisfies Channels<AzureEnvironmentRequests>;

export interface SignInRequests {
    /** Waits until the user has signed in. If there is a code to type, it is sent before the answer. */
    begin: (order: SignInOrder) => Lasting<DeviceCode, SignIn>;
}

export const SIGN_IN_CHANNELS = { begin: "storage:sign-in:begin" } as const satisfies Channels<SignInRequests>;

/** The error code when a sign-in has ended. Only the user can sign in again. */
export const SIGN_IN_NEEDED = "SignInNeeded";
