/*
 * Picks the one thing to say above the preview, in order of urgency. An ambiguous date comes
 * first, then a quoted value that spans lines, then an ambiguous number, each as a question with
 * two buttons; after these come problems, reading progress and the result of the check. An answer
 * goes into the tab's state, and the next render goes through the same order again, so questions
 * follow one another in the same place. Apart from the date and a missing connection, questions
 * and problems wait until the whole file has been read.
 */
import type { MouseEvent, ReactNode } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import { nameOfPath } from "../files/paths.ts";
import { counted, shownSecond } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import type { ImportDraft } from "./importDrafts.ts";
import { importProblem, openColumn, openNumberColumn } from "./importProblems.ts";
import { isNumber } from "./importPlan.ts";
import type { ImportState } from "./importState.ts";
import { newTableName } from "./importTarget.ts";

/**
 * Starts at index 0, so month numbers have to be reduced by one.
 */
const months = "January February March April May June July August September October November December".split(" ");

/** Returns both possible days for a date such as "03/04/2026 07:58". */
function bothDays(date: string): [dayFirst: string, monthFirst: string] {
    // Splits at everything that isn't a digit, so the separator doesn't matter: the example gives
    // 3, 4, 2026, 7 and 58, of which the first two are used. The text has to start with day and
    // month in either order.
    const [first, second] = date.split(/\D+/).map(Number) as [number, number];
    // For 3 and 4 this gives "3 April" and "4 March". Both numbers must be from 1 to 12, as they
    // are when a date can be read either way; a 13 would have no month name.
    return [`${first} ${months[second - 1]}`, `${second} ${months[first - 1]}`];
}

/** The second half of a double click was meant for the previous question, whose buttons were in the same place. */
const isForPrevious = ({ detail }: MouseEvent): boolean => detail > 1;

const allGuessed = "The types are guessed from the complete file. You can change each one.";
const allMatched = "The columns are matched by name. You can change each one.";

