/*
 * Shows how far one pair of row sets has come, and in the end the rows that differ. `ComparedRows`
 * tests the standing of the pair in a fixed order: failure, progress, still waiting, no
 * differences. Only what passes all of these gets to `Differences`, which can therefore count on a
 * result and a model. There the user filters by kind of difference and ticks rows, which is passed
 * on to the compare store.
 */
import { useId, type ReactNode } from "react";
import type { DifferenceKind } from "../../backend/data-compare/compareTypes.ts";
import { Grid } from "../grid/Grid.tsx";
import { useGrid } from "../grid/useGrid.ts";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { choose, toggleRows, type PairStanding } from "./compareStore.ts";
import type { DifferencesModel } from "./differencesModel.ts";
import { useFirstFocus } from "../workspace/useFirstFocus.ts";

interface Names {
    /** The names of the two sides, as the user distinguishes them. */
    target: string;
    source: string;
}

/**
 * Looks upwards from the element that was hit, so that a click on something inside the tick box
 * counts too.
 */
const isBox = (target: EventTarget): boolean => (target as Element).closest(".tick") !== null;

/**
 * A component of its own, because `useGrid` needs a model and hooks can't be called after the
 * early returns of `ComparedRows`.
 */
function Differences({ tab, pair, model, names }: { tab: string; pair: PairStanding; model: DifferencesModel; names: Names }): ReactNode {
    useGrid(model);
    const own = useFirstFocus<HTMLDivElement>();
    // Radio buttons with the same name form one group. A unique name keeps these apart from those
    // of another comparison on the page.
    const group = useId();
    // `compared` is set here, since `ComparedRows` returns earlier without it.
    const { changed, missing, extra } = pair.compared!;
    // The kind undefined stands for all rows. It's always offered, the others only if they have
    // rows: 3 changed, 0 missing and 2 extra give All 5, ~ 3 and − 2.
    const kinds: [kind: DifferenceKind | undefined, sign: string, label: string, count: number][] = [
        [undefined, "All", "", changed + missing + extra],
        ["changed", "~", "Changed", changed],
        ["missing", "+", `Only in ${names.source}`, missing],
        ["extra", "−", `Only in ${names.target}`, extra],
    ];
    // `toggleRows` gets only the tab and not the row that was hit, so a click relies on the
    // selection made by the grid just before. Double clicks on a box are stopped while they are
    // still on their way down, so the grid inside doesn't see them. The grid is keyed by the
    // result, so a new result starts with a new grid.
    return (
        <>
            <div className="panel-head">
                <div className="segments" role="radiogroup" aria-label="Rows">
                    {kinds.map(
                        ([kind, sign, label, count]) =>
                            (count > 0 || kind === undefined) && (
                                <label key={label} data-hint={label || undefined}>
                                    <input
                                        type="radio"
                                        name={group}
                                        aria-label={`${label || sign} ${count.toLocaleString("en")}`}
                                        checked={model.shownKind === kind}
                                        onChange={() => void model.showKind(kind)}
                                    />
                                    {sign} {label !== "" && <span data-rare>{label}</span>} {count.toLocaleString("en")}
                                </label>
                            ),
                    )}
                </div>
            </div>
            <div
                className="compared-rows"
                ref={own}
                role="region"
                aria-label="Rows that differ"
                data-focus
                // The grid selects the cell first.
                onClick={({ target }) => isBox(target) && void toggleRows(tab)}
                onDoubleClickCapture={(event) => isBox(event.target) && event.stopPropagation()}
                onKeyDown={(event) => {
                    // True only if the grid itself has the focus. A space typed in a field inside
                    // it stays a space.
                    const isInRows = (event.target as Element).classList.contains("grid");
                    // With Ctrl, Meta or Shift, the key is left to others.
                    if (event.key === " " && isInRows && !event.ctrlKey && !event.metaKey && !event.shiftKey) {
                        // Otherwise the browser would scroll the rows.
                        event.preventDefault();
                        void toggleRows(tab);
                    }
                }}
            >
                <Grid key={pair.compared!.result} model={model} label={`Rows of ${pair.name} that differ`} />
            </div>
        </>
    );
}

/** The result of one pair. */
export function ComparedRows({
    tab,
    pair,
    names,
    isWaiting,
}: {
    tab: string;
    pair: PairStanding;
    names: Names;
    /**
     * Whether the comparison is still matching or comparing, which may concern other pairs than
     * this one.
     */
    isWaiting: boolean;
}): ReactNode {
    const { compared, failure, progress, name, model, columns } = pair;
    // Tested first, so a failure is shown even if the pair also has progress or a result.
    if (failure !== undefined) {
        return (
            <div className="notice" role="alert">
                <p className="failed">
                    <Icon name="failed" /> {name} could not be compared. {failure}
                </p>
                <button type="button" className="push-button" onClick={() => choose(tab, true)}>
                    Choose columns and key
                </button>
            </div>
        );
    }
    // Comes before the result, so as long as there is progress, no rows are shown.
    if (progress) {
        return (
            <h1 className="sentence" role="status">
                <Ring /> Comparing {name}
                <small className="muted">
                    {counted(progress.target)} of {names.target} and {counted(progress.source)} of {names.source} read
                </small>
            </h1>
        );
    }
    // Nothing has been read yet. Without columns, they are still being read; with them, the first
    // rows are awaited. If nobody is working on it any more, for example after the user stopped
    // it, the place stays empty.
    if (!compared || !model) {
        return isWaiting ? (
            <p className="opening muted" role="status">
                <Ring /> {columns.length === 0 ? "Reading the columns" : "Waiting for the first rows, which the servers sort by their key"}
            </p>
        ) : null;
    }
    // No differences in either direction. If `equal` is 0 as well, there were no rows at all,
    // which deserves another sentence than "All 0 are equal".
    if (compared.changed + compared.missing + compared.extra === 0) {
        return (
            <h1 className="sentence selectable" tabIndex={-1} data-focus>
                {compared.equal === 0 ? "Neither side has any rows." : `All ${counted(compared.equal)} are equal.`}
                <small className="muted">
                    {name} on {names.target} is like that on {names.source}.
                </small>
            </h1>
        );
    }
    return <Differences tab={tab} pair={pair} model={model} names={names} />;
}
