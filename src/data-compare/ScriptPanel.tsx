/*
 * Shows the taken rows of a comparison as SQL statements for the target, and offers to run, open
 * or save them. The counts are derived from the comparison at each render, and a script is only
 * requested if their sum isn't zero. Ticking a kind goes to the store through takeKind; when a new
 * choice comes back, useScript requests the statements again after a pause. The list may hold just
 * the first statements, so opening and saving make their own requests, while running asks the user
 * first and then calls changeTarget.
 */
import { useEffect, useState, type ReactNode } from "react";
import { changeText } from "../files/fileFacts.ts";
import { ScriptButtons } from "../connections/ScriptButtons.tsx";
import { takenCount, type DifferenceKind, type ShownScript } from "../../backend/data-compare/compareTypes.ts";
import { startDatabase, type SavedConnection } from "../../backend/connections/savedConnection.ts";
import { engines } from "../../language/engines.ts";
import { chooseFile } from "../files/chooseFile.ts";
import { Icon } from "../pieces/Icon.tsx";
import { ask } from "../pieces/questions.tsx";
import { Badge, Ring } from "../pieces/Signs.tsx";
import { keepFree, tell } from "../pieces/toasts.tsx";
import { IconButton } from "../pieces/buttons.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { openTab, writeTabText } from "../stores/workspaceStore.ts";
import { SqlText } from "../tables/SqlText.tsx";
import { wasCancelled } from "../../desktop/cancelled.ts";
import { compareRequests } from "./compareRequests.ts";
import { changeTarget, takeKind, takenNow, type Comparison } from "./compareStore.ts";

/**
 * The order of these entries is also the order of the checkboxes and of the phrases in the
 * question. Because of "satisfies", a new DifferenceKind without an entry here doesn't compile.
 */
const kinds = {
    changed: { sign: "~", look: "changed", verb: "Change" },
    missing: { sign: "+", look: "new", verb: "Add" },
    extra: { sign: "−", look: "deleted", verb: "Delete" },
} as const satisfies Record<DifferenceKind, object>;
const kindNames = Object.keys(kinds) as DifferenceKind[];

/** In milliseconds. The user may still be ticking rows, so the script is written after a pause. */
const pause = 200;

/** This many statements fit into a question. */
const mostAsked = 20;

interface Count {
    all: number;
    taken: number;
}

/**
 * Adds up the rows of all pairs for each kind. If two changeable pairs have 5 and 3 changed rows,
 * of which 2 and 3 are taken, "changed" gets 8 for all and 5 for taken.
 */
function countsOf({ pairs, taken }: Comparison): Record<DifferenceKind, Count> {
    const of = (kind: DifferenceKind): Count => {
        const each = pairs.map(({ compared, isChangeable }, at): Count => {
            // Pairs that can't be changed or have no result yet count as 0. Otherwise their rows
            // would keep the checkbox of the kind from ever being fully ticked.
            const all = isChangeable ? (compared?.[kind] ?? 0) : 0;
            return { all, taken: takenCount(taken[at]![kind], all) };
        });
        return { all: each.reduce((sum, { all }) => sum + all, 0), taken: each.reduce((sum, { taken: count }) => sum + count, 0) };
    };
    return { changed: of("changed"), missing: of("missing"), extra: of("extra") };
}

