/*
 * Shows a clone from its start to its end, whether it copies a database or builds one from a
 * blueprint. The run supplies status, step and times, and the tables supply the progress; nearly
 * everything on the page is derived from these two on each render. Tables are weighed by size to
 * get a total share and a remaining time, and their differences decide what is highlighted at the
 * end. The only state of its own is the table the user picked. The buttons change with the status:
 * cancelling while the clone is under way, then going back, comparing, removing or opening.
 */
import { useMemo, useState, type MouseEvent, type ReactNode } from "react";
import type { CloneRun, CloneTable } from "../../backend/database-clone/requests.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { changeText, sizeText } from "../files/fileFacts.ts";
import { nameOfPath } from "../files/paths.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { Icon, type IconName } from "../pieces/Icon.tsx";
import { RandomDotmSpinner } from "../pieces/RandomDotmSpinner.tsx";
import { Badge, EngineSign, Ring, Track } from "../pieces/Signs.tsx";
import { counted, shownDuration } from "../pieces/shownTimes.ts";
import { blueprintName } from "../database-blueprint/blueprintState.ts";
import { hintOf } from "../workspace/commands.ts";
import { keepFree } from "../pieces/toasts.tsx";
import { cloneRequests } from "./cloneRequests.ts";
import { cloneAgain, compareWithOriginal, copyLabel, differing, isUnderWay, openCopy, removeCopy, type ShownClone } from "./cloneRuns.ts";
import { labelsOf, tableKey } from "./cloneState.ts";
import { TableRows } from "./TableRows.tsx";

/** Before this, an estimate of the remaining time would be useless: a time in milliseconds, and a share of the work. */
const surelyBegun = 1500;
/**
 * A fiftieth of the work: of 1,000 MB, at least 20 MB must be done before a time is shown.
 */
const surelyTold = 0.02;

/**
 * Statuses without a picture are those of a clone still under way, which get the spinner instead.
 */
const pictures: Partial<Record<CloneRun["status"], IconName>> = { succeeded: "succeeded", failed: "crossed", cancelled: "failed" };

/** An icon for the state of a clone. */
export function StatusIcon({ status }: Pick<CloneRun, "status">): ReactNode {
    const picture = pictures[status];
    return picture ? (
        <i className="clone-status" data-status={status}>
            <Icon name={picture} size={20} />
        </i>
    ) : (
        <RandomDotmSpinner size={20} color="var(--accent)" />
    );
}

/** The work for a table: its size in bytes, or its rows if the engine doesn't report a size. */
const weightOf = ({ bytes, rows = 0 }: CloneTable): number => bytes ?? rows;

/** The share of a table that has been copied. Undefined if the database hasn't counted its rows. */
const shareOf = ({ copied, rows }: CloneTable): number | undefined => (rows ? Math.min(1, copied / rows) : undefined);

/**
 * A table counts nothing while it waits, a part while it is copied, and its full weight
 * afterwards. With 4,000 bytes and 250 of 1,000 rows copied, the result is 1,000. A table whose
 * rows haven't been counted adds nothing until it is finished, since its share is unknown. The
 * share is capped at 1, as the catalog's number is an estimate and more rows may be copied than it
 * says.
 */
function doneOf(table: CloneTable): number {
    const weight = weightOf(table);
    return table.state === "waiting" ? 0 : table.state === "copying" ? weight * (shareOf(table) ?? 0) : weight;
}

interface Progress {
    done: number;
    all: number;
}

/**
 * Adds up only the tables whose rows are taken. Tables that are left out or stay empty would
 * otherwise hold the total below its end, although no rows are copied for them.
 */
function progressOf(tables: readonly CloneTable[]): Progress {
    const taken = tables.filter(({ take }) => take === "rows");
    return {
        done: taken.reduce((sum, table) => sum + doneOf(table), 0),
        all: taken.reduce((sum, table) => sum + weightOf(table), 0),
    };
}

