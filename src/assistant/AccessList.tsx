/*
 * Lists the connections and storage accounts and lets the user set what the assistant may do on
 * each. Both kinds are read from their stores and drawn by the same Place row, which passes a new
 * choice to the request of its kind and reports a failure. No choice is kept here: the select
 * shows the access from the store, so a new one appears once the store has changed.
 */
import type { ReactNode } from "react";
import type { AssistantAccess } from "../../backend/connections/savedConnection.ts";
import { connectionRequests, useConnectionStore } from "../connections/connectionStore.ts";
import { openForm } from "../connections/connectionMenu.ts";
import { Badge, EngineSign, type SignedId } from "../pieces/Signs.tsx";
import { tell } from "../pieces/toasts.tsx";
import { storageAccountRequests, useStorageAccounts } from "../storage/storageAccounts.ts";
import { AccessChoice } from "./AccessChoice.tsx";
import { leftOpen } from "./leftOpen.ts";

interface PlaceProps {
    engine: SignedId;
    name: string;
    access: AssistantAccess | undefined;
    /**
     * Must return a promise that rejects on failure, since Place takes the error for its message
     * from there.
     */
    choose: (access: AssistantAccess | undefined) => Promise<unknown>;
    /**
     * Storage accounts set neither this nor readOnly, so their rows show no badges and offer every
     * access.
     */
    production?: boolean;
    readOnly?: boolean;
    children?: ReactNode;
}

const Place = ({ engine, name, access, choose, production, readOnly, children }: PlaceProps): ReactNode => (
    <li>
        <span className="access-place">
            <EngineSign engine={engine} />
            <span>{name}</span>
            {production && <Badge kind="error">Production</Badge>}
            {readOnly && <Badge icon="readOnly">Read only</Badge>}
        </span>
        <AccessChoice
            label={`What the assistant may do on ${name}`}
            access={access}
            readOnly={readOnly}
            choose={(chosen) => {
                // The promise isn't awaited, so its rejection has to be caught here. The row still
                // shows the old access then, because access comes from the store.
                choose(chosen).catch((error: Error) => tell(`${name} was not changed: ${error.message}`, { failed: true }));
            }}
        />
        {children}
    </li>
);

/** Every connection and storage account with its access setting. */
export function AccessList(): ReactNode {
    const { connections } = useConnectionStore();
    const { accounts } = useStorageAccounts();
    if (connections.length + accounts.length === 0) {
        return <p className="muted">There are no connections yet.</p>;
    }
    return (
        <ul className="access-list">
            {connections.map((connection) => {
                // A choice of no assistant arrives as undefined and is sent as null. The small
                // print below the select appears only while some access is set, and sqlite gets no
                // login button, as its databases have no logins.
                const { id, engine, name, assistant, assistantUser, production, readOnly } = connection;
                return (
                    <Place
                        key={id}
                        {...{ engine, name, production, readOnly }}
                        access={assistant}
                        choose={(access) => connectionRequests.setAssistant(id, access ?? null)}
                    >
                        {assistant && (
                            <small>
                                {leftOpen(connection)}{" "}
                                {engine !== "sqlite" && (
                                    <button type="button" className="link" onClick={() => openForm(connection)}>
                                        {assistantUser ? "Change its login" : "Give it a login of its own"}
                                    </button>
                                )}
                            </small>
                        )}
                    </Place>
                );
            })}
            {accounts.map((account) => (
                <Place
                    key={account.id}
                    engine="azure"
                    name={account.name}
                    access={account.assistant}
                    choose={(assistant) => storageAccountRequests.save({ ...account, assistant }, {})}
                />
            ))}
        </ul>
    );
}
