import { create } from "zustand";
import { SIGN_IN_CHANNELS, type SignInRequests } from "../../backend/azure-environments/requests.ts";
import type { DeviceCode, SignIn, SignInOrder } from "../../backend/azure-environments/signIn.ts";
import { backend } from "../backend/index.ts";

/** A sign-in in progress, or one that failed. */
export interface SigningIn {
    order: SignInOrder;
    code?: DeviceCode;
    failure?: string;
}

const requests = backend.client<SignInRequests>(SIGN_IN_CHANNELS);
const useSigningIns = create<{ tabs: ReadonlyMap<string, SigningIn> }>(() => ({ tabs: new Map() }));
const running = new Map<string, { cancel(): void }>();

/** The sign-in that the form in this tab is waiting for. */
export const useSigningIn = (tabId: string): SigningIn | undefined => useSigningIns(({ tabs }) => tabs.get(tabId));

function show(tabId: string, state: SigningIn | undefined): void {
    useSigningIns.setState(({ tabs }) => {
        const others = new Map(tabs);
        others.delete(tabId);
        return { tabs: state ? others.set(tabId, state) : others };
    });
}

export function stopSigningIn(tabId: string): void {
    running.get(tabId)?.cancel();
    running.delete(tabId);
    show(tabId, undefined);
}

/** Returns undefined if the sign-in was cancelled or failed. In that case the form shows the error. */
export async function signIn(tabId: string, order: SignInOrder): Promise<SignIn | undefined> {
    stopSigningIn(tabId);
    const signing = requests.begin(order).onPart((code) => running.get(tabId) === signing && show(tabId, { order, code }));
    running.set(tabId, signing);
    show(tabId, { order });
    const result = await signing.catch((error: Error) => error);
    if (running.get(tabId) !== signing) {
        return undefined;
    }
    running.delete(tabId);
    if (result instanceof Error) {
        show(tabId, { order, failure: result.message });
        return undefined;
    }
    show(tabId, undefined);
    return result;
}
