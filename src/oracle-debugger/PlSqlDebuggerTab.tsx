/*
 * Puts together the debugger tab: a toolbar, the program text, a panel below it and a status line.
 * It draws on two sources, the tab's `state` with the connection, unit, breakpoints and call, and
 * `debugging`, which describes the current run. While nothing runs, the panel shows the call form
 * and the output of the last call; afterwards it shows variables and the call stack. Choosing a
 * frame in the stack goes through `showFrame`, and the text then follows `debugging.frame`, even
 * into another unit. Nothing below the toolbar is shown until both a connection and a unit are
 * known.
 */
import { Suspense, useEffect, useImperativeHandle, useMemo, type ReactNode, type Ref } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { DebugFrame } from "../../backend/oracle-debugger/ipcTypesRuntime.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { PlaceButton } from "../connections/PlaceButton.tsx";
import { CommandButton } from "../pieces/buttons.tsx";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import type { MenuEntries } from "../pieces/menus.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { Split } from "../pieces/Split.tsx";
import { counted } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { commandEntries } from "../workspace/commandEntries.ts";
import { CallForm } from "./CallForm.tsx";
import DebuggedText from "./DebuggedText.tsx";
import { isSameUnit, type DebuggerState } from "./debuggerState.ts";
import {
    calledRoutine,
    chooseUnit,
    debuggingIn,
    readSource,
    showFrame,
    stateOf,
    useDebuggers,
    useDebugging,
    useSource,
    variableRows,
    type Debugging,
} from "./debuggerStore.ts";
import { MissingRights } from "./MissingRights.tsx";
import { plSqlDebugSnapshot, type PlSqlDebugSnapshot } from "./plSqlDebugSnapshot.ts";
import { UnitButton } from "./UnitButton.tsx";
import { VariableTable } from "./VariableTable.tsx";
import "./debugger.css";

export interface PlSqlDebuggerHandle {
    /** The current state of the program; undefined if none is being debugged. */
    getPlSqlDebugInfo(): PlSqlDebugSnapshot | undefined;
}

/**
 * A frame without a unit is the block that was started from the call form. It has no stored text,
 * so its button in the call stack is disabled.
 */
const frameWords = ({ unit, programName }: DebugFrame): string => (unit ? programName : "Your call");

/**
 * Marks the frame that is shown by comparing its number with `debugging.frame`. For the other
 * frames `aria-current` becomes undefined, which leaves the attribute out. A line number of 0
 * means that the line is unknown, and it isn't shown.
 */
function CallStack({ id, debugging: { callStack, frame } }: { id: string; debugging: Debugging }): ReactNode {
    return (
        <section className="debug-stack">
            <div className="panel-head">
                <h2>Call stack</h2>
            </div>
            <ol>
                {callStack.map((one) => (
                    <li key={one.frameNumber}>
                        <button
                            type="button"
                            aria-current={one.frameNumber === frame || undefined}
                            disabled={!one.unit}
                            onClick={() => void showFrame(id, one.frameNumber)}
                        >
                            <span>{frameWords(one)}</span>
                            {one.lineNumber > 0 && <small>line {one.lineNumber}</small>}
                        </button>
                    </li>
                ))}
            </ol>
            <p className="muted">The program's output appears when the call has ended.</p>
        </section>
    );
}

/**
 * The position serves as the key because two messages may have the same type and content.
 */
function Output({ messages }: Pick<Debugging, "messages">): ReactNode {
    return (
        <section className="debug-output" aria-label="Output">
            <div className="panel-head">
                <h2>Output</h2>
            </div>
            <div className="selectable" role="log">
                {messages.map(({ type, content }, at) => (
                    <pre key={at} data-kind={type}>
                        {content}
                    </pre>
                ))}
            </div>
        </section>
    );
}

/**
 * Chooses what the lower half shows. What is lacking comes first, whatever the debug state is;
 * then idle; and what remains is a run that is starting, running or stopped.
 */
