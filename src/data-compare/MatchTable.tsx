/*
 * Shows how the columns of two row sets are matched, and lets the user change the matches and the
 * key. `useDescribed` reads the columns of both sides, after a pause if a query is involved, and
 * drops answers that are out of date. From them, `MatchTable` works out a proposal by itself and
 * shows it until the pair has columns of its own. Edits aren't kept here: they go to `change` as a
 * complete list, and come back in `pair`.
 */
import { useEffect, useState, type ReactNode } from "react";
import type { ComparePlace, MatchedColumn } from "../../backend/data-compare/compareTypes.ts";
import type { DescribedRows } from "../../backend/data-compare/requests.ts";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { canonicalCompareType } from "./canonicalCompareType.ts";
import { wasCancelled } from "../../desktop/cancelled.ts";
import { isChosen, type ChosenPair } from "./compareState.ts";
import { describePairs } from "./compareStore.ts";
import { matchColumns } from "./matchColumns.ts";

/** In milliseconds. The user may still be typing a query. */
const pause = 500;

/**
 * Either both sides or one failure, told apart by whether `failure` is present.
 */
type Seen = { target: DescribedRows; source: DescribedRows } | { failure: string };

/** The columns of both sides, read again when the sides change. */
function useDescribed(target: ComparePlace | undefined, source: ComparePlace | undefined, pair: ChosenPair): Seen | undefined {
    // The objects may be new at each render though they say the same, so the effect depends on
    // their text. The pair's columns are left out on purpose: changing a match must not read
    // everything again.
    const key = JSON.stringify([target, source, pair.target, pair.source]);
    // The answer is stored with the key it was read for, so that the last line can tell whether it
    // still fits.
    const [seen, setSeen] = useState<{ key: string; seen: Seen }>();
    useEffect(() => {
        if (!target || !source || !isChosen(pair.target) || !isChosen(pair.source)) {
            return undefined;
        }
        // Does nothing until `describePairs` hands over the real function. The cleanup calls the
        // variable's value at that time, so it works before and after.
        let cancel = (): void => {};
        const read = async (): Promise<void> => {
            try {
                // Takes a list of pairs and answers with a list for each side. One pair is asked
                // for, so index 0 is the one that counts.
                const { target: own, source: theirs } = await describePairs(target, source, [pair], (by) => {
                    cancel = by;
                });
                // One failed side is enough to show no table. If both failed, only the target's
                // failure is shown.
                const failed = [own[0]!, theirs[0]!].find((side) => "failure" in side);
                setSeen({
                    key,
                    seen: failed && "failure" in failed ? failed : { target: own[0] as DescribedRows, source: theirs[0] as DescribedRows },
                });
            } catch (error) {
                // A cancelled read isn't a failure to the user: the sides have changed or the
                // table was closed.
                if (!wasCancelled(error)) {
                    setSeen({ key, seen: { failure: (error as Error).message } });
                }
            }
        };
        // A query waits for a break in typing: changes at 0, 200 and 400 ms lead to one read at
        // 900 ms. Tables and views are chosen in one go and are read without a pause.
        const isTyped = "query" in pair.target || "query" in pair.source;
        const timer = setTimeout(() => void read(), isTyped ? pause : 0);
        // Ends both stages: a read that hasn't begun never starts, and one that is under way is
        // cancelled.
        return () => {
            clearTimeout(timer);
            cancel();
        };
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- the key has all that counts of them
    }, [key]);
    // An answer for other sides counts as none. So the old columns are never shown for new sides,
    // not even in the render before the effect runs.
    return seen?.key === key ? seen.seen : undefined;
}

interface Props {
    target: ComparePlace | undefined;
    source: ComparePlace | undefined;
    pair: ChosenPair;
    /**
     * Gets the complete list of matches, or undefined to go back to the proposal.
     */
    change: (columns: MatchedColumn[] | undefined) => void;
}