/** The most important fact about the file right now, or a question that only the user can answer. */
export function Sentence({ state, setState, draft }: TabProps<ImportState> & { draft: ImportDraft }): ReactNode {
    const { seen, isWhole, checked, isChecked } = draft;
    const engine = useConnection(state.connection)?.engine;
    // Asked even while the file is still being read; the small text then speaks of the rows so
    // far. The answer is stored for the whole file and not for the single column.
    const open = openColumn(draft);
    if (open) {
        const date = open.guess.openDate!;
        const [dayFirst, monthFirst] = bothDays(date);
        // The filter isn't limited to other columns: one that is asked about counts too if it has
        // no order of its own. That is why the number is mentioned only from two on.
        const others = draft.columns.filter(({ column, guess }) => column && guess.openDate !== undefined && column.dayFirst === undefined);
        return (
            <h1 className="sentence asks">
                Is {date.split(/[T ,]/)[0]} in {open.column!.name} {dayFirst} or {monthFirst}?
                <button type="button" className="plain-button" onClick={() => setState({ ...state, dayFirst: true })}>
                    {dayFirst}
                </button>
                <button type="button" className="plain-button" onClick={() => setState({ ...state, dayFirst: false })}>
                    {monthFirst}
                </button>
                <small className="muted">
                    {isWhole ? `All ${counted(seen!.rows)} could be read either way` : "All rows so far could be read either way"}
                    {others.length > 1 && `, in ${others.length} columns`}.
                </small>
            </h1>
        );
    }
    // Until the whole file has been read this stays undefined, so the question waits for the end.
    const joined = isWhole ? seen?.joinedLines : undefined;
    if (joined) {
        const choose = (areQuotesText: boolean, click: MouseEvent): void => {
            if (!isForPrevious(click)) {
                setState({ ...state, known: { ...state.known, areQuotesText } });
            }
        };
        return (
            <h1 className="sentence asks">
                Are lines {joined.from.toLocaleString("en")} to {joined.to.toLocaleString("en")} one row?
                <button type="button" className="plain-button" onClick={(event) => choose(false, event)}>
                    One row
                </button>
                <button type="button" className="plain-button" onClick={(event) => choose(true, event)}>
                    {(joined.to - joined.from + 1).toLocaleString("en")} rows
                </button>
                <small className="muted">A quote opens in the first line and closes in the last, but each line could also be a row.</small>
            </h1>
        );
    }
    // Later rows often settle this.
    const openNumber = isWhole ? openNumberColumn(draft) : undefined;
    if (openNumber) {
        const number = openNumber.guess.openNumber!;
        // Takes the digits before the first separator, with the minus: "1,234" gives "1" and the
        // choice between about 1 thousand and about 1. The number must begin with a digit after an
        // optional minus, since there is no fallback if nothing matches.
        const [whole] = /^-?\d+/.exec(number)!;
        const choose = (isThousands: boolean, click: MouseEvent): void => {
            if (!isForPrevious(click)) {
                // The answer is stored per separator, and earlier answers are kept. For "1,234",
                // "About 1 thousand" sets "," to true, which makes the comma a thousands
                // separator; "About 1" sets it to false.
                const thousands = { ...state.known.thousands, [number.includes(",") ? "," : "."]: isThousands };
                setState({ ...state, known: { ...state.known, thousands } });
            }
        };
        return (
            <h1 className="sentence asks">
                Is {number} in {openNumber.column!.name} about {whole} thousand or about {whole}?
                <button type="button" className="plain-button" onClick={(event) => choose(true, event)}>
                    About {whole} thousand
                </button>
                <button type="button" className="plain-button" onClick={(event) => choose(false, event)}>
                    About {whole}
                </button>
                <small className="muted">
                    The other numbers in the file don't show it.
                    {state.table === undefined && " If it's neither, choose a text type below."}
                </small>
            </h1>
        );
    }
    // A missing connection is reported at once, even during reading. Other problems are looked for
    // only when the file is complete, because the first columns are just a guess. Without a
    // problem the value is falsy, and the sentence goes on to progress or results.
    const problem =
        state.connection === undefined
            ? { what: "Where should the rows go?", advice: "Choose a connection above." }
            : isWhole && importProblem(state, draft, newTableName(state, engine));
    const { last } = state;
    const priced = draft.columns.filter((planned) => isNumber(planned) && planned.guess.currency !== undefined);
    // A check that hasn't begun also gives 0, so "All fit" is said only after `isChecked` has been
    // tested.
    const misfits = checked?.misfits ?? 0;
    // A planned column without a target isn't imported. The number is mentioned only if the rows
    // go into an existing table.
    const leftOut = draft.columns.filter(({ column }) => !column).length;
    // The first half is the statement, the second the small text below it. With 1,000 rows, 0
    // misfits give "All … fit", 1,000 give "No rows fit", and 50 give "950 of …". The hints that
    // apply are joined by spaces, and the false ones are filtered out first.
    const [what, more] = problem
        ? [problem.what, problem.advice]
        : !isWhole
          ? [
                `Reading ${nameOfPath(state.file)}: ${Math.round(draft.share * 100)}%`,
                "The columns below are a first guess, based on the beginning of the file.",
            ]
          : [
                !isChecked
                    ? "Looking for rows that don't fit"
                    : misfits === 0
                      ? `All ${counted(seen!.rows)} fit.`
                      : checked!.fitting === 0
                        ? "No rows fit."
                        : `${checked!.fitting.toLocaleString("en")} of ${counted(seen!.rows)} fit.`,
                [
                    seen!.isGarbled
                        && "Some characters can't be read and will be imported as \uFFFD. Another encoding may be the right one.",
                    state.table !== undefined && leftOut > 0 && `${counted(leftOut, "column")} of the file won't be imported.`,
                    ...priced.map(({ column, guess }) => `${column!.name} gets the numbers without ${guess.currency}.`),
                    last && `Last import of this file: ${counted(last.rows)} into ${last.table}, ${shownSecond(last.at)}.`,
                ]
                    .filter(Boolean)
                    .join(" "),
            ];
    // If there is no hint, the small text explains where the columns came from: guessed types for
    // a new table, matching names for an existing one.
    return (
        <h1 className="sentence">
            {what}
            <small className="muted">{more || (state.table === undefined ? allGuessed : allMatched)}</small>
        </h1>
    );
}
