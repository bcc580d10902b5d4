// The programs that are being debugged, by tab, and the texts of stored programs.
import { create } from "zustand";
import type { DebugEnd, OracleDebuggerRequests } from "../../backend/oracle-debugger/ipcTypes.ts";
import type { Readiness } from "../../backend/oracle-debugger/ipcTypesExtensions.ts";
import type { DebugMessage, DebugProgress, DebugVariable, Step } from "../../backend/oracle-debugger/ipcTypesRuntime.ts";
import type { Breakpoint, DebuggedRoutine, UnitName, UnitSource } from "../../backend/oracle-debugger/ipcTypesSession.ts";
import { ORACLE_DEBUGGER_CHANNELS } from "../../backend/oracle-debugger/requests.ts";
import { routineCall } from "../../backend/oracle-debugger/routineCall.ts";
import { backend } from "../backend/index.ts";
import { onRedirected, serverBehind } from "../connections/connectionStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { onTabClosed, setTabState, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { moveBreakpoints, restoreDebugger, toggleBreakpoint, type DebuggerState } from "./debuggerState.ts";
import type { DebuggerMoment } from "./plSqlDebugSnapshot.ts";

export const debuggerRequests = backend.client<OracleDebuggerRequests>(ORACLE_DEBUGGER_CHANNELS);

export interface Debugging extends DebuggerMoment, Pick<DebugProgress, "condition" | "problem" | "lines" | "stops"> {
    /** The stack frame whose line and variables are shown. */
    frame: number;
    /** The paths of the records and collections that the user has expanded. They stay expanded wherever the program stops. */
    opened: ReadonlySet<string>;
    /** The parts of these variables, by path. */
    parts: ReadonlyMap<string, DebugVariable[]>;
    /** The reasons why the program can't be started. */
    lacks?: Readiness;
}

const idle: Debugging = {
    debugState: "idle",
    callStack: [],
    variables: [],
    messages: [],
    lines: {},
    stops: 0,
    frame: 0,
    opened: new Set(),
    parts: new Map(),
};

type KnownSource = UnitSource | { failure: string } | "reading";

interface Debuggers {
    tabs: ReadonlyMap<string, Debugging>;
    sources: ReadonlyMap<string, KnownSource>;
    /** The cursor's position in the text of each tab. */
    cursors: ReadonlyMap<string, { unit: UnitName; line: number; column: number }>;
}

export const useDebuggers = create<Debuggers>(() => ({ tabs: new Map(), sources: new Map(), cursors: new Map() }));

export const debuggingIn = (tab: string): Debugging => useDebuggers.getState().tabs.get(tab) ?? idle;
export const useDebugging = (tab: string): Debugging => useDebuggers(({ tabs }) => tabs.get(tab) ?? idle);

const change = (tab: string, changes: Partial<Debugging>): void =>
    useDebuggers.setState(({ tabs }) => ({ tabs: new Map(tabs).set(tab, { ...(tabs.get(tab) ?? idle), ...changes }) }));

/** Undefined if the tab has been closed. */
export function stateOf(tab: string): DebuggerState | undefined {
    const open = useWorkspaceStore.getState().getTab(tab);
    return open && restoreDebugger(open.state);
}
export function changeState(tab: string, changes: Partial<DebuggerState>): void {
    const state = stateOf(tab);
    if (state) {
        setTabState(tab, { ...state, ...changes });
    }
}

const sourceKey = (connection: string, { owner, name }: UnitName): string => JSON.stringify([connection, owner, name]);

export const useSource = (connection: string, unit: UnitName | undefined): KnownSource | undefined =>
    useDebuggers(({ sources }) => unit && sources.get(sourceKey(connection, unit)));

/** Reads the text of a program. The previous text stays until then. */
export async function readSource(connection: string, unit: UnitName): Promise<void> {
    const key = sourceKey(connection, unit);
    const server = serverBehind(connection);
    const put = (source: KnownSource): void => {
        // The connection may have been edited to lead elsewhere before the answer came.
        if (serverBehind(connection) === server) {
            useDebuggers.setState(({ sources }) => ({ sources: new Map(sources).set(key, source) }));
        }
    };
    const known = useDebuggers.getState().sources.get(key);
    if (known === "reading") {
        return;
    }
    if (!known || "failure" in known) {
        put("reading");
    }
    try {
        const read = await debuggerRequests.source(connection, unit);
        put(read.text === "" ? { failure: `Your login can't read the text of ${unit.name}.` } : read);
    } catch (error) {
        put({ failure: (error as Error).message });
    }
}

onRedirected((connection) => {
    const isOwn = (key: string): boolean => (JSON.parse(key) as string[])[0] === connection;
    useDebuggers.setState(({ sources }) => ({ sources: new Map([...sources].filter(([key]) => !isOwn(key))) }));
});