/**
 * Projects the pace of this step onto the work that remains. After 30,000 ms with 25 of 100 done,
 * 75 are left at 1,200 ms each, so 90,000 ms remain, rounded up to a full second. Time is counted
 * from the start of the step, because reading and creating the structure say nothing about the
 * speed of copying. The text ends with a space since another sentence follows it.
 */
function timeLeft({ ms, stepBegan }: CloneRun, { done, all }: Progress): string {
    const passed = ms - stepBegan;
    return passed < surelyBegun || done < all * surelyTold
        ? ""
        : `About ${shownDuration(Math.ceil(((passed / done) * (all - done)) / 1000) * 1000)} left. `;
}

/** Without its rows, a table has no size. After the check, the real number of rows replaces the catalog's estimate. */
function asCopied(table: CloneTable): CloneTable {
    if (table.take !== "rows") {
        return { ...table, rows: 0, bytes: undefined };
    }
    // A table that is still being copied, or that differs, keeps the number from the catalog.
    return table.state === "checked" && table.difference === undefined ? { ...table, rows: table.copied } : table;
}

/** Describes the current step. */
function doing(run: CloneRun, tables: readonly CloneTable[]): string {
    const labelOf = labelsOf(tables);
    const taken = tables.filter(({ take }) => take === "rows");
    switch (run.step) {
        case "reading":
            return "Reading the structure.";
        case "structure":
            // The list of tables can be empty in this step, and then the sentence does without a
            // number rather than speaking of 0 tables.
            return tables.length === 0
                ? "Creating the tables."
                : `Creating ${counted(tables.filter(({ take }) => take !== "nothing").length, "table")}.`;
        case "rows": {
            const table = taken.find(({ state }) => state === "copying");
            // Counts every table that is no longer waiting, including the one being copied. With
            // three finished and one under way of ten, the text says "table 4 of 10".
            const begun = taken.filter(({ state }) => state !== "waiting").length;
            // Between two tables none may be in the copying state, so there is a sentence without
            // a name.
            return table
                ? `Copying ${labelOf(table)}, table ${begun.toLocaleString("en")} of ${taken.length.toLocaleString("en")}.`
                : "Copying the rows.";
        }
        case "keys":
            return "All rows have been copied. Creating indexes, foreign keys and triggers.";
        case "checking": {
            const checked = tables.filter(({ state }) => state === "checked").length;
            return `Comparing both, ${checked.toLocaleString("en")} of ${counted(tables.length, "table")}.`;
        }
    }
}

/** Describes what remains of a clone that has ended. */
function leftText(run: CloneRun, whenMade: string): string {
    // This has to be tested before the general case, because "perhaps" is a truthy string and
    // would otherwise read as a database that certainly exists.
    if (run.isMade === "perhaps") {
        return `The server didn't say whether it created ${copyLabel(run)}. If it did, the database is empty.`;
    }
    return run.isMade ? whenMade : "Nothing has been created.";
}

/**
 * Puts the state of the run into one heading, with a smaller line for what follows from it. What
 * the sentence says about tables at the end rests on their state and difference after the check.
 */
