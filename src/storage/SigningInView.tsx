/*
 * Draws one sign-in in progress purely from the state it is given. A failure replaces everything
 * else. Otherwise a code that has arrived is shown with its address and a copy button, and until
 * then a text that depends on the way of signing in. The section is a live region, so screen
 * readers can announce the changes.
 */
import type { ReactNode } from "react";
import { tell } from "../pieces/toasts.tsx";
import { stopSigningIn, type SigningIn } from "./signingIn.ts";

/**
 * The message waits for the clipboard, so it doesn't report a copy that hasn't happened yet.
 */
async function copy(code: string): Promise<void> {
    await navigator.clipboard.writeText(code);
    tell("Code copied.");
}

/**
 * Keyed by the way in the order. The text for deviceCode is visible only until the code arrives
 * and takes its place.
 */
const waitingFor = {
    browser: "Sign in on the page that has opened in your browser.",
    deviceCode: "Asking for a code…",
    commandLine: "Asking Azure's command-line tool…",
} as const;

/** Shows what the user has to do elsewhere to complete the sign-in. */
export const SigningInView = ({ tabId, state: { order, code, failure } }: { tabId: string; state: SigningIn }): ReactNode => (
    <section className="diagnosis selectable" aria-label="Sign-in" aria-live="polite">
        {failure ? (
            <h2 className="failed">{failure}</h2>
        ) : (
            <>
                <h2>
                    {code ? (
                        <>
                            Type <b>{code.code}</b> at{" "}
                            <a className="link" href={code.address} target="_blank" rel="noreferrer">
                                {code.address.replace(/^https:\/\//, "")}
                            </a>
                        </>
                    ) : (
                        waitingFor[order.way]
                    )}
                </h2>
                <p className="row-buttons">
                    {code && (
                        <button type="button" className="plain-button" onClick={() => void copy(code.code)}>
                            Copy the code
                        </button>
                    )}
                    <button type="button" className="plain-button" onClick={() => stopSigningIn(tabId)}>
                        Cancel the sign-in
                    </button>
                </p>
            </>
        )}
    </section>
);