/** Shows which columns are compared with each other, and which of them identify a row. */
export function MatchTable({ target, source, pair, change }: Props): ReactNode {
    const seen = useDescribed(target, source, pair);
    // The hook returns undefined both for missing sides and while reading, so the same conditions
    // are tested again to choose the right sentence. The hook itself must come before any return.
    if (!target || !source || !isChosen(pair.target) || !isChosen(pair.source)) {
        return <p className="muted">The columns appear here once both sides are chosen.</p>;
    }
    if (!seen) {
        return (
            <p className="muted" role="status">
                <Ring /> Reading the columns
            </p>
        );
    }
    if ("failure" in seen) {
        return (
            <p className="failed" role="alert">
                <Icon name="failed" /> {seen.failure}
            </p>
        );
    }
    const proposed = matchColumns(seen.target, seen.source);
    // The proposal is used only as long as the pair has no columns. The first edit stores the
    // whole list, and from then on the proposal is ignored. An empty list is also a choice: it
    // means that nothing is matched.
    const columns = pair.columns ?? proposed;
    // Changes the match of one target column, or removes it if `changes` is undefined. The edited
    // column is first put at the end and then sorted back: with id, name and total, editing name
    // gives id, total, name and then id, name, total. Matches for columns that the target no
    // longer has are dropped on the way.
    const put = (name: string, changes: Partial<MatchedColumn> | undefined): void => {
        const others = columns.filter((column) => column.target !== name);
        // A column without a match starts outside the key. Its empty source is replaced at once,
        // because the key's checkbox is disabled until a source is chosen. For an existing match,
        // choosing another source keeps its place in the key.
        const before = columns.find((column) => column.target === name) ?? { target: name, source: "", isKey: false };
        const now = changes ? [...others, { ...before, ...changes }] : others;
        // Keeps the columns in the order of the table.
        change(seen.target.columns.flatMap((column) => now.find((other) => other.target === column.name) ?? []));
    };
    const masked = seen.source.columns.flatMap(({ name, isMasked }) => (isMasked ? name : []));
    // Empty if the source has no such column any more, which can happen with stored matches.
    const typeOf = (name: string): string => seen.source.columns.find((column) => column.name === name)?.type ?? "";
    return (
        <>
            <table className="match">
                <thead>
                    <tr>
                        <th>Column</th>
                        <th>is compared with</th>
                        <th>Key</th>
                    </tr>
                </thead>
                <tbody>
                    {seen.target.columns.map(({ name, type }) => {
                        const match = columns.find((column) => column.target === name);
                        const otherType = match ? typeOf(match.source) : "";
                        // Compares the canonical types, so that two spellings of the same type
                        // don't count as different. The other type is shown only if they differ,
                        // and an unmatched column shows none.
                        const isOther = match && canonicalCompareType(otherType) !== canonicalCompareType(type);
                        return (
                            <tr key={name} className={match ? undefined : "muted"}>
                                <td>
                                    {name} <small>{type}</small>
                                </td>
                                <td>
                                    <select
                                        className="field"
                                        aria-label={`${name} is compared with`}
                                        value={match?.source ?? ""}
                                        onChange={({ target: { value } }) => put(name, value === "" ? undefined : { source: value })}
                                    >
                                        <option value="">nothing</option>
                                        {seen.source.columns.map((column) => (
                                            <option key={column.name}>{column.name}</option>
                                        ))}
                                    </select>{" "}
                                    {isOther && <small>{otherType}</small>}
                                </td>
                                <td>
                                    <input
                                        type="checkbox"
                                        aria-label={`${name} is part of the key`}
                                        checked={match?.isKey ?? false}
                                        disabled={!match}
                                        onChange={({ target: { checked } }) => put(name, { isKey: checked })}
                                    />
                                </td>
                            </tr>
                        );
                    })}
                </tbody>
            </table>
            <p className="muted">
                {columns.some(({ isKey }) => isKey)
                    ? "Rows with the same values in the key are the same row."
                    : "Choose the columns that identify a row."}{" "}
                {masked.length > 0 && `On the other side, your login only sees masks in ${masked.join(", ")}. `}
                {pair.columns && (
                    <button type="button" className="link" onClick={() => change(undefined)}>
                        Match them by their names again
                    </button>
                )}
            </p>
        </>
    );
}