export const routineKey = ({ name, overload }: DebuggedRoutine): string => `${name} ${overload}`;

/** The selected routine, if the program still has it. */
export const calledRoutine = ({ routine }: DebuggerState, source: KnownSource | undefined): DebuggedRoutine | undefined =>
    source && typeof source === "object" && "routines" in source
        ? (source.routines.find((one) => routineKey(one) === routine) ?? source.routines[0])
        : undefined;

export const callOf = (state: DebuggerState, routine: DebuggedRoutine | undefined): string =>
    state.call ?? (state.unit && routine ? routineCall(state.unit, routine, state.values) : "");

/** The call that F5 would run; empty while the program's text is being read, and if the program can't be called. */
export function callIn(tab: string): string {
    const state = stateOf(tab);
    const source = state?.unit && useDebuggers.getState().sources.get(sourceKey(state.connection, state.unit));
    return state ? callOf(state, calledRoutine(state, source)) : "";
}

/** The current debugging sessions, by tab. */
const running = new Map<string, { cancel: () => void }>();
onTabClosed(({ id }) => {
    running.get(id)?.cancel();
    useDebuggers.setState(({ tabs, cursors }) => ({
        tabs: new Map([...tabs].filter(([tab]) => tab !== id)),
        cursors: new Map([...cursors].filter(([tab]) => tab !== id)),
    }));
});