function Panel({ id, state, connection, debugging }: TabPartProps & { connection: SavedConnection }): ReactNode {
    // Both hooks stand above the early returns, because React needs the same hooks in the same
    // order at every render. The rows are only worked out again when `debugging` is another
    // object.
    const rows = useMemo(() => variableRows(debugging), [debugging]);
    // The source of the chosen unit, not of the frame that is shown: the call form needs the
    // routines of the unit to be called.
    const source = useSource(state.connection, state.unit);
    if (debugging.lacks) {
        return <MissingRights id={id} connection={connection} lacks={debugging.lacks} />;
    }
    // `source` can be undefined, "reading", an object with a failure, or one with text and
    // routines. The form needs the last kind and a routine. The hint about missing routines also
    // requires that the source was read, so the paragraph stays empty while reading or after a
    // failure.
    if (debugging.debugState === "idle") {
        const routine = calledRoutine(state, source);
        return (
            <div className="debug-panel" data-region="panel">
                {routine && typeof source === "object" && "routines" in source ? (
                    <CallForm id={id} state={state} routines={source.routines} routine={routine} />
                ) : (
                    <p className="muted debug-hint">
                        {typeof source === "object" && "routines" in source && "It has no routines that can be called from outside."}
                    </p>
                )}
                <Output messages={debugging.messages} />
            </div>
        );
    }
    // Values can only be changed while the program is stopped. In the other two states a status
    // text beside the heading tells what is being waited for.
    const isStopped = debugging.debugState === "stopped";
    return (
        <div className="debug-panel" data-region="panel">
            <section>
                <div className="panel-head">
                    <h2>Variables</h2>
                    {!isStopped && (
                        <small className="muted" role="status">
                            {debugging.debugState === "starting" ? "Waiting for the database to call back" : "The program is running"}
                        </small>
                    )}
                </div>
                <VariableTable id={id} rows={rows} isStopped={isStopped} />
            </section>
            <CallStack id={id} debugging={debugging} />
        </div>
    );
}

interface TabPartProps {
    id: string;
    state: DebuggerState;
    debugging: Debugging;
}

/**
 * Kept outside the component, so it is the same function at every render. The entries are built
 * when it is called, not when the text is shown.
 */
const textMenu = (): MenuEntries => [null, ...commandEntries(["debugBreakpoint", "debugCondition", "debugSwitch", null, "debugToCursor"])];

/**
 * Loads and shows the unit of the chosen frame. Reading starts in an effect and the result arrives
 * through `useSource`, so this renders first as "Reading", then as the text or as a failure with a
 * button to try again.
 */
function Text({ id, state, debugging }: TabPartProps): ReactNode {
    // Uses the frame number as an index, so `callStack` has to be ordered by `frameNumber`,
    // starting at 0. With an empty stack this is undefined.
    const frame = debugging.callStack[debugging.frame];
    // Without a frame, or in the frame of the user's own block, the chosen unit is shown. It is
    // set here, because the tab renders this component only with a unit.
    const unit = frame?.unit ?? state.unit!;
    const { connection, breakpoints } = state;
    // Strings as dependencies: a new `unit` object with the same names must neither start another
    // reading nor filter the breakpoints again.
    const { owner, name } = unit;
    const source = useSource(connection, unit);
    // The text is dropped when the connection is edited to lead to another server.
    const isForgotten = source === undefined;
    // `isForgotten` turns true when the text is dropped, which runs the effect again and reads the
    // text from the new server. The names alone would not have changed.
    useEffect(() => {
        void readSource(connection, { owner, name });
    }, [connection, owner, name, isForgotten]);
    // Memoized because `DebuggedText` draws its marks again whenever this array is another one.
    // Breakpoints in other units are left out, as their line numbers mean nothing in this text.
    const own = useMemo(() => breakpoints.filter((one) => isSameUnit(one.unit, { owner, name })), [breakpoints, owner, name]);
    const { condition, problem, lines } = debugging;
    // Only frame 0 gets a note; in a routine further down the stack it is "". A problem takes
    // precedence over the condition, so with the condition `n > 3` and no problem it reads
    // "Stopped here: n > 3". As a string, it lets the memoized `stand` stay the same object across
    // renders. A new object each time would pull the user's cursor back to the current line.
    const note = frame?.frameNumber === 0 ? (problem ?? (condition === undefined ? "" : `Stopped here: ${condition}`)) : "";
    // A program that was compiled without line numbers has no current line.
    const stand = useMemo(() => (frame?.lineNumber ? { line: frame.lineNumber, note } : undefined), [frame, note]);
    // Undefined is the moment before the effect has started reading, so it looks the same as
    // "reading".
    if (source === undefined || source === "reading") {
        return (
            <p className="opening muted" role="status">
                <Ring /> Reading {name}
            </p>
        );
    }
    if ("failure" in source) {
        return (
            <FailedNotice why={source.failure}>
                <button type="button" className="push-button" onClick={() => void readSource(connection, unit)}>
                    Try again
                </button>
            </FailedNotice>
        );
    }
    return <DebuggedText id={id} unit={unit} text={source.text} breakpoints={own} lines={lines} stand={stand} menu={textMenu} />;
}

