import { SHELL_CHANNELS, type ShellRequests } from "../../desktop/shellRequests.ts";
import type { Connection } from "../backend/connection.ts";

/** In milliseconds. */
const pause = 1000;

const bytes = (text: string): Uint8Array<ArrayBuffer> => new TextEncoder().encode(text);

const base64Url = (signature: ArrayBuffer): string =>
    btoa(String.fromCharCode(...new Uint8Array(signature)))
        .replaceAll("+", "-")
        .replaceAll("/", "_")
        .replace("=", "");

/** Whether Pelquin answers at this address, and not another program that now uses its port. */
async function isBack(proofKey: string): Promise<boolean> {
    const asked = crypto.randomUUID();
    try {
        // Without the cookie, which only Pelquin may get.
        const answer = await fetch(`/back?asked=${asked}`, { method: "POST", credentials: "omit", signal: AbortSignal.timeout(pause) });
        const proofs: unknown = await answer.json();
        const key = await crypto.subtle.importKey("raw", bytes(proofKey), { name: "HMAC", hash: "SHA-256" }, false, ["sign"]);
        const proof = base64Url(await crypto.subtle.sign("HMAC", key, bytes(location.host + asked)));
        return Array.isArray(proofs) && proofs.includes(proof);
    } catch {
        return false;
    }
}

/**
 * Reloads the page once a back end that has ended is running again. The program's own window closes with its back end, but a page in a
 * browser stays open.
 */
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
