/*
 * Turns the state of an account's test into text. While there is neither a result nor a failure, a
 * waiting text is shown. A failure here means that the test itself couldn't run, whereas failures
 * of single kinds of content are part of the result and appear in its list.
 */
import type { ReactNode } from "react";
import type { AccountTrial } from "../../backend/azure-storage/accounts/requests.ts";
import { Icon } from "../pieces/Icon.tsx";
import { contentKinds } from "./contentKinds.ts";
import { isAbsent } from "./storageNodes.tsx";

function Found({ found }: { found: AccountTrial }): ReactNode {
    // One working kind is enough to call the account reachable. If containers work and queues
    // fail, the heading stays positive, and the list marks queues as failed or, when isAbsent
    // applies, as not in this account.
    const works = found.some(({ failure }) => !failure);
    // If nothing works, the reason is usually the same for everything.
    const problem = works ? undefined : found[0]?.failure?.message;
    return (
        <>
            <h2 className={problem && "failed"}>{problem ?? "The account can be reached."}</h2>
            {works && (
                <ul className="steps">
                    {found.map(({ content, failure }) => (
                        <li key={content} data-state={failure ? (isAbsent(failure) ? "open" : "failed") : "done"}>
                            <Icon name={failure ? (isAbsent(failure) ? "less" : "failed") : "done"} />
                            <b>{contentKinds[content].name}</b>
                            <span>{failure && (isAbsent(failure) ? "Not in this account" : failure.message)}</span>
                        </li>
                    ))}
                </ul>
            )}
        </>
    );
}

/** Shows the results of testing the account. */
export const TrialView = ({ trial: { found, failure } }: { trial: { found?: AccountTrial; failure?: string } }): ReactNode => (
    <section className="diagnosis selectable" aria-label="Test" aria-live="polite">
        {found ? <Found found={found} /> : <h2 className={failure && "failed"}>{failure ?? "Trying…"}</h2>}
    </section>
);
