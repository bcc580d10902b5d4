import { SHELL_CHANNELS, type ShellRequests } from "../../desktop/shellRequests.ts";
import type { Connection } from "../backend/connection.ts";

/** In ms. */
const pause = 1000;

const bytes = (text: string): Uint8Array<ArrayBuffer> => new TextEncoder().encode(text);

const base64Url = (signature: ArrayBuffer): string =>
    btoa(String.fromCharCode(...new Uint8Array(signature)))
        .replaceAll("+", "-")
        .replaceAll("/", "_")
        .replace("=", "");

/** Whether this address is answered by Pelquin, and not by another program that has taken its port. */
async function isBack(proofKey: string): Promise<boolean> {
    const asked = crypto.randomUUID();
    try {
        // Without the cookie, which is for Pelquin alone.
        const answer = await fetch(`/back?asked=${asked}`, { method: "POST", credentials: "omit", signal: AbortSignal.timeout(pause) });
        const proofs: unknown = await answer.json();
        const key = await crypto.subtle.importKey("raw", bytes(proofKey), { name: "HMAC", hash: "SHA-256" }, false, ["sign"]);
        const proof = base64Url(await crypto.subtle.sign("HMAC", key, bytes(location.host + asked)));
        return Array.isArray(proofs) && proofs.includes(proof);
    } catch {
        return false;
    }
}

/** Loads the page anew once its back end, having ended, runs again. A window of its own ends with its back end, but a page in a browser stays. */
export async function comeBackWithBackEnd(backend: Connection): Promise<void> {
    const { ticket, proofKey } = await backend.client<ShellRequests>(SHELL_CHANNELS).returnTicket();
    if ((await backend.lost) === "ended") {
        while (!(await isBack(proofKey))) {
            await new Promise((resolve) => {
                setTimeout(resolve, pause);
            });
        }
        location.replace(`/open?key=${ticket}`);
    }
}
