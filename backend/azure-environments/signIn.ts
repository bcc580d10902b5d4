import type { AzureEnvironmentId } from "./azureEnvironments.ts";

/** How people prove who they are: on a page in their browser, there with a code from any device, or by Azure's own command-line tool. */
export type SignInWay = "browser" | "deviceCode" | "commandLine";

/** The app that people sign in to, as their company has registered it. */
export interface AppRegistration {
    client: string;
    /** The id or domain of the company's directory; needed where the app is for that one only. */
    tenant?: string;
}

/** Somebody who has signed in. The tokens lie where passwords do. */
export interface SignIn {
    /** The same whenever this person signs in again: accounts name it. */
    id: string;
    /** anna@shop.example */
    user: string;
    environment: AzureEnvironmentId;
    way: SignInWay;
    app?: AppRegistration;
    /** By which the sign-in's package knows the person again. */
    record?: string;
    /** Tells it from an earlier one of the same person, whose tokens may have ended. */
    begun?: number;
}

/** What a sign-in is made of. */
export type SignInOrder = Pick<SignIn, "environment" | "way" | "app">;

/** To be typed at the address, on any device. */
export interface DeviceCode {
    code: string;
    address: string;
}
