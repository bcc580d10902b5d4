import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { AzureEnvironmentId } from "./azureEnvironments.ts";
import type { AppRegistration, DeviceCode, SignIn, SignInOrder } from "./signIn.ts";

export interface AzureSettings {
    /** The environment in use: where people sign in, and where new accounts are looked for. */
    environment: AzureEnvironmentId;
    /** Each environment has registrations of its own. */
    apps: Partial<Record<AzureEnvironmentId, AppRegistration>>;
    signIns: SignIn[];
}

export interface AzureEnvironmentRequests {
    /** Now and after each change. */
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
    /** Waits until the person has signed in. A code that is to be typed somewhere comes before the answer. */
    begin: (order: SignInOrder) => Lasting<DeviceCode, SignIn>;
}

export const SIGN_IN_CHANNELS = { begin: "storage:sign-in:begin" } as const satisfies Channels<SignInRequests>;

/** The code of a refusal: nobody is signed in any longer, and only the person can change that. */
export const SIGN_IN_NEEDED = "SignInNeeded";
