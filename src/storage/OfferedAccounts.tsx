/*
 * Shows a growing list of the storage accounts that one sign-in can reach, narrowed by the text in
 * the account field. An effect requests the accounts and appends each part as it arrives, so the
 * list can be used before the search ends. The text and the choice belong to the parent, and a
 * click only reports accounts through the callbacks.
 */
import { useEffect, useState, type ReactNode } from "react";
import type { OfferedAccount } from "../../backend/azure-storage/accounts/requests.ts";
import { Ring } from "../pieces/Signs.tsx";
import { storageContentRequests } from "./accountContents.ts";

interface Props {
    signIn: string;
    /** The text in the account field. */
    typed: string;
    choose: (account: OfferedAccount) => void;
    addAll: (accounts: OfferedAccount[]) => void;
}

/** Lists the accounts that the signed-in user can see, as they are found. */
export function OfferedAccounts({ signIn, typed, choose, addAll }: Props): ReactNode {
    // Accounts and progress share one state, so a part is drawn together with its progress. A
    // failure keeps the accounts that had already arrived, and the button that adds several
    // appears only once the state is whole.
    const [{ accounts, state }, setOffered] = useState<{ accounts: OfferedAccount[]; state: "coming" | "whole" | { failure: string } }>({
        accounts: [],
        state: "coming",
    });
    useEffect(() => {
        let isWanted = true;
        // Runs again each time the form's tab is shown, with the previous list still there.
        const found: OfferedAccount[] = [];
        // Each run collects into its own array and gives React a copy, because found keeps growing
        // after it has been shown.
        const looking = storageContentRequests.offered(signIn).onPart((more) => {
            found.push(...more);
            return isWanted && setOffered({ accounts: [...found], state: "coming" });
        });
        looking.then(
            () => isWanted && setOffered((known) => ({ ...known, state: "whole" })),
            (error: Error) => isWanted && setOffered((known) => ({ ...known, state: { failure: error.message } })),
        );
        // Runs when the sign-in changes or the list goes away. Clearing isWanted before cancelling
        // keeps a late part, or a rejection that the cancellation causes, from changing the state.
        return () => {
            isWanted = false;
            looking.cancel();
        };
    }, [signIn]);
    // Once the field holds the exact name of an account, the filter is off and the others stay
    // available. Other text is compared without case and outer spaces, so " Shop " finds an
    // account named webshop as well as everything in a subscription named Shop EU.
    const sought = accounts.some(({ name }) => name === typed) ? "" : typed.trim().toLowerCase();
    const fitting = accounts.filter(({ name, subscription }) => `${name} ${subscription}`.toLowerCase().includes(sought));
    return (
        <div className="offered">
            {fitting.length > 0 && (
                <ul aria-label="Accounts of your subscriptions">
                    {fitting.map((account) => (
                        <li key={account.resource}>
                            <button type="button" aria-pressed={account.name === typed} onClick={() => choose(account)}>
                                <b>{account.name}</b>
                                <small>
                                    {account.subscription}, {account.location}
                                </small>
                            </button>
                        </li>
                    ))}
                </ul>
            )}
            <small>
                {state === "coming" ? (
                    <>
                        <Ring /> Looking for accounts in your subscriptions
                    </>
                ) : typeof state === "object" ? (
                    `Your subscriptions can't be read: ${state.failure} Type the account's name.`
                ) : accounts.length === 0 ? (
                    "Your subscriptions have no storage account that you can see. Type the name of one that you have access to."
                ) : (
                    fitting.length > 1 && (
                        <button type="button" className="link" onClick={() => addAll(fitting)}>
                            Add all {fitting.length}
                        </button>
                    )
                )}
            </small>
        </div>
    );
}