/** The first statements, and notes about side effects. Undefined while they are being written. */
function useScript(tab: string, comparison: Comparison, hasAny: boolean): ShownScript | { failure: string } | undefined {
    // The choice is stored together with the script made from it, so that the two can be matched
    // at each render.
    const { taken, asked } = comparison;
    const [shown, setShown] = useState<{ taken: Comparison["taken"]; script: ShownScript | { failure: string } }>();
    useEffect(() => {
        // With nothing taken there is no request. The cleanup of the previous run has already
        // stopped a pending one.
        if (!hasAny) {
            return undefined;
        }
        // Does nothing until the request exists, because the cleanup can run during the pause.
        let cancel = (): void => {};
        const timer = setTimeout(() => {
            // The taken rows are collected when the pause is over, so this work isn't done for
            // each tick.
            const writing = compareRequests.script(tab, takenNow(comparison));
            cancel = () => writing.cancel();
            writing.then(
                (script) => setShown({ taken, script }),
                (error: Error) => !wasCancelled(error) && setShown({ taken, script: { failure: error.message } }),
            );
        }, pause);
        // Runs before the next effect and when the panel goes away. A tick during the pause drops
        // the timer, a later one cancels the request. Ticks at 0, 100 and 150 milliseconds thus
        // lead to one request, at 350.
        return () => {
            clearTimeout(timer);
            cancel();
        };
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- only the choice decides what is written
    }, [tab, taken, asked, hasAny]);
    // Compares by identity: a script made for an earlier choice is hidden at once, even before the
    // new one is requested. This needs the store to replace the taken object at each change
    // instead of altering it. If only asked changes, the old script stays visible until the new
    // one arrives.
    return hasAny && shown?.taken === taken ? shown.script : undefined;
}

interface Props {
    tab: string;
    comparison: Comparison;
    target: SavedConnection;
}

