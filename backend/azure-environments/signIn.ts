import type { AzureEnvironmentId } from "./azureEnvironments.ts";

/** How users sign in: on a page in their browser, with a code that they type on any device, or with Azure's command-line tool. */
export type SignInWay = "browser" | "deviceCode" | "commandLine";

/** The app that users sign in to, as registered by their company. */
export interface AppRegistration {
    client: string;
    /** The id or domain of the company's directory. Required if the app is only for that directory. */
    tenant?: string;
}

/** A user who has signed in. The tokens are stored with the passwords. */
export interface SignIn {
    /** Stays the same when this user signs in again, since accounts refer to it. */
    id: string;
    /** anna@shop.example */
    user: string;
    environment: AzureEnvironmentId;
    way: SignInWay;
    app?: AppRegistration;
    /** Lets the sign-in package recognise the user. */
    record?: string;
    /** Distinguishes it from an earlier sign-in of the same user, whose tokens may have ended. */
    begun?: number;
}

/** What is needed to start a sign-in. */
export type SignInOrder = Pick<SignIn, "environment" | "way" | "app">;

/** A code to type at the address, on any device. */
export interface DeviceCode {
    code: string;
    address: string;
}
