import { create } from "zustand";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { CloneChange, CloneRun, CloneTable, FoundTables } from "../../backend/database-clone/requests.ts";
import { connectionOf, connectionRequests, useConnectionStore } from "../connections/connectionStore.ts";
import { openScriptOn } from "../connections/connectionForms.ts";
import { compareTables } from "../data-compare/openCompare.ts";
import { changeText } from "../files/fileFacts.ts";
import { nameOfPath } from "../files/paths.ts";
import { listDatabases } from "../metaInfo/metaInfoStore.ts";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { onTabClosed, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { copyName, serverOf, takeOf } from "./clonePlan.ts";
import { cloneRequests } from "./cloneRequests.ts";
import type { CloneState } from "./cloneState.ts";
import { forgetSeen, seenIn } from "./seenDatabases.ts";

/** A clone and its tables. */
export interface ShownClone {
    run: CloneRun;
    tables: readonly CloneTable[];
}

const useRuns = create<{ runs: ReadonlyMap<string, ShownClone> }>(() => ({ runs: new Map() }));

export const cloneOf = (tab: string): ShownClone | undefined => useRuns.getState().runs.get(tab);
export const useClone = (tab: string): ShownClone | undefined => useRuns(({ runs }) => runs.get(tab));

export const isUnderWay = ({ status }: CloneRun): boolean => status === "running" || status === "cancelling";

export const copyLabel = ({ copy }: CloneRun): string => (copy.connection === undefined ? nameOfPath(copy.name) : copy.name);

/** The connection to the copy. A SQLite file gets a new one. Tells the user if it can't be saved. */
async function connectionToCopy({ copy }: CloneRun): Promise<SavedConnection | undefined> {
    if (copy.connection !== undefined) {
        return connectionOf(copy.connection);
    }
    const known = useConnectionStore.getState().connections.find(({ file }) => file === copy.name);
    if (known) {
        return known;
    }
    const connection: SavedConnection = { id: crypto.randomUUID(), engine: "sqlite", name: nameOfPath(copy.name), file: copy.name };
    try {
        await connectionRequests.save(connection, {});
        return connection;
    } catch (error) {
        tell((error as Error).message, { failed: true });
        return undefined;
    }
}

/** Opens a script on the copy. */
export async function openCopy(run: CloneRun): Promise<void> {
    const connection = await connectionToCopy(run);
    if (connection) {
        openScriptOn(connection, run.copy.connection === undefined ? undefined : run.copy.name);
    }
}

/** Shows which rows of a table differ. */
export async function compareWithOriginal(run: CloneRun, table: CloneTable): Promise<void> {
    const connection = await connectionToCopy(run);
    if (connection && "connection" in run.source) {
        const copy = { connection: connection.id, ...(run.copy.connection !== undefined && { database: run.copy.name }) };
        compareTables(copy, table, run.source, table);
    }
}

export const differing = (tables: readonly CloneTable[]): CloneTable[] => tables.filter(({ difference }) => difference !== undefined);

const removal = (id: string, run: CloneRun): { label: string; run: () => void } => ({
    label: `Remove ${copyLabel(run)}…`,
    run: () => void removeCopy(id, run),
});

/** Whether a clone was cancelled, but its incomplete copy couldn't be removed. */
const isLeftBehind = ({ status, isMade, notes }: CloneRun): boolean => status === "cancelled" && isMade !== false && notes.length > 0;

/** Reports the end of a clone, unless its tab is visible. */
function tellEnd(id: string, { run, tables }: ShownClone): void {
    if (useWorkspaceStore.getState().activeId === id) {
        return;
    }
    const name = copyLabel(run);
    if (run.status === "failed") {
        tell(`The clone ${name} failed: ${run.why}`, { failed: true, ...(run.isMade && { action: removal(id, run) }) });
    } else if (isLeftBehind(run)) {
        tell(run.notes[0]!, { failed: true, action: removal(id, run) });
    } else if (run.status === "succeeded") {
        const others = differing(tables).length;
        tell(`${name} has been created${others > 0 ? `, but ${counted(others, "table")} of it differ${others === 1 ? "s" : ""}` : ""}.`, {
            action: { label: `Open ${name}`, run: () => void openCopy(run) },
        });
    }
}

function take({ id, run, tables: changed }: CloneChange): void {
    const before = cloneOf(id);
    const tables = changed.length === 0 && before ? before.tables : [...(before?.tables ?? [])];
    changed.forEach(([place, table]) => {
        (tables as CloneTable[])[place] = table;
    });
    useRuns.setState(({ runs }) => ({ runs: new Map(runs).set(id, { run, tables }) }));
    if (!before && run.isMade && run.status === "failed" && !useWorkspaceStore.getState().getTab(id)) {
        const left = run.isMade === "perhaps" ? "may be there, but empty" : "is incomplete";
        tell(`${copyLabel(run)} ${left}: Pelquin was closed before it was finished.`, {
            failed: true,
            action: removal(id, run),
        });
    }
    if (before && isUnderWay(before.run) && !isUnderWay(run)) {
        if (run.copy.connection !== undefined) {
            void listDatabases(run.copy.connection);
        }
        tellEnd(id, { run, tables });
        // An incomplete copy can still be removed, even after a restart.
        if (!run.isMade || (run.status !== "failed" && !isLeftBehind(run))) {
            forgetClosed(id);
        }
    }
}

/** An ended clone is kept until its tab is closed. */
function forgetClosed(id: string): void {
    const shown = cloneOf(id);
    if (shown && !isUnderWay(shown.run) && !useWorkspaceStore.getState().getTab(id)) {
        void forgetClone(id);
    }
}

/** Returns to the user's previous choices. */
export async function forgetClone(id: string): Promise<void> {
    useRuns.setState(({ runs }) => ({ runs: new Map([...runs].filter(([other]) => other !== id)) }));
    // The tables and the available names are read again.
    forgetSeen(id);
    await cloneRequests.forget(id);
}

/** This many tables are named in a question. */
const mostNamed = 5;

/** Describes a database before it is removed, for servers that can't tell an incomplete copy from a later database with the same name. */
export function contentText({ names, latest }: FoundTables, { copy, started }: CloneRun): string {
    const server = connectionOf(copy.connection)?.name ?? "The server";
    const begun = `${server} can't tell whether this is still the database of the clone that started at ${changeText(started)}.`;
    if (names.length === 0) {
        return `${begun} It currently has no tables.`;
    }
    const more = names.length - mostNamed;
    const named = `${names.slice(0, mostNamed).join(", ")}${more > 0 ? ` and ${more.toLocaleString("en")} more` : ""}`;
    const newest = latest === undefined ? "" : ` The newest one was created at ${changeText(latest)}.`;
    return `${begun} It currently has ${counted(names.length, "table")}: ${named}.${newest}`;
}

/**
 * Removes the incomplete copy of a clone that has ended. Asks first, since someone may already be using it. Returns false if that failed.
 */
export async function removeCopy(id: string, run: CloneRun): Promise<boolean> {
    const name = copyLabel(run);
    const server = connectionOf(run.copy.connection);
    try {
        const found = await cloneRequests.lookInside(id);
        const choice = await ask({
            title: `Remove ${name}?`,
            text: found
                ? `${contentText(found, run)} Everything in it will be lost.`
                : `It is incomplete${server ? `, on ${server.name}` : ""}. Everything in it will be lost.`,
            stay: "Keep it",
            choices: [{ id: "remove", label: `Remove ${name}`, kind: "danger" }],
        });
        if (choice) {
            await cloneRequests.remove(id);
            if (run.copy.connection !== undefined) {
                void listDatabases(run.copy.connection);
            }
        }
        return true;
    } catch (error) {
        tell((error as Error).message, { failed: true });
        return false;
    }
}

/** Returns to the choices for a clone. Nothing remembers an incomplete copy afterwards, so its removal is offered first. */
export async function cloneAgain(id: string, run: CloneRun): Promise<void> {
    if (run.status === "succeeded" || !run.isMade || (await removeCopy(id, run))) {
        await forgetClone(id);
    }
}

export const areClonesUnderWay = (): boolean => [...useRuns.getState().runs.values()].some(({ run }) => isUnderWay(run));

/** Asks before closing Pelquin would end a clone. */
export async function mayClonesEnd(): Promise<boolean> {
    const running = [...useRuns.getState().runs.values()].filter(({ run }) => isUnderWay(run));
    const [first] = running;
    if (!first) {
        return true;
    }
    const name = copyLabel(first.run);
    const choice = await ask({
        title: running.length === 1 ? `Stop the clone ${name}?` : `Stop ${running.length} clones?`,
        text: `${running.length === 1 ? `${name} is` : "They are"} incomplete and would be removed.`,
        stay: "Keep cloning",
        choices: [{ id: "stop", label: "Stop and remove" }],
    });
    return choice === "stop";
}

/** Called when the window opens, because clones continue without their tabs. */
export function followClones(): void {
    cloneRequests
        .watch()
        .onPart(take)
        // This ends when the back end stops, which the window reports separately.
        .catch(() => {});
}

onTabClosed(({ id }) => {
    forgetSeen(id);
    forgetClosed(id);
});

export async function startClone(tab: string, state: CloneState): Promise<void> {
    const { database } = seenIn(tab);
    const source = connectionOf(state.source?.connection)!;
    const name = copyName(state).trim();
    const copy = source.engine === "sqlite" ? { name } : { connection: serverOf(state)!, name };
    // With the largest tables first, the remaining time can be estimated sooner.
    const largestFirst = database!.tables.toSorted((one, other) => (other.bytes ?? other.rows ?? 0) - (one.bytes ?? one.rows ?? 0));
    const tables = largestFirst.map((table) => ({
        schema: table.schema,
        name: table.name,
        rows: table.rows,
        bytes: table.bytes,
        take: takeOf(state, table),
    }));
    try {
        await cloneRequests.start(tab, state.source!, copy, tables, state.withRights);
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}