function Standing({ shown }: { shown: ShownClone }): ReactNode {
    const { run, tables } = shown;
    const name = copyLabel(run);
    const others = differing(tables);
    const labelOf = labelsOf(tables);
    // A table that was removed before the clone started wasn't compared.
    const taken = tables.filter(({ take, state }) => take !== "nothing" && state === "checked").length;
    // The source is either a place or a blueprint, and the presence of the key tells which. A
    // build has no original, so the sentences about equality are left out for it.
    const isBuilt = "blueprint" in run.source;
    switch (run.status) {
        // The remaining time is shown only while rows are copied, because the weights of the
        // tables measure nothing else.
        case "running":
            return (
                <h1>
                    {doing(run, tables)}
                    <small className="muted">
                        {run.step === "rows" && timeLeft(run, progressOf(tables))}It continues if you close this tab.
                    </small>
                </h1>
            );
        // The name is only used if something has been made, since there is no database to speak of
        // before that.
        case "cancelling":
            return <h1>{run.isMade ? `Stopping the clone ${name}.` : "Stopping the clone."}</h1>;
        // The wording depends on how many tables differ. Of 12 tables, none gives "Its 12 tables
        // equal the original", one is named outright, and three give "3 of its 12 tables differ".
        // The singular needs its own verb: "Its 1 table equals the original".
        case "succeeded":
            return (
                <h1>
                    {name} has been created{isBuilt ? " from the blueprint" : ""}.{" "}
                    {isBuilt
                        ? ""
                        : others.length === 0
                          ? `Its ${counted(taken, "table")} equal${taken === 1 ? "s" : ""} the original.`
                          : others.length === 1
                            ? `One of its ${counted(taken, "table")} differs: ${labelOf(others[0]!)}.`
                            : `${others.length.toLocaleString("en")} of its ${counted(taken, "table")} differ.`}
                    {!isBuilt && <small className="muted">Rows were counted and checksums compared on both sides after copying.</small>}
                </h1>
            );
        case "cancelled":
            return (
                <h1>
                    The clone was cancelled.
                    <small className="muted">{leftText(run, `${name} still exists, with everything copied so far.`)}</small>
                </h1>
            );
        // The role makes screen readers announce the failure at once, while the other states rely
        // on the status region around them.
        case "failed":
            return (
                <h1 role="alert">
                    <span className="failed">The clone stopped.</span> {run.why}
                    <small className="muted">{leftText(run, `${name} still exists, but is incomplete.`)}</small>
                </h1>
            );
    }
}

const Done = ({ children }: { children: ReactNode }): ReactNode => (
    <>
        <Icon name="done" />
        {children}
    </>
);

/**
 * The order of the checks matters. A table that was left out has nothing to report, a difference
 * outweighs any state, and only then does it matter whether rows were to be copied. The states at
 * the end therefore apply only to tables taken with their rows and without a known difference.
 */
function Outcome({ table, isOver }: { table: CloneTable; isOver: boolean }): ReactNode {
    const { take, state, copied, difference } = table;
    if (take === "nothing") {
        return <span className="muted">Left out</span>;
    }
    // Tested before the tables without rows, so that a difference in structure isn't hidden behind
    // "Empty, as you chose".
    if (difference !== undefined) {
        return (
            <span className="failed clone-outcome">
                <Icon name="failed" />
                {difference}
            </span>
        );
    }
    if (take === "structure") {
        return state === "checked" ? <Done>Empty, as you chose</Done> : <span className="muted">Stays empty</span>;
    }
    switch (state) {
        // A run that stopped early leaves tables in this state, and "Waiting" would promise a copy
        // that no longer comes.
        case "waiting":
            return <span className="muted">{isOver ? "Not copied" : "Waiting"}</span>;
        case "copying": {
            // An unknown share shows the bare number of rows. A known one shows a bar and a
            // rounded percentage: 256 of 1,000 rows give 26 %.
            const share = shareOf(table);
            return isOver ? (
                <span className="muted">{counted(copied)} copied</span>
            ) : (
                <>
                    <Ring label="Running" />
                    {share === undefined ? (
                        `${counted(copied)} so far`
                    ) : (
                        <>
                            <Track share={share} label={`Rows of ${table.name}`} />
                            {Math.round(share * 100)} %
                        </>
                    )}
                </>
            );
        }
        case "copied":
            return <Done>Copied</Done>;
        case "checked":
            return <Done>Equal</Done>;
    }
}

/**
 * The heading and buttons for what can be done next. While the clone is under way this means
 * cancelling it; afterwards it depends on what was made, on how the run ended and on the chosen
 * table.
 */
