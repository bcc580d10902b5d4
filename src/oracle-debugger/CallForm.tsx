/*
 * Renders what the debugger will call: a form with one field per argument of the chosen routine,
 * and below it the PL/SQL block that runs. It holds no state of its own: what is shown comes from
 * `state`, and edits go through `changeState` under the tab's `id` and come back as new props. The
 * arguments and the block are two ways to describe one call. As soon as the block is edited by
 * hand, the argument fields are locked until that text is dropped again.
 */
import type { ReactNode } from "react";
import type { DebuggedRoutine, RoutineArgument } from "../../backend/oracle-debugger/ipcTypesSession.ts";
import { callOf, changeState, routineKey } from "./debuggerStore.ts";
import type { DebuggerState } from "./debuggerState.ts";

interface Props {
    id: string;
    /**
     * `state.unit` has to be set if the routine has no name, because the unit's name is then shown
     * in its place.
     */
    state: DebuggerState;
    routines: readonly DebuggedRoutine[];
    /**
     * Has to be one of `routines`: its key is the value of the select, which would otherwise match
     * no option.
     */
    routine: DebuggedRoutine;
}

/**
 * The order of the checks matters: an optional DATE argument gets "its default", not the date
 * example, and an "out" argument says "comes back" whatever its type is. The pattern is only
 * anchored at the start, so `TIMESTAMP(6)` matches as well. An argument without a type is tested
 * as "" and gets "NULL".
 */
const placeholderOf = ({ mode, type = "", isOptional }: RoutineArgument): string =>
    mode === "out" ? "comes back" : isOptional ? "its default" : /^(?:DATE|TIMESTAMP)/.test(type) ? "NULL, or 2027-01-31" : "NULL";

/** The choice of the routine to call, and its arguments. */
export function CallForm({ id, state, routines, routine }: Props): ReactNode {
    // `values` is keyed by argument name, and a name without an entry shows an empty field. An
    // edit copies the other entries and replaces one. Choosing another routine empties `values`
    // and drops `call` in the same change, since both belong to the routine that was chosen
    // before.
    const { call, values, keepsChanges } = state;
    // Compared with undefined rather than tested for truth, so that a block which was emptied by
    // hand ("") still counts as the user's own. The argument fields are disabled then, but
    // `values` is kept, so setting `call` back to undefined brings the fields back as they were.
    const isOwn = call !== undefined;
    return (
        <>
            <section className="debug-arguments" aria-label="What is called">
                <div className="panel-head">
                    <h2>Call</h2>
                    {routines.length > 1 ? (
                        <select
                            className="field"
                            aria-label="Routine"
                            value={routineKey(routine)}
                            onChange={({ target }) => changeState(id, { routine: target.value, call: undefined, values: {} })}
                        >
                            {routines.map((one) => (
                                <option key={routineKey(one)} value={routineKey(one)}>
                                    {one.name}
                                    {one.overload && ` (${one.arguments.map(({ name }) => name).join(", ")})`}
                                </option>
                            ))}
                        </select>
                    ) : (
                        <span>{routine.name || state.unit!.name}</span>
                    )}
                </div>
                <div className="form">
                    {routine.arguments.map((argument) => (
                        <label key={argument.name} className="form-row">
                            <span className="form-label">{argument.name}</span>
                            <input
                                className="field"
                                value={values[argument.name] ?? ""}
                                placeholder={placeholderOf(argument)}
                                disabled={isOwn || argument.mode === "out"}
                                spellCheck={false}
                                autoComplete="off"
                                onChange={({ target }) => changeState(id, { values: { ...values, [argument.name]: target.value } })}
                            />
                            <small className="muted">{argument.type?.replace("(32767)", "")}</small>
                        </label>
                    ))}
                </div>
                {routine.arguments.length === 0 && <p className="muted">It takes no arguments.</p>}
            </section>
            <section className="debug-call" aria-label="What runs">
                <div className="panel-head">
                    <h2>What runs</h2>
                    {isOwn && (
                        <button type="button" className="quiet-button" onClick={() => changeState(id, { call: undefined })}>
                            Create it from the arguments
                        </button>
                    )}
                </div>
                <textarea
                    aria-label="The PL/SQL block that runs"
                    spellCheck={false}
                    value={callOf(state, routine)}
                    onChange={({ target }) => changeState(id, { call: target.value })}
                />
                <label className="check">
                    <input
                        type="checkbox"
                        checked={keepsChanges}
                        onChange={({ target }) => changeState(id, { keepsChanges: target.checked })}
                    />
                    Commit its changes when it ends
                </label>
            </section>
        </>
    );
}
