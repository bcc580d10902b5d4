import type { ReactNode } from "react";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { showPair, type Comparison, type PairStanding } from "./compareStore.ts";

const count = (number: number): string => number.toLocaleString("en");

function Standing({ pair: { compared, failure, progress }, isWaiting }: { pair: PairStanding; isWaiting: boolean }): ReactNode {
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

/** All tables of a comparison. What failed or differs comes first when all are done. */
export function PairList({ tab, comparison }: { tab: string; comparison: Comparison }): ReactNode {
    const { pairs, shown, phase } = comparison;
    const isWaiting = phase === "matching" || phase === "comparing";
    const rank = (pair: PairStanding): number => (isWaiting ? 0 : pair.failure !== undefined ? 0 : differs(pair) ? 1 : 2);
    const order = [...pairs.keys()].toSorted((one, other) => rank(pairs[one]!) - rank(pairs[other]!) || one - other);
    return (
        <ul
            className="pair-list"
            role="listbox"
            aria-label="Tables"
            tabIndex={0}
            onKeyDown={({ key, currentTarget }) => {
                const step = { ArrowDown: 1, ArrowUp: -1 }[key] ?? 0;
                const next = order[order.indexOf(shown) + step];
                if (step !== 0 && next !== undefined) {
                    showPair(tab, next);
                    currentTarget.querySelector(`[data-pair="${next}"]`)?.scrollIntoView({ block: "nearest" });
                }
            }}
        >
            {order.map((at) => (
                <li key={at} role="option" aria-selected={at === shown} data-pair={at} onClick={() => showPair(tab, at)}>
                    <span>{pairs[at]!.name}</span>
                    <small>
                        <Standing pair={pairs[at]!} isWaiting={isWaiting} />
                    </small>
                </li>
            ))}
        </ul>
    );
}
