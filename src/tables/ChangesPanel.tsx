/*
 * Lists the unsaved row changes of a table with the SQL written for them, and tells beside a row
 * why saving it was refused or how it conflicts with somebody else's change. ChangesPanel picks a
 * limited set of rows from the model, asks the backend for their statements and hands each row its
 * own share through Statement. The texts arrive later than the rows, so a row can stand there
 * without its SQL for a moment. The decision about a conflict goes back into the model through
 * keepTheirs and keepMine.
 */
import { memo, useEffect, useMemo, useState, type ReactNode } from "react";
import type { Conflict, Saved, WrittenEdit } from "../../backend/table-explorer/requests.ts";
import { changeKind } from "../grid/gridView.ts";
import type { RowChange } from "../grid/rowChanges.ts";
import { useGrid } from "../grid/useGrid.ts";
import { ConflictNote, WaitingChange, WaitingChanges } from "../grid/WaitingChanges.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { conflictsIn, editsOf, keepMine, keepTheirs, refusedIn } from "./pendingChanges.ts";
import { SqlText } from "./SqlText.tsx";
import type { TableModel } from "./tableModel.ts";
import { tableRequests } from "./tableRequests.ts";

/** At most this many statements are shown. The rest are only counted. */
const mostShown = 300;

/**
 * NULL stands without quotes, so it differs from a text that reads "NULL". Texts are cut after 60
 * characters.
 */
const shown = (value: string | null): string => (value === null ? "NULL" : `"${value.slice(0, 60)}"`);

function refusalText({ why, stays = [], isPartlySaved }: NonNullable<Saved["refused"]>): string {
    // Both parts can apply at once: the refused row may be half written while the rows before it
    // are already stored. They are then joined with ", and " into one sentence.
    const saved = [
        ...(isPartlySaved ? ["This row may be saved, at least partly"] : []),
        ...(stays.length > 0 ? [`${counted(stays.length)} before it ${stays.length === 1 ? "is" : "are"} saved`] : []),
    ];
    const outcome = saved.length > 0 ? `${saved.join(", and ")}, since this table has no transactions.` : "Nothing was saved.";
    const next = isPartlySaved ? " Refresh the rows before you save it again." : "";
    // The reason may or may not end with a dot. The pattern replaces an existing one or adds one,
    // so both "Too long" and "Too long." become "Too long.".
    return `${why.replace(/\.?$/, ".")} ${outcome}${next}`;
}

function theirChange({ now }: Conflict): string {
    // Without current values there is nothing to compare, and the possible causes can't be told
    // apart here, so the text names them all.
    if (!now) {
        return "Somebody else has deleted this row or changed its key, or you may not change it.";
    }
    const values = Object.entries(now).map(([name, value]) => `${name} is now ${shown(value)}`);
    return `Somebody else has changed this row: ${values.join(", ")}.`;
}

interface StatementProps {
    model: TableModel;
    /** The row's name. */
    name: string;
    kind: ReturnType<typeof changeKind>;
    /**
     * Undefined until the backend has answered for this row. Otherwise it holds either the SQL or
     * the problem that kept it from being written.
     */
    written: WrittenEdit | undefined;
    /**
     * Passed as finished text, because memo compares props by identity and equal strings count as
     * the same.
     */
    refusal: string | undefined;
    conflict: Conflict | undefined;
}

/** Memoized, because there may be hundreds of statements and each key press in the grid would render all of them. */
const Statement = memo(function Statement({ model, name, kind, written, refusal, conflict }: StatementProps): ReactNode {
    return (
        <WaitingChange model={model} name={name} kind={kind}>
            {written && "sql" in written && (
                <pre>
                    <SqlText text={written.sql} />
                </pre>
            )}
            {written && "problem" in written && <p className="failed">{written.problem}</p>}
            {refusal !== undefined && (
                <p className="failed" role="alert">
                    {refusal}
                </p>
            )}
            {conflict && (
                <ConflictNote
                    isThere={conflict.now !== undefined}
                    keepTheirs={() => keepTheirs(model, conflict)}
                    keepMine={() => keepMine(model, conflict)}
                >
                    {theirChange(conflict)}
                </ConflictNote>
            )}
        </WaitingChange>
    );
});

/** Shows the statements that will be executed, with buttons to save or undo them. */
export function ChangesPanel({ tab, model }: { tab: string; model: TableModel }): ReactNode {
    useGrid(model);
    const { rows } = model.changes;
    const conflicts = conflictsIn(model);
    const refused = refusedIn(model);
    // Rows with errors come first, since many thousands of others may follow.
    const inSight = useMemo(() => {
        // A Map keeps the order of first insertion. A refused row that also has a conflict is
        // therefore listed once, in its first place. Names without a waiting change are skipped.
        const shown = new Map<string, RowChange>();
        const show = (name: string): unknown => rows.has(name) && shown.size < mostShown && shown.set(name, rows.get(name)!);
        [...(refused ? [refused.name] : []), ...conflicts.keys()].forEach(show);
        for (const name of rows.keys()) {
            // Ends the walk at the limit, so that thousands of further rows aren't visited for
            // nothing.
            if (shown.size === mostShown) {
                break;
            }
            show(name);
        }
        return shown;
    }, [rows, conflicts, refused]);
    const [written, setWritten] = useState<ReadonlyMap<string, WrittenEdit>>(new Map());
    // Runs again whenever inSight is a new Map, which happens when rows, conflicts or refused
    // change identity. These three must stay the same objects while nothing changes, or every
    // render would send a request.
    useEffect(() => {
        const edits = editsOf(model, inSight);
        const writing = tableRequests.written(tab, model.place, edits);
        // The answers carry no names. They are matched by position, so they must come in the order
        // of the edits. If the request fails, the texts from the last answer stay.
        writing.then(
            (texts) => setWritten(new Map(texts.map((text, at) => [edits[at]!.name, text]))),
            () => {},
        );
        return () => writing.cancel();
    }, [tab, model, inSight]);
    // This return has to follow all hooks, since React needs the same hooks in each render.
    if (rows.size === 0) {
        return null;
    }
    return (
        <WaitingChanges
            title={`${counted(rows.size)} to change`}
            note="One transaction. If a statement doesn't change exactly one row, nothing changes."
            more={
                rows.size > mostShown && (
                    <small className="more-statements">and {counted(rows.size - mostShown, "statement")} more of the same kind</small>
                )
            }
        >
            {[...inSight].map(([name, change]) => (
                <Statement
                    key={name}
                    model={model}
                    name={name}
                    kind={changeKind(change)}
                    written={written.get(name)}
                    refusal={refused?.name === name ? refusalText(refused) : undefined}
                    conflict={conflicts.get(name)}
                />
            ))}
        </WaitingChanges>
    );
}
