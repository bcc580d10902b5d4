/*
 * Starts a sign-in for a lasting request and passes the codes it reports to the requester without
 * waiting for delivery.
 */
import type { Handlers } from "../../desktop/requests.ts";
import type { StorageTools } from "../azure-storage/storageAreas.ts";
import type { SignInRequests } from "./requests.ts";

export const createSignInHandlers = ({ credentials }: Pick<StorageTools, "credentials">): Handlers<SignInRequests> => ({
    begin: { lasting: ({ signal, send }, order) => credentials.begin(order, signal, (code) => void send(code)) },
});