function Next({ id, shown, chosen }: { id: string; shown: ShownClone; chosen: CloneTable | undefined }): ReactNode {
    const { run } = shown;
    const name = copyLabel(run);
    if (isUnderWay(run)) {
        // A cancel is already on its way, so the buttons stay visible but disabled until the run
        // has ended.
        const isEnding = run.status === "cancelling";
        // The button that started the clone was in the same place, so the second click of a double click is ignored.
        const cancel =
            (keeps: boolean) =>
            ({ detail }: MouseEvent): void =>
                void (detail < 2 && cloneRequests.cancel(id, keeps));
        // Keeping the copy is offered only once it surely exists. The strict comparison matters,
        // as "perhaps" would pass a plain test for truth. A click by keyboard has a detail of 0,
        // so it passes the guard against double clicks.
        return (
            <>
                <h2>{run.isMade === true ? `${name} is incomplete` : "Nothing has been created yet"}</h2>
                <span className="push" />
                {run.isMade === true && (
                    <button type="button" className="plain-button" disabled={isEnding} onClick={cancel(true)}>
                        Cancel and keep the incomplete copy
                    </button>
                )}
                <button
                    type="button"
                    className="plain-button"
                    disabled={isEnding}
                    data-hint={hintOf("cancelClone")}
                    onClick={cancel(false)}
                >
                    {run.isMade === true ? `Cancel and remove ${name}` : "Cancel"}
                </button>
            </>
        );
    }
    // A table without a difference can be chosen as well, but there is nothing to compare in it,
    // so it is treated as if none were chosen.
    const isOther = chosen?.difference !== undefined;
    // Removing is offered even if the server left open whether the database was made, because it
    // may exist. Opening needs certainty and is replaced by the comparison while a differing table
    // is chosen. After a success, a push button marks the likely next step, either comparing or
    // opening.
    return (
        <>
            {isOther && (
                <>
                    <h2>{labelsOf(shown.tables)(chosen)}</h2>
                    <small>
                        {counted(chosen.copied)} in {name}
                    </small>
                </>
            )}
            <span className="push" />
            <button type="button" className="plain-button" onClick={() => void cloneAgain(id, run)}>
                {"blueprint" in run.source ? "Back to the blueprint" : "Clone again"}
            </button>
            {isOther && (
                <button type="button" className="push-button" onClick={() => void compareWithOriginal(run, chosen)}>
                    Compare its rows
                </button>
            )}
            {run.isMade && run.status !== "succeeded" && (
                <button type="button" className="plain-button" onClick={() => void removeCopy(id, run)}>
                    Remove {name}…
                </button>
            )}
            {!isOther && run.isMade === true && (
                <button
                    type="button"
                    className={run.status === "succeeded" ? "push-button" : "plain-button"}
                    onClick={() => void openCopy(run)}
                >
                    Open {name}
                </button>
            )}
        </>
    );
}

