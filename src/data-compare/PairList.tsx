/*
 * Draws the tables of a comparison as a list box, where arrow keys or a click change the shown
 * pair, and the space bar or a checkbox takes or drops its changes. Nothing is kept here: pairs,
 * the shown one, the phase and the taken rows come from the comparison, and input goes back
 * through showPair and takePair. The order is worked out anew at each render, but both functions
 * get a pair's index in pairs, not its place in the list.
 */
import type { ReactNode } from "react";
import { takenCount, type TakenRows } from "../../backend/data-compare/compareTypes.ts";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { showPair, takePair, type Comparison, type PairStanding } from "./compareStore.ts";

const kinds = ["changed", "missing", "extra"] as const;

const count = (number: number): string => number.toLocaleString("en");

function Standing({ pair: { compared, failure, progress }, isWaiting }: { pair: PairStanding; isWaiting: boolean }): ReactNode {
    // The order of the checks matters: a failure hides progress, and progress hides counts.
    if (failure !== undefined) {
        return <Icon name="failed" label={failure} />;
    }
    if (progress) {
        return (
            <>
                <Ring /> {count(Math.max(progress.target, progress.source))}
            </>
        );
    }
    if (!compared) {
        return isWaiting ? <Icon name="waiting" label="Waits" /> : null;
    }
    const { changed, missing, extra } = compared;
    return changed + missing + extra === 0 ? (
        <Icon name="done" label="Equal" />
    ) : (
        <>
            {changed > 0 && <b data-change="changed">~{count(changed)}</b>}
            {missing > 0 && <b data-change="new">+{count(missing)}</b>}
            {extra > 0 && <b data-change="deleted">−{count(extra)}</b>}
        </>
    );
}

const differs = ({ compared }: PairStanding): boolean => compared !== undefined && compared.changed + compared.missing + compared.extra > 0;

/**
 * One taken row of any kind is enough, so the checkbox is also ticked for a partly taken table.
 */
const hasTaken = ({ compared, isChangeable }: PairStanding, taken: TakenRows): boolean =>
    isChangeable && compared !== undefined && kinds.some((kind) => takenCount(taken[kind], compared[kind]) > 0);

/** Rows to delete can only be ticked one by one or by their kind. */
const mayTake = (pair: PairStanding, taken: TakenRows): boolean =>
    hasTaken(pair, taken) || (pair.isChangeable && (pair.compared?.changed ?? 0) + (pair.compared?.missing ?? 0) > 0);

/** All tables of a comparison. At the end, failed and different ones are listed first. */
export function PairList({ tab, comparison }: { tab: string; comparison: Comparison }): ReactNode {
    const { pairs, shown, phase, taken } = comparison;
    const isWaiting = phase === "matching" || phase === "comparing";
    // While matching or comparing, every rank is 0, so the rows don't jump as results arrive.
    // Afterwards, pairs 0 (equal), 1 (different) and 2 (failed) get the ranks 2, 1 and 0 and are
    // listed as 2, 1, 0. Equal ranks keep the order of pairs.
    const rank = (pair: PairStanding): number => (isWaiting ? 0 : pair.failure !== undefined ? 0 : differs(pair) ? 1 : 2);
    const order = [...pairs.keys()].toSorted((one, other) => rank(pairs[one]!) - rank(pairs[other]!) || one - other);
    return (
        <ul
            className="pair-list"
            role="listbox"
            aria-label="Tables"
            tabIndex={0}
            onKeyDown={({ key, currentTarget }) => {
                // Does the same as the checkbox, which can't be reached with the Tab key: if
                // anything is taken, all of it is dropped, otherwise the pair is taken.
                if (key === " " && !isWaiting && mayTake(pairs[shown]!, taken[shown]!)) {
                    takePair(tab, shown, !hasTaken(pairs[shown]!, taken[shown]!));
                }
                const step = { ArrowDown: 1, ArrowUp: -1 }[key] ?? 0;
                // Steps through the sorted order. Before the first and after the last entry this
                // is undefined, so the selection stops at both ends.
                const next = order[order.indexOf(shown) + step];
                if (step !== 0 && next !== undefined) {
                    showPair(tab, next);
                    currentTarget.querySelector(`[data-pair="${next}"]`)?.scrollIntoView({ block: "nearest" });
                }
            }}
        >
            {order.map((at) => (
                <li key={at} role="option" aria-selected={at === shown} data-pair={at} onClick={() => showPair(tab, at)}>
                    {!isWaiting && (
                        <input
                            type="checkbox"
                            aria-label={`Change ${pairs[at]!.name}`}
                            tabIndex={-1}
                            disabled={!mayTake(pairs[at]!, taken[at]!)}
                            checked={hasTaken(pairs[at]!, taken[at]!)}
                            onClick={(event) => event.stopPropagation()}
                            onChange={({ target: { checked } }) => takePair(tab, at, checked)}
                        />
                    )}
                    <span>{pairs[at]!.name}</span>
                    <small>
                        <Standing pair={pairs[at]!} isWaiting={isWaiting} />
                    </small>
                </li>
            ))}
        </ul>
    );
}