async function attempt(work: () => Promise<unknown>): Promise<void> {
    try {
        await work();
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}

/** Switches to another program, or to another schema or server. */
export function chooseUnit(tab: string, { connection, database }: Pick<DebuggerState, "connection" | "database">, unit?: UnitName): void {
    changeState(tab, { connection, database, unit, routine: undefined, call: undefined, values: {} });
    setTabSubject(tab, unit?.name ?? "");
    change(tab, idle);
}

/** Shows the call again instead of the list of what is missing. */
export const leaveMissing = (tab: string): void => change(tab, { lacks: undefined });

const pathOf = (above: string, { scope, name }: DebugVariable): string => JSON.stringify([above, scope, name]);

export interface VariableRow {
    path: string;
    level: number;
    variable: DebugVariable;
    isOpen: boolean;
    /** Set on a row that represents this many further parts, which haven't been read yet. */
    rest?: number;
}

/** The variables and their visible parts, in display order. */
export function variableRows({ variables, parts }: Pick<Debugging, "variables" | "parts">, above = "", level = 0): VariableRow[] {
    return variables.flatMap((variable): VariableRow[] => {
        const path = pathOf(above, variable);
        const inner = variable.parts && parts.get(path);
        const rest = inner ? (variable.parts?.count ?? 0) - inner.length : 0;
        return [
            { path, level, variable, isOpen: inner !== undefined },
            ...(inner ? variableRows({ variables: inner, parts }, path, level + 1) : []),
            ...(rest > 0 ? [{ path: `${path} rest`, level: level + 1, variable, isOpen: false, rest }] : []),
        ];
    });
}

/** Reads the expanded parts of the current variables. */
async function readOpened(tab: string): Promise<void> {
    const { variables, opened, stops } = debuggingIn(tab);
    const parts = new Map<string, DebugVariable[]>();
    async function read(of: readonly DebugVariable[], above: string): Promise<void> {
        for (const variable of of) {
            const path = pathOf(above, variable);
            if (variable.parts && opened.has(path)) {
                const inner = await debuggerRequests.parts(tab, stops, variable.parts, 0);
                parts.set(path, inner);
                await read(inner, path);
            }
        }
    }
    await read(variables, "");
    // The program may have continued in the meantime.
    if (debuggingIn(tab).variables === variables) {
        change(tab, { parts });
    }
}

/**
 * If a program stops again within this time (ms), the old values stay visible until then, so that the page doesn't flicker with each step.
 */
const shortRun = 250;

function follow(tab: string, { debugState, stops, callStack, variables, condition, problem, lines }: DebugProgress): void {
    const before = debuggingIn(tab);
    const moment = { callStack, variables, condition, problem, frame: 0 };
    change(tab, { debugState, stops, lines });
    if (debugState === "stopped" && stops !== before.stops) {
        change(tab, moment);
        // This only fails if the program has continued.
        void readOpened(tab).catch(() => {});
    } else if (debugState === "running") {
        setTimeout(() => debuggingIn(tab).debugState === "running" && change(tab, moment), shortRun);
    }
    if (JSON.stringify(lines) !== JSON.stringify(before.lines)) {
        changeState(tab, { breakpoints: moveBreakpoints(stateOf(tab)!.breakpoints, lines) });
    }
}

const changesWords = {
    none: undefined,
    kept: "Its changes have been committed.",
    "taken back": "Its uncommitted changes have been rolled back.",
    unknown: "The connection ended during the commit, so its changes may have stayed. Check the data before you continue.",
};

export async function startDebugging(tab: string): Promise<void> {
    const state = stateOf(tab);
    if (!state?.unit || running.has(tab)) {
        return;
    }
    const { connection, unit, breakpoints, keepsChanges, callers } = state;
    const source = useDebuggers.getState().sources.get(sourceKey(connection, unit));
    const routine = calledRoutine(state, source);
    const call = callOf(state, routine);
    const { opened } = debuggingIn(tab);
    change(tab, { ...idle, opened, debugState: "starting", lacks: undefined });
    // The program may have been recompiled since its text was read.
    void readSource(connection, unit);
    const debugging = debuggerRequests.debug(tab, {
        connection,
        unit,
        routine: routine?.name ?? "",
        call,
        breakpoints,
        keepsChanges,
        callers,
    });
    let isStopped = false;
    running.set(tab, {
        cancel() {
            isStopped = true;
            debugging.cancel();
        },
    });
    debugging.onPart((progress) => stateOf(tab) && follow(tab, progress));
    let messages: DebugMessage[];
    let end: DebugEnd | undefined;
    try {
        end = await debugging;
        const words = "changes" in end ? changesWords[end.changes] : undefined;
        messages = "messages" in end ? [...end.messages, ...(words ? [{ type: "info" as const, content: words }] : [])] : [];
    } catch (error) {
        messages = isStopped
            ? [{ type: "info", content: "Stopped before it began." }]
            : [{ type: "error", content: (error as Error).message }];
    }
    running.delete(tab);
    if (stateOf(tab)) {
        change(tab, { ...idle, opened: debuggingIn(tab).opened, messages, ...(end && "lacks" in end && { lacks: end.lacks }) });
    }
}

export function stopDebugging(tab: string): void {
    running.get(tab)?.cancel();
}

export const goOn = (tab: string, step: Step): Promise<void> =>
    attempt(async () => {
        const { debugState, stops } = debuggingIn(tab);
        if (debugState !== "stopped") {
            return;
        }
        // Set immediately, since a distant database takes a while to answer and held keys repeat.
        change(tab, { debugState: "running" });
        try {
            await debuggerRequests.go(tab, step);
        } catch (error) {
            const now = debuggingIn(tab);
            if (now.debugState === "running" && now.stops === stops) {
                change(tab, { debugState: "stopped" });
            }
            throw error;
        }
    });

export function setBreakpoints(tab: string, breakpoints: Breakpoint[]): void {
    changeState(tab, { breakpoints });
    if (running.has(tab)) {
        void attempt(() => debuggerRequests.setBreakpoints(tab, breakpoints));
    }
}

/** Sets or removes a breakpoint on a line, by default on the cursor's. */
export function switchBreakpoint(tab: string, at = useDebuggers.getState().cursors.get(tab)): void {
    const state = stateOf(tab);
    if (state && at) {
        setBreakpoints(tab, toggleBreakpoint(state.breakpoints, at.unit, at.line));
    }
}

/** Reads values for the page. If the program has continued in the meantime, nobody needs them any more. */
async function readHere(tab: string, read: () => Promise<void>): Promise<void> {
    const { stops } = debuggingIn(tab);
    try {
        await read();
    } catch (error) {
        const now = debuggingIn(tab);
        if (now.debugState === "stopped" && now.stops === stops) {
            tell((error as Error).message, { failed: true });
        }
    }
}

export const showFrame = (tab: string, frame: number): Promise<void> =>
    readHere(tab, async () => {
        change(tab, { frame, variables: await debuggerRequests.variables(tab, debuggingIn(tab).stops, frame) });
        await readOpened(tab);
    });

/** Expands or collapses a variable, or reads more of its parts. */
export const toggleParts = (tab: string, { path, variable, isOpen, rest }: VariableRow): Promise<void> =>
    readHere(tab, async () => {
        const { opened, parts, stops } = debuggingIn(tab);
        if (rest !== undefined) {
            const of = path.replace(/ rest$/, "");
            const known = parts.get(of) ?? [];
            const more = await debuggerRequests.parts(tab, stops, variable.parts!, known.length);
            change(tab, { parts: new Map(debuggingIn(tab).parts).set(of, [...known, ...more]) });
        } else if (isOpen) {
            change(tab, {
                opened: new Set([...opened].filter((one) => one !== path)),
                parts: new Map([...parts].filter(([one]) => one !== path)),
            });
        } else if (variable.parts) {
            change(tab, { opened: new Set([...opened, path]) });
            await readOpened(tab);
        }
    });

export const changeVariable = (tab: string, { variable }: VariableRow, value: string): Promise<void> =>
    attempt(async () => {
        const { frame, stops } = debuggingIn(tab);
        await debuggerRequests.change(tab, stops, frame, variable.place, value);
        // The user may have chosen another frame.
        await showFrame(tab, debuggingIn(tab).frame);
    });
