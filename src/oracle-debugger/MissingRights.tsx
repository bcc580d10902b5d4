/*
 * Explains why debugging could not start, and offers the ways on. The requirements are listed with
 * their state, and the statements that mend the missing ones are gathered into one script to copy
 * or open. "Check again" starts debugging anew, and accepting a caller does the same after adding
 * its address to the tab's state. "Back to the call" goes through `leaveMissing` instead.
 */
import type { ReactNode } from "react";
import type { Readiness, Requirement } from "../../backend/oracle-debugger/ipcTypesExtensions.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { openScript } from "../objectTree/openObject.ts";
import { Icon, type IconName } from "../pieces/Icon.tsx";
import { SqlText } from "../tables/SqlText.tsx";
import { keepFree } from "../pieces/toasts.tsx";
import { changeState, leaveMissing, startDebugging, stateOf } from "./debuggerStore.ts";

/**
 * Typed as a Record over the states, so the type checker demands a sign for any state that is
 * added to `Requirement`.
 */
const signs: Record<Requirement["state"], { icon: IconName; label: string }> = {
    there: { icon: "done", label: "Granted" },
    missing: { icon: "failed", label: "Missing" },
    untried: { icon: "less", label: "Not tried" },
};

interface Props {
    id: string;
    connection: SavedConnection;
    /**
     * The tab shows this panel for as long as `lacks` is set, in place of the call form and the
     * variables.
     */
    lacks: Readiness;
}

/** The reasons why the database can't be debugged, with the statements that fix them. */
export function MissingRights({ id, connection, lacks: { login, requirements, stranger } }: Props): ReactNode {
    // Requirements that are "untried" are listed but not counted: with two missing and one
    // untried, the heading says "2 things are missing". If "Call back" is the one thing missing,
    // the heading speaks of the connection instead of the login, as no right of the login is the
    // cause.
    const missing = requirements.filter(({ state }) => state === "missing");
    // A requirement without `mend` adds no line. If none of the missing ones has any, this is "",
    // which hides the box, its two buttons and the sentence about the administrator.
    const fixes = missing.flatMap(({ mend }) => mend ?? []).join("\n");
    // Accepts calls from `address` and tries again at once.
    function trust(address: string): void {
        // The list is read from the store at the time of the click, not from the last render, and
        // is copied with the address at its end. The tab's state has to exist at that moment.
        changeState(id, { callers: [...stateOf(id)!.callers, address] });
        // Has to come after the change: it is given only the ID, so the new address can reach it
        // only through the stored state.
        void startDebugging(id);
    }
    return (
        <section ref={keepFree} className="panel debug-rights selectable" data-region="panel" aria-label="What is missing">
            <h1 className="sentence">
                {missing.length === 1 && missing[0]!.name === "Call back"
                    ? `${connection.name} could not call back to this computer.`
                    : `The login ${login} can't debug yet: ${missing.length === 1 ? "1 thing is" : `${missing.length} things are`} missing.`}
                <small className="muted">
                    Nothing was started.
                    {fixes !== "" && ` An administrator of ${connection.name} can run the statements.`}
                </small>
            </h1>
            <div className="debug-needs">
                <ol>
                    {requirements.map(({ name, state, text }) => (
                        <li key={name} data-state={state}>
                            <Icon name={signs[state].icon} label={signs[state].label} />
                            <b>{name}</b>
                            <span>{text}</span>
                        </li>
                    ))}
                </ol>
                <div>
                    {fixes !== "" && (
                        <pre className="sql-box">
                            <SqlText text={fixes} />
                        </pre>
                    )}
                    <p>
                        {fixes !== "" && (
                            <>
                                <button type="button" className="plain-button" onClick={() => void navigator.clipboard.writeText(fixes)}>
                                    Copy
                                </button>
                                <button
                                    type="button"
                                    className="plain-button"
                                    onClick={() => openScript({ connection, database: undefined }, fixes)}
                                >
                                    Open in a script
                                </button>
                            </>
                        )}
                        {stranger !== undefined && (
                            <button type="button" className="plain-button" onClick={() => trust(stranger)}>
                                Accept calls from {stranger}
                            </button>
                        )}
                        <button type="button" className="plain-button" onClick={() => leaveMissing(id)}>
                            Back to the call
                        </button>
                        <button type="button" className="push-button" onClick={() => void startDebugging(id)}>
                            Check again
                        </button>
                    </p>
                </div>
            </div>
        </section>
    );
}