function Status({ id, state }: { id: string; state: DebuggerState }): ReactNode {
    // Selects just this tab's cursor. The subscription sits in this small component, so that the
    // tab itself needn't subscribe to cursor moves. There is no entry until a text has been shown,
    // and the position is left out then.
    const cursor = useDebuggers(({ cursors }) => cursors.get(id));
    return (
        <footer className="script-status">
            <span>{counted(state.breakpoints.length, "breakpoint")}</span>
            {cursor && (
                <span className="status-position">
                    Line {cursor.line}, column {cursor.column}
                </span>
            )}
            <span>PL/SQL</span>
        </footer>
    );
}

/** The tab for debugging the stored programs of an Oracle database. */
export default function PlSqlDebuggerTab({ id, state, ref }: TabProps<DebuggerState> & { ref?: Ref<PlSqlDebuggerHandle> }): ReactNode {
    // Undefined if no connection is chosen or it is no longer known. The button for the place is
    // still shown then, so that another one can be chosen.
    const connection = useConnection(state.connection);
    const debugging = useDebugging(id);
    // The program can be started once its text has been read.
    useSource(state.connection, state.unit);
    // Both the run and the breakpoints are looked up when the method is called, so the handle
    // depends on nothing but the ID and still gives the current state. Without a stored state, the
    // breakpoints count as none.
    useImperativeHandle(ref, () => ({ getPlSqlDebugInfo: () => plSqlDebugSnapshot(debuggingIn(id), stateOf(id)?.breakpoints ?? []) }), [
        id,
    ]);
    // Place and unit can only change while nothing runs. The unit button is disabled otherwise,
    // while the place button's callback ignores the choice. It also ignores the choice of the same
    // connection and database; another place is passed to `chooseUnit` without a unit.
    const isIdle = debugging.debugState === "idle";
    return (
        <div className="debugger-page">
            <div className="bar" data-region="bar" role="toolbar" aria-label="Debugger">
                <CommandButton command="debugGo" icon="run" kind="next">
                    {isIdle ? "Start" : "Continue"}
                </CommandButton>
                <CommandButton command="debugStop" icon="cancel" kind="plain">
                    Stop
                </CommandButton>
                <CommandButton command="debugOver" icon="stepOver">
                    Over
                </CommandButton>
                <CommandButton command="debugInto" icon="stepInto">
                    Into
                </CommandButton>
                <CommandButton command="debugOut" icon="stepOut">
                    Out
                </CommandButton>
                <CommandButton command="debugToCursor" icon="toCursor">
                    To cursor
                </CommandButton>
                <span className="gap" />
                <PlaceButton
                    place={state}
                    engine="oracle"
                    writes
                    hint="Debug in another schema, or on another server"
                    choose={(other) =>
                        isIdle && (other.connection !== state.connection || other.database !== state.database) && chooseUnit(id, other)
                    }
                />
                {connection && (
                    <UnitButton
                        connection={connection.id}
                        database={state.database}
                        unit={state.unit}
                        disabled={!isIdle}
                        choose={(unit) => chooseUnit(id, state, unit)}
                    />
                )}
            </div>
            {connection && state.unit ? (
                <>
                    <Split name="debugger" direction="column" sized="last" size={300} label="Height of the panel">
                        <Suspense>
                            <Text id={id} state={state} debugging={debugging} />
                        </Suspense>
                        <Panel id={id} state={state} connection={connection} debugging={debugging} />
                    </Split>
                    <Status id={id} state={state} />
                </>
            ) : (
                <p className="notice" data-region="content">
                    {connection ? "Choose the program to debug above." : "Choose an Oracle connection above."}
                </p>
            )}
        </div>
    );
}