/** The statements that make the target like the source, and the button that runs them. */
export function ScriptPanel({ tab, comparison, target }: Props): ReactNode {
    const counts = countsOf(comparison);
    // Each taken row stands for one statement, so this sum is also compared with the number of
    // statements received.
    const count = kindNames.reduce((sum, kind) => sum + counts[kind].taken, 0);
    const script = useScript(tab, comparison, count > 0);
    const isChanging = comparison.phase === "changing";
    // The script can be undefined or a failure, neither of which has notes. The same notes appear
    // in the panel and in the question before a run.
    const notes = script && "notes" in script ? script.notes : [];

    // Describes the changes, asks, and runs them only after a yes. The statements are part of the
    // question only if the script holds all of them and there are at most 20: with 20 they are
    // listed, with 21 they are left out.
    async function run(): Promise<void> {
        // Kinds without taken rows are left out. The phrases start in lower case, and after
        // joining only the first letter of the whole sentence is raised.
        const does = kindNames
            .filter((kind) => counts[kind].taken > 0)
            .map((kind) => `${kinds[kind].verb.toLowerCase()} ${counted(counts[kind].taken)}`);
        // Can still be undefined if neither the comparison nor the connection names a database.
        // The question then leaves out that part of the sentence.
        const database = comparison.of.target.database ?? startDatabase(target);
        const answer = await ask({
            title: `Make ${counted(count, "change")} on ${target.name}?`,
            text: (
                <>
                    <p>
                        {target.production && <Badge kind="error">Production</Badge>}{" "}
                        {does.join(", ").replace(/^./, (letter) => letter.toUpperCase())}
                        {database !== undefined && ` in ${database}`}. If a statement doesn't change exactly one row, nothing changes.
                        Changes that others have made to these rows since {changeText(comparison.began)} are overwritten.
                    </p>
                    {notes.map((note) => (
                        <p key={note}>{note}</p>
                    ))}
                </>
            ),
            // Longer scripts are only shown in the panel.
            ...(script
                && "changes" in script
                && count === script.changes.length
                && count <= mostAsked && {
                    sql: script.changes.map(({ sql }) => `${sql};`).join("\n"),
                }),
            stay: "Don't run",
            choices: [{ id: "run", label: `Make ${counted(count, "change")}`, kind: counts.extra.taken > 0 ? "danger" : "next" }],
        });
        if (answer) {
            await changeTarget(tab, comparison);
        }
    }
    async function openScript(): Promise<void> {
        try {
            // Requests the whole text instead of joining the listed statements, which may be only
            // the first ones. Since this comes before openTab, a failed request leaves no empty
            // tab behind.
            const text = await compareRequests.scriptText(tab, takenNow(comparison));
            const { connection, database } = comparison.of.target;
            // The tab gets the language and the place of the target, since the statements are
            // written for that database and not for the source.
            const script = openTab("script", "Script", { language: engines[target.engine].language, connection, database });
            writeTabText(script, () => text);
        } catch (error) {
            tell((error as Error).message, { failed: true });
        }
    }
    async function saveScript(): Promise<void> {
        const file = await chooseFile({ title: "Save the script", verb: "Save", newName: "changes.sql" });
        // Without a chosen file nothing is requested or reported.
        if (file) {
            try {
                // Only the path is handed over and no text comes back here, unlike in openScript.
                await compareRequests.writeScript(tab, takenNow(comparison), file.path);
                tell(`The script is in ${file.path}.`);
            } catch (error) {
                tell((error as Error).message, { failed: true });
            }
        }
    }
    return (
        <section ref={keepFree} className="panel compare-script" data-region="panel" aria-label="Script">
            <div className="panel-head">
                <h2>
                    {count === 0 ? "Nothing to change" : counted(count, "statement")}
                    <span data-rare>{count === 0 ? ` on ${target.name}` : ` for ${target.name}`}</span>
                </h2>
                {kindNames.map((kind) => {
                    // A kind without any rows gets no checkbox. The box is ticked only if every
                    // row of the kind is taken.
                    const { all, taken } = counts[kind];
                    return (
                        all > 0 && (
                            <label key={kind} className="check">
                                <input
                                    type="checkbox"
                                    checked={taken === all}
                                    disabled={isChanging}
                                    ref={(box) => {
                                        // HTML has no attribute for this state, so it is set on
                                        // the element itself. The function is a new one at each
                                        // render, so React calls it again each time and the state
                                        // stays current. With 3 of 8 rows taken, the box is
                                        // unticked and indeterminate.
                                        if (box) {
                                            box.indeterminate = taken > 0 && taken < all;
                                        }
                                    }}
                                    onChange={({ target: { checked } }) => takeKind(tab, kind, checked)}
                                />
                                {kinds[kind].verb} {taken > 0 && taken < all && `${taken.toLocaleString("en")} of `}
                                {all.toLocaleString("en")}
                            </label>
                        )
                    );
                })}
                <span className="push" />
                {isChanging ? (
                    <span role="status" className="changing">
                        <Ring />{" "}
                        {comparison.isStopping
                            ? "Waiting up to a minute for the server to undo the changes"
                            : `${(comparison.changed ?? 0).toLocaleString("en")} of ${counted(count)} changed`}
                    </span>
                ) : (
                    <>
                        <IconButton
                            icon="save"
                            label="Save the script as a file"
                            disabled={count === 0}
                            onClick={() => void saveScript()}
                        />
                        <ScriptButtons
                            // A script that isn't shown can't be run.
                            isEmpty={!script || "failure" in script}
                            target={target.name}
                            onlyReads={target.readOnly}
                            open={() => void openScript()}
                            run={() => void run()}
                        />
                    </>
                )}
            </div>
            {notes.map((note) => (
                <p key={note} className="warning">
                    <Icon name="warning" />
                    <span>{note}</span>
                </p>
            ))}
            {script && "failure" in script && (
                <p className="warning failed" role="alert">
                    <Icon name="failed" />
                    <span>{script.failure}</span>
                </p>
            )}
            {script && "changes" in script && (
                <ul className="statements selectable" tabIndex={0}>
                    {script.changes.map(({ kind, sql }, at) => (
                        <li key={at} data-change={kinds[kind].look}>
                            <i role="img" aria-label={kinds[kind].look}>
                                {kinds[kind].sign}
                            </i>
                            <div>
                                <pre>
                                    <SqlText text={`${sql};`} />
                                </pre>
                            </div>
                        </li>
                    ))}
                    {count > script.changes.length && (
                        <li>
                            <small>and {counted(count - script.changes.length, "more statement")}. Open the script to see them all.</small>
                        </li>
                    )}
                </ul>
            )}
        </section>
    );
}