/** Shows a clone that has started: its progress, table by table, and its differences at the end. */
export function CloneDatabaseProgressDialog({ id, shown }: { id: string; shown: ShownClone }): ReactNode {
    const { run, tables } = shown;
    const { source: from } = run;
    // A blueprint has no source connection. The hook is still called, with undefined, because
    // hooks must run on every render; an undefined source then hides that part of the bar.
    const source = useConnection("connection" in from ? from.connection : undefined);
    const server = useConnection(run.copy.connection);
    const others = differing(tables);
    const [picked, choose] = useState<string>();
    // Until the user picks a table, the first one that differs is chosen, so its comparison is at
    // hand as soon as a difference is known. A pick stays in force even when further differences
    // turn up.
    const chosen = picked ?? (others[0] && tableKey(others[0]));
    const isOver = !isUnderWay(run);
    // Remembered so that the rows get the same array again while the tables haven't changed, for
    // instance when only the pick has.
    const copied = useMemo(() => tables.map(asCopied), [tables]);
    // Uses the tables as reported, not the adjusted ones for display, in which those without rows
    // have lost their size.
    const progress = progressOf(tables);
    // Without a single size the weights are numbers of rows, and the footer must not show them as
    // bytes.
    const hasSizes = tables.some(({ bytes }) => bytes !== undefined);
    // Only tables that were checked count as equal; one that was never compared has no difference
    // either.
    const equal = tables.filter(({ state, difference }) => state === "checked" && difference === undefined).length;
    // The bar is guarded against dividing by 0 when no work is known, as before the tables have
    // been read. The key makes React build the buttons anew when the run ends, so none of the
    // cancel buttons lives on as a different one in its place. The end shown in the footer is the
    // start plus the duration: a run begun at 10:00:00 that took 90,000 ms ended at 10:01:30.
    return (
        <div className="clone-page">
            <div className="bar clone-bar" data-region="bar">
                <span className="muted" data-rare>
                    {"blueprint" in from ? "Make" : "Clone"}
                </span>
                {source && (
                    <span className="connection">
                        <EngineSign engine={source.engine} />
                        <span>{source.name}</span>
                        <small>{("database" in from && from.database) || source.database}</small>
                    </span>
                )}
                {source?.production && <Badge kind="error">Production</Badge>}
                {source && <span className="muted">to</span>}
                {source && server && (
                    <>
                        <span className="connection">
                            <EngineSign engine={server.engine} />
                            <span>{server.name}</span>
                        </span>
                        <span className="muted">as</span>
                    </>
                )}
                <b data-hint={run.copy.name}>{nameOfPath(run.copy.name)}</b>
                {"blueprint" in from && (
                    <>
                        {server && (
                            <>
                                <span className="muted">on</span>
                                <span className="connection">
                                    <EngineSign engine={server.engine} />
                                    <span>{server.name}</span>
                                </span>
                            </>
                        )}
                        <span className="muted">from</span>
                        <span className="connection">
                            <Icon name="blueprint" />
                            <span>{blueprintName(from.blueprint)}</span>
                        </span>
                    </>
                )}
            </div>
            <div className="sentence clone-standing" role="status">
                <StatusIcon status={run.status} />
                <Standing shown={shown} />
            </div>
            {!isOver && <Track share={progress.all === 0 ? 0 : progress.done / progress.all} label="Clone" />}
            {run.notes.length > 0 && (
                <section className="clone-notes" aria-label="What is different in the copy">
                    <div className="panel-head">
                        <h2>What is different in the copy</h2>
                        <span className="push" />
                        <IconButton
                            icon="copy"
                            label="Copy these lines"
                            onClick={() => void navigator.clipboard.writeText(run.notes.join("\n"))}
                        />
                    </div>
                    <ul>
                        {run.notes.map((note) => (
                            <li key={note}>{note}</li>
                        ))}
                    </ul>
                </section>
            )}
            <div className="clone-tables" data-region="content">
                {tables.length > 0 && (
                    <TableRows
                        tables={copied}
                        chosen={chosen}
                        choose={choose}
                        isUrgent={({ difference }) => difference !== undefined}
                        outcome={(table) => <Outcome table={table} isOver={isOver} />}
                    />
                )}
            </div>
            <section ref={keepFree} className="panel" data-region="panel" aria-label="The clone">
                <div className="panel-head">
                    <Next key={String(isOver)} id={id} shown={shown} chosen={tables.find((table) => tableKey(table) === chosen)} />
                </div>
            </section>
            <footer className="script-status">
                <span>
                    {isOver
                        ? run.status === "succeeded" && equal > 0 && `${counted(equal, "table")} ${equal === 1 ? "is" : "are"} equal`
                        : hasSizes && `${sizeText(progress.done)} of ${sizeText(progress.all)}`}
                </span>
                <span className="status-position">
                    {isOver
                        ? `${run.status === "succeeded" ? "Done" : "Ended"} at ${changeText(run.started + run.ms)}, after ${shownDuration(run.ms)}`
                        : `Started at ${changeText(run.started)}`}
                </span>
            </footer>
        </div>
    );
}
