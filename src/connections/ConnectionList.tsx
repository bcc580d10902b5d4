/*
 * Shows the saved connections as a flat tree and starts what can be done with them: opening a
 * script, editing, copying and removing. The same actions are reached by mouse, menu and keyboard.
 * The list itself comes from the connection store and the sessions from another one; only the
 * chosen row is state of this component. Actions that destroy something ask first and then report
 * their outcome in a toast.
 */
import { useState, type KeyboardEvent, type ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { sampleShopId } from "../../backend/sample-shop/requests.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { openMenu, type MenuEntries } from "../pieces/menus.tsx";
import { ask } from "../pieces/questions.tsx";
import { Badge, EngineSign } from "../pieces/Signs.tsx";
import { tell } from "../pieces/toasts.tsx";
import { sampleShop } from "../sample-shop/firstLook.ts";
import { useSessionStore } from "../sessions/sessionStore.ts";
import { openTab } from "../stores/workspaceStore.ts";
import { newDraft, type ConnectionDraft } from "./connectionDraft.ts";
import { openScriptOn } from "./connectionForms.ts";
import { connectionRequests, useConnectionStore } from "./connectionStore.ts";
import "./connectionList.css";

/**
 * New, edited and copied connections open the same form; the draft's id makes the difference.
 * Editing keeps the id, so the form finds the saved connection, while a copy has a new id and
 * finds none. The default draft is made anew for each call.
 */
export const openForm = (draft: ConnectionDraft = newDraft("pgsql")): string => openTab("connection", "Connection", { draft });

/**
 * Waits for work that has already been started and reports how it ended. A rejection ends here as
 * a failed toast, so callers needn't catch it.
 */
const told = async (work: Promise<unknown>, done: string, failed: string): Promise<void> => {
    try {
        await work;
        tell(done);
    } catch (error) {
        tell(`${failed}: ${(error as Error).message}`, { failed: true });
    }
};

async function remove({ id, name, hasPassword }: SavedConnection): Promise<void> {
    const choice = await ask({
        title: `Remove ${name} from the list?`,
        text: `Nothing changes on the server.${hasPassword ? " Its password is forgotten." : ""}`,
        stay: "Keep it",
        choices: [{ id: "remove", label: `Remove ${name}`, kind: "danger" }],
    });
    // The request is made only after a choice, since the argument of told is evaluated inside this
    // block.
    if (choice) {
        await told(connectionRequests.remove(id), `${name} is removed.`, `${name} could not be removed`);
    }
}

async function renewSample(): Promise<void> {
    const choice = await ask({
        title: "Make the sample shop new again?",
        text: "Whatever you have changed or added there goes.",
        stay: "Keep it",
        choices: [{ id: "renew", label: "Make it new again", kind: "danger" }],
    });
    if (choice) {
        await told(sampleShop.renew(), "The sample shop is new again.", "The sample shop could not be made");
    }
}

/** A copy begins without a password: secrets never come back to the window. */
const copyOf = (connection: SavedConnection): ConnectionDraft => ({
    ...connection,
    id: crypto.randomUUID(),
    name: `${connection.name} (copy)`,
    hasPassword: undefined,
});

/**
 * The press function of the list handles the same keys as shown here, so a key has to be changed
 * in both places.
 */
const menuOf = (connection: SavedConnection): MenuEntries => [
    { label: "New script", icon: "script", keys: "Enter", run: () => openScriptOn(connection) },
    null,
    { label: "Edit the connection…", icon: "edit", keys: "F2", run: () => void openForm(connection) },
    { label: "Copy the connection…", icon: "copy", run: () => void openForm(copyOf(connection)) },
    connection.id === sampleShopId && { label: "Make it new again…", icon: "refresh", run: () => void renewSample() },
    null,
    { label: `Remove ${connection.name}…`, icon: "delete", keys: "Del", run: () => void remove(connection) },
];

/** The saved connections. Whether one has sessions shows at its letters. */
export function ConnectionList(): ReactNode {
    const { connections } = useConnectionStore();
    // Joined into one text because the store compares results by identity: a new array each time
    // would never count as equal. Sessions on a, a and b give "a a b", and duplicates don't matter
    // to the lookup below. This needs ids without spaces.
    const connected = useSessionStore(({ sessions }) =>
        [...sessions.values()]
            .filter(({ state }) => state.server !== undefined && state.phase !== "none" && state.phase !== "lost")
            .map(({ state }) => state.connection)
            .join(" "),
    ).split(" ");
    const [chosenId, setChosenId] = useState<string>();
    // Falls back to the first connection, at the start and after the chosen one was removed. So a
    // list that isn't empty always has one row that the Tab key can reach.
    const chosen = connections.find(({ id }) => id === chosenId) ?? connections[0];

    function press(event: KeyboardEvent<HTMLElement>): void {
        // A key press can only come from inside a row, so there is a chosen connection here
        // whenever the list has rows.
        const at = connections.indexOf(chosen!);
        const step = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: connections.length - 1 }[event.key];
        const act = { Enter: () => openScriptOn(chosen!), F2: () => void openForm(chosen), Delete: () => void remove(chosen!) }[event.key];
        if (step !== undefined) {
            // Steps beyond the ends stay on the last or first row: with three connections,
            // ArrowDown on index 2 gives 3, which is limited to 2.
            const next = connections[Math.max(0, Math.min(step, connections.length - 1))]!;
            setChosenId(next.id);
            // The focus is moved by hand, as changing tabIndex doesn't move it. The row can take
            // it even while its tabIndex is still -1.
            event.currentTarget.querySelector<HTMLElement>(`[data-id="${CSS.escape(next.id)}"]`)?.focus();
        }
        // Only handled keys lose their usual effect, such as scrolling with the arrows; Tab still
        // leaves the list.
        if (step !== undefined || act) {
            event.preventDefault();
            act?.();
        }
    }

    return (
        <section className="connection-list">
            <header className="tree-head">
                <h2>Connections</h2>
                <IconButton icon="add" label="New connection" onClick={() => void openForm()} />
            </header>
            {connections.length === 0 && <p className="side-hint">Connections that you add stand here.</p>}
            <div role="tree" aria-label="Connections" onKeyDown={press}>
                {connections.map((connection) => {
                    const { id, name, engine, production, readOnly } = connection;
                    return (
                        <div
                            key={id}
                            role="treeitem"
                            aria-level={1}
                            aria-selected={connection === chosen}
                            tabIndex={connection === chosen ? 0 : -1}
                            data-id={id}
                            data-focus={connection === chosen || undefined}
                            onPointerDown={() => setChosenId(id)}
                            onDoubleClick={() => openScriptOn(connection)}
                            onContextMenu={(event) => openMenu(event, menuOf(connection))}
                        >
                            <EngineSign engine={engine} isConnected={connected.includes(id)} />
                            <span>{name}</span>
                            {production && <Badge kind="error">Production</Badge>}
                            {readOnly && <Icon name="readOnly" label="Read only" />}
                            <button
                                type="button"
                                className="row-action"
                                tabIndex={-1}
                                aria-label={`New script on ${name}`}
                                data-hint={`New script on ${name}`}
                                onClick={() => openScriptOn(connection)}
                            >
                                <Icon name="script" />
                            </button>
                        </div>
                    );
                })}
            </div>
        </section>
    );
}
