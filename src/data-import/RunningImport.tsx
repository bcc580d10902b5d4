/*
 * Shows an import from its start to its end, drawn from the run and its list of left-out rows.
 * RunningImport lays out the page: Standing words the current state, the track and the list show
 * the progress, and Next offers the cancel or, once the import has ended, the way onward. The
 * names of the file, the target and the reading options come from the run's own plan and place and
 * not from the tab's state, so they describe the import that was started. Nothing is stored here;
 * the buttons pass the id or the run on.
 */
import type { ReactNode } from "react";
import { startDatabase } from "../../backend/connections/savedConnection.ts";
import { encodings, type Encoding } from "../../backend/data-import/encodingNames.ts";
import type { FilePlan } from "../../backend/data-import/importTypes.ts";
import type { ImportRun } from "../../backend/data-import/requests.ts";
import { ConnectionLabel } from "../connections/ConnectionLabel.tsx";
import { useConnection } from "../connections/connectionStore.ts";
import { nameOfPath } from "../files/paths.ts";
import { Icon } from "../pieces/Icon.tsx";
import { Ring, Track } from "../pieces/Signs.tsx";
import { counted, shownDuration } from "../pieces/shownTimes.ts";
import { hintOf } from "../workspace/commands.ts";
import { keepFree } from "../pieces/toasts.tsx";
import { importRequests } from "./importRequests.ts";
import { forgetRun, isUnderWay, saveLeftOut, showRows, type ShownRun } from "./importRuns.ts";
import { delimiterName } from "./ReadAs.tsx";
import { CopyRows, RowList } from "./RowList.tsx";

/** An earlier estimate of the time left would be worthless (in milliseconds). If less than 1% is done, it needs more time. */
const surelyBegun = 1500;
/**
 * Applies while less than 1% of the rows are done: with so few rows, the average time per row says
 * little.
 */
const wellUnderWay = 15_000;

/** Returns a text such as "Days before months, Windows-1252, semicolon". */
function howItIsRead({ form, columns }: FilePlan): string {
    // The first column that has an order speaks for the whole file. The comparison with undefined
    // matters, because false is a real answer: month first.
    const order = columns.find(({ dayFirst }) => dayFirst !== undefined)?.dayFirst;
    // A workbook is described by its sheet, other files by their encoding. Only delimited files
    // add a separator, with the name that ReadAs uses, so ";" gives "semicolon". Parts that don't
    // apply are dropped before joining and leave no stray commas.
    const parts = [
        order === undefined ? "" : order ? "days before months" : "months before days",
        form.kind === "xlsx" ? form.sheet : encodings[form.encoding as Encoding],
        form.kind === "delimited" ? delimiterName(form.delimiter).toLowerCase() : "",
    ];
    const text = parts.filter((part) => part !== "").join(", ");
    // Only the first letter is raised. Lowercasing the rest would spoil names of sheets and
    // encodings.
    return text.charAt(0).toUpperCase() + text.slice(1);
}

/**
 * Projects the average time per row onto the remaining rows. The text ends with a space because
 * Standing puts another sentence right after it.
 */
function timeLeft({ written, leftOut, rows, ms }: ImportRun): string {
    // Rows that were left out took time too, so they count as done.
    const done = written + leftOut;
    // With 900 rows written, 100 left out, 10,000 in all and 5,000 ms gone, 1% is passed and 1,500
    // ms suffice. A row takes 5 ms, the other 9,000 take 45,000 ms, and rounding up to whole
    // seconds keeps that. With 50 rows done, nothing would be shown before 15,000 ms. The test for
    // zero comes first and prevents a division by it, and the maximum prevents a negative time if
    // more rows are done than were expected.
    return done === 0 || ms < (done < rows / 100 ? wellUnderWay : surelyBegun)
        ? ""
        : `About ${shownDuration(Math.ceil(((ms / done) * Math.max(0, rows - done)) / 1000) * 1000)} left. `;
}

/**
 * Gives each state of the run its own heading. `why` is shown only after a failure, `remains`
 * after a failure or a cancel, and `notes` once the import is done.
 */
function Standing({ run }: { run: ImportRun }): ReactNode {
    const { state, written, fitting, ms, why, notes, place, isLasting, remains } = run;
    const { table } = place;
    switch (state) {
        // Counts written rows against those that fit, while the track also includes rows that were
        // left out. So the track can advance although this number stands still.
        case "running":
            return (
                <h1 className="sentence">
                    {written.toLocaleString("en")} of {counted(fitting)} imported.
                    <small className="muted">{timeLeft(run)}It continues if you close this tab.</small>
                </h1>
            );
        // Cancelling is a state of its own because undoing may take long. If `isLasting` is set,
        // the heading speaks only of stopping, as written rows aren't taken back one by one.
        case "cancelling":
            return (
                <h1 className="sentence">
                    <Ring /> {isLasting ? "Stopping the import" : "Removing the imported rows"}
                    {!isLasting && <small className="muted">This can take a while if there are many rows.</small>}
                </h1>
            );
        case "done":
            return (
                <h1 className="sentence">
                    {counted(written)} imported into {table}.
                    <small className="muted">{[`It took ${shownDuration(ms)}.`, ...notes].join(" ")}</small>
                </h1>
            );
        case "cancelled":
            return (
                <h1 className="sentence">
                    The import was cancelled.
                    <small className="muted">{remains}</small>
                </h1>
            );
        // The role makes screen readers announce the failure, even if the focus is elsewhere.
        case "failed":
            return (
                <h1 className="sentence" role="alert">
                    <span className="failed">
                        <Icon name="failed" size={17} /> The import stopped.
                    </span>{" "}
                    {why}
                    <small className="muted">{remains}</small>
                </h1>
            );
    }
}

