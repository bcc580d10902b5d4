/*
 * Defines the tab for debugging Oracle programs: how it is opened, its commands, its signs and its
 * content. The state of a debugger lives in the debugger store under the tab's id; the commands
 * read it there to decide whether they apply, and change it through calls such as goOn and
 * setBreakpoints. Copying takes another path: it asks the mounted component through the handle
 * that the tab's ref registers here. Some `run` functions assert with `!` what their `applies` has
 * checked, so the two must be changed together.
 */
import { lazy } from "react";
import { readCondition } from "../../backend/oracle-debugger/breakpointCondition.ts";
import type { Breakpoint, UnitName } from "../../backend/oracle-debugger/ipcTypesSession.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { askValues } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import type { DatabasePlace } from "../connections/databasePlace.ts";
import { openTab, setTabSubject } from "../stores/workspaceStore.ts";
import type { TabCommand, TabKind } from "../tabs/tabKind.ts";
import { isSameUnit, restoreDebugger, toggleBreakpoint, type DebuggerState } from "./debuggerState.ts";
import {
    callIn,
    debuggingIn,
    goOn,
    setBreakpoints,
    startDebugging,
    stateOf,
    stopDebugging,
    switchBreakpoint,
    useDebuggers,
    useDebugging,
} from "./debuggerStore.ts";
import type { PlSqlDebuggerHandle } from "./PlSqlDebuggerTab.tsx";
import { snapshotText } from "./plSqlDebugSnapshot.ts";

/**
 * The component's module is loaded when a debugger tab is first rendered. PlSqlDebuggerHandle is
 * imported as a type only, so it doesn't load the module earlier.
 */
const PlSqlDebuggerTab = lazy(() => import("./PlSqlDebuggerTab.tsx"));

/** The handles of the mounted tabs. */
const handles = new Map<string, PlSqlDebuggerHandle>();

/**
 * An undefined connection gives false, so the result of a failed lookup can be passed in.
 */
export const hasDebugger = (connection: SavedConnection | undefined): boolean => connection?.engine === "oracle";

/**
 * restoreDebugger builds the state from the place alone, then the unit is laid over it. Without a
 * unit nothing is spread, so the restored state stays as it is and the tab gets no subject.
 */
export function openDebugger({ connection, database }: DatabasePlace, unit?: UnitName): void {
    const tab = openTab("debugger", "Debugger", { ...restoreDebugger({ connection: connection.id, database }), ...(unit && { unit }) });
    if (unit) {
        setTabSubject(tab, unit.name);
    }
}

/**
 * A debugger can also be in a state that is neither stopped nor idle. That is why stopping and
 * copying test for "not idle", while stepping needs "stopped".
 */
const isStopped = (id: string): boolean => debuggingIn(id).debugState === "stopped";
const isIdle = (id: string): boolean => debuggingIn(id).debugState === "idle";

/**
 * Undefined if the tab has no cursor or no state, or if no breakpoint matches. The line alone
 * isn't enough, because breakpoints of several units share one list.
 */
function breakpointAtCursor(id: string): Breakpoint | undefined {
    const cursor = useDebuggers.getState().cursors.get(id);
    return cursor && stateOf(id)?.breakpoints.find((one) => one.line === cursor.line && isSameUnit(one.unit, cursor.unit));
}

/** Asks again until the condition is valid. "" means no condition. */
async function readableCondition(line: number, typed: string, problem = ""): Promise<string | undefined> {
    // What was typed last is the field's start value, so after a mistake the user corrects the
    // text instead of typing it again.
    const answer = await askValues({
        title: `Stop at line ${line} only if`,
        text: (
            <>
                {problem && <p className="failed">{problem}</p>}
                <p>Compare variables, such as inv.total &gt; 1000 and l_line(1).account is null. Without a condition it always stops.</p>
            </>
        ),
        fields: [{ name: "condition", label: "Condition", value: typed }],
        stay: "Leave it",
        next: "Set it",
    });
    // A dismissed question has no answer, so the optional chain ends in undefined. An emptied
    // field gives "". Callers must tell these apart: undefined changes nothing, "" removes the
    // condition.
    const condition = answer?.get("condition")!.trim();
    if (!condition) {
        return condition;
    }
    // readCondition is called only for its error: its result is dropped and the typed text is what
    // gets stored.
    try {
        readCondition(condition);
        return condition;
    } catch (error) {
        // Asks again with the rejected text and the parser's message, which then appears above the
        // explanation.
        return readableCondition(line, condition, (error as Error).message);
    }
}