/**
 * While an import is running, shows what a cancel would do; afterwards, the next steps. These are at the right, where the import was started,
 * but the cancel isn't: a double click on the start would hit it, and a late cancel would hit the next step.
 */
function Next({ id, run }: { id: string; run: ImportRun }): ReactNode {
    const { state, place, isLasting } = run;
    const { table, isNew } = place;
    // The cancel button stays in place but is disabled while cancelling, so a second click can't
    // send the request again.
    if (state === "running" || state === "cancelling") {
        // There are three cases. A new table is removed by a cancel, whether `isLasting` is set or
        // not. In an existing table the rows stay if `isLasting` is set, and are removed
        // otherwise. The heading and the button test `isNew` first and must keep the same order,
        // or they would contradict each other.
        const stays = isLasting && !isNew;
        return (
            <>
                <h2>
                    {isNew
                        ? `${table} is only partly filled`
                        : stays
                          ? `${table} can't undo changes: imported rows will stay`
                          : `Others will see the rows in ${table} once the import is finished`}
                </h2>
                <button
                    type="button"
                    className="plain-button"
                    disabled={state === "cancelling"}
                    data-hint={hintOf("cancelImport")}
                    onClick={() => void importRequests.cancel(id)}
                >
                    {isNew
                        ? `Cancel and remove ${table}`
                        : stays
                          ? "Cancel and keep the imported rows"
                          : "Cancel and remove the imported rows"}
                </button>
            </>
        );
    }
    // The import has ended: done, cancelled or failed. Going back to the file is possible after
    // each of these, but the rows are offered only when it is done. ImportPage returns to the
    // preparation as soon as there is no run for this id.
    return (
        <>
            <span className="push" />
            <button type="button" className="plain-button" onClick={() => void forgetRun(id)}>
                Back to the file
            </button>
            {state === "done" && (
                <button type="button" className="push-button" data-focus onClick={() => showRows(run)}>
                    Show {table}
                </button>
            )}
        </>
    );
}

/** An import that has started. */
export function RunningImport({ id, shown }: { id: string; shown: ShownRun }): ReactNode {
    // `listed` can be shorter than the number of rows left out. With 2,500 left out and 1,000
    // listed, the heading gives the full count and a note says that the first 1,000 are listed.
    // Copying covers the listed ones only.
    const { run, listed } = shown;
    // The track divides by at least 1, so a file without rows causes no division by zero, and it
    // is capped at 1 in case more rows are handled than `rows` says. The speed in the footer needs
    // 1,500 ms and a written row: 30,000 rows in 6,000 ms give 5,000 rows/s.
    const { place, plan, written, leftOut, rows, ms } = run;
    // The connection may be unknown. Then its label is omitted, but the table and the progress are
    // still shown.
    const connection = useConnection(place.connection);
    return (
        <>
            <div className="bar import-bar" data-region="bar">
                <span className="muted" data-rare>
                    Import
                </span>
                <span className="connection">
                    <Icon name="file" />
                    <span>{nameOfPath(plan.file)}</span>
                </span>
                <span className="muted">into</span>
                {connection && <ConnectionLabel connection={connection} database={place.database ?? startDatabase(connection)} />}
                <b>{place.table}</b>
            </div>
            <Standing run={run} />
            {isUnderWay(shown) && <Track share={Math.min(1, (written + leftOut) / Math.max(1, rows))} label="Import" />}
            <div className="import-left-out" data-region="content">
                {leftOut > 0 && (
                    <>
                        <div className="panel-head">
                            <h2>
                                {run.state === "failed"
                                    ? `${counted(leftOut)} didn't fit`
                                    : `${counted(leftOut)} left out${isUnderWay(shown) ? " so far" : ""}`}
                            </h2>
                            {leftOut > listed.length && <small>The first {listed.length.toLocaleString("en")} are listed</small>}
                            <CopyRows rows={listed} kind={plan.form.kind} />
                            {run.state === "done" && (
                                <button type="button" className="plain-button" onClick={() => void saveLeftOut(id, run)}>
                                    Save these rows as a file
                                </button>
                            )}
                        </div>
                        <RowList rows={listed} kind={plan.form.kind} />
                    </>
                )}
            </div>
            <section ref={keepFree} className="panel" data-region="panel" aria-label="The import">
                <div className="panel-head">
                    <Next id={id} run={run} />
                </div>
            </section>
            <footer className="script-status">
                <span>{ms >= surelyBegun && written > 0 && `${Math.round((written / ms) * 1000).toLocaleString("en")} rows/s`}</span>
                <span className="status-position">{howItIsRead(plan)}</span>
            </footer>
        </>
    );
}