/** Sets the condition of the breakpoint at the cursor. Adds the breakpoint if there is none. */
async function askCondition(id: string): Promise<void> {
    // The cursor is read before the question, so the condition goes to the line named in the title
    // even if the cursor moves meanwhile.
    const cursor = useDebuggers.getState().cursors.get(id)!;
    const known = breakpointAtCursor(id);
    const condition = await readableCondition(cursor.line, known?.condition ?? "");
    // Read after the wait, because the state may have changed or gone while the question was open.
    // Writing back an earlier list would undo such changes.
    const state = stateOf(id);
    if (condition === undefined || !state) {
        return;
    }
    // With no breakpoint known at the cursor, toggling adds one. The map below then finds it by
    // unit and line, as its id isn't known here. An empty condition is stored as undefined.
    const all = known ? state.breakpoints : toggleBreakpoint(state.breakpoints, cursor.unit, cursor.line);
    setBreakpoints(
        id,
        all.map((one) =>
            one.line === cursor.line && isSameUnit(one.unit, cursor.unit) ? { ...one, condition: condition || undefined } : one,
        ),
    );
}

function switchOff(id: string): void {
    // The command applies only if there is a breakpoint at the cursor, hence the `!`. The flipped
    // breakpoint is a copy, and its condition is kept.
    const known = breakpointAtCursor(id)!;
    setBreakpoints(
        id,
        stateOf(id)!.breakpoints.map((one) => (one.id === known.id ? { ...one, enabled: !one.enabled } : one)),
    );
}

async function copyState(id: string): Promise<void> {
    // Without a mounted component, or when it has no debug info to give, nothing is copied and no
    // message appears.
    const info = handles.get(id)?.getPlSqlDebugInfo();
    if (info) {
        await navigator.clipboard.writeText(snapshotText(info));
        tell("Call stack and variables copied.");
    }
}

/**
 * Builds the three step commands, which differ only in label, key and depth. They apply only while
 * the program is stopped.
 */
const step = (label: string, keys: string, depth: "over" | "into" | "out"): TabCommand<DebuggerState> => ({
    label,
    keys: [keys],
    repeats: true,
    applies: isStopped,
    run: (id) => void goOn(id, depth),
});

const commands: Record<string, TabCommand<DebuggerState>> = {
    debugGo: {
        label: "Start or continue the program",
        keys: ["F5"],
        // F5 has two meanings. A stopped program continues; an idle debugger starts, but only if
        // there is a call to run. While the program runs, neither holds.
        applies: (id) => isStopped(id) || (isIdle(id) && callIn(id) !== ""),
        run: (id) => void (isIdle(id) ? startDebugging(id) : goOn(id, "on")),
    },
    debugStop: {
        label: "Stop the program",
        keys: ["Shift+F5"],
        applies: (id) => !isIdle(id),
        run: stopDebugging,
    },
    debugOver: step("Step over", "F10", "over"),
    debugInto: step("Step into", "F11", "into"),
    debugOut: step("Step out", "Shift+F11", "out"),
    debugToCursor: {
        label: "Run to the cursor",
        keys: ["Ctrl+F10"],
        // `run` relies on this check for the cursor's `!`.
        applies: (id) => isStopped(id) && useDebuggers.getState().cursors.has(id),
        run(id) {
            const { unit, line } = useDebuggers.getState().cursors.get(id)!;
            void goOn(id, { to: { unit, line } });
        },
    },
    debugBreakpoint: { label: "Set or remove a breakpoint", keys: ["F9"], run: (id) => switchBreakpoint(id) },
    debugCondition: {
        label: "Set a condition for the breakpoint…",
        applies: (id) => useDebuggers.getState().cursors.has(id),
        run: (id) => void askCondition(id),
    },
    debugSwitch: {
        label: "Switch the breakpoint on or off",
        applies: (id) => breakpointAtCursor(id) !== undefined,
        run: switchOff,
    },
    debugCopy: { label: "Copy the call stack and the variables", applies: (id) => !isIdle(id), run: (id) => void copyState(id) },
};

export const debuggerTab: TabKind<DebuggerState> = {
    name: "Debugger",
    icon: "debugger",
    // The tab can only be opened from a connection or a program.
    beginnings: [],
    restore: restoreDebugger,
    useSigns(id, { connection }) {
        const on = useConnection(connection);
        const { debugState, lacks } = useDebugging(id);
        // The order sets the priority: anything lacking shows as failed whatever the state. An
        // idle debugger gets no mark, and a state other than idle and stopped counts as running.
        const mark = lacks ? "failed" : debugState === "idle" ? undefined : debugState === "stopped" ? "stopped" : "running";
        return {
            engine: on?.engine,
            place: on?.name ?? "its connection is gone",
            isConnected: debugState !== "idle",
            ...(mark && { mark }),
        };
    },
    commands,
    render: (props) => (
        <PlSqlDebuggerTab
            {...props}
            ref={(handle) => {
                // This callback is new on each render, so React runs the old cleanup and then
                // registers the handle again under the same id.
                if (handle) {
                    handles.set(props.id, handle);
                }
                // React calls this function when the ref is detached, so no handle of an unmounted
                // tab stays in the map.
                return () => void handles.delete(props.id);
            }}
        />
    ),
};
