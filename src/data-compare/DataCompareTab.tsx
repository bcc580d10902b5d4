/*
 * Puts the page of a data comparison together: the bar on top, and below it either the choices or
 * the result. The result is drawn from the comparison in the compare store and not from the tab's
 * state, so it goes by the places and options in `comparison.of`. `Compared` shows the pair at the
 * index `shown`, with a list beside it if there are several, then the script panel if something
 * can be changed. `Status` sums up the shown pair in the footer.
 */
import type { ReactNode } from "react";
import { changeText } from "../files/fileFacts.ts";
import type { CompareOptions } from "../../backend/data-compare/compareTypes.ts";
import { useComparePinCapture } from "../compare-pins/useComparePinCapture.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { Split } from "../pieces/Split.tsx";
import { counted, shownDuration } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { CompareBar } from "./CompareBar.tsx";
import { CompareChoices } from "./CompareChoices.tsx";
import { ComparedRows } from "./ComparedRows.tsx";
import type { DataCompareState } from "./compareState.ts";
import { useCompareTab, type Comparison } from "./compareStore.ts";
import { PairList } from "./PairList.tsx";
import { ScriptPanel } from "./ScriptPanel.tsx";
import "./dataCompare.css";

/**
 * Short forms for the footer, where only the options that are turned on are listed.
 */
const equalities: Record<keyof CompareOptions, string> = {
    numbersByValue: "1.0 equals 1",
    timesToCommonDigits: "times to common digits",
    ignoresCase: "a equals A",
    ignoresBlanks: "trailing spaces don't count",
    emptyIsNull: "empty equals NULL",
};

function Status({ comparison }: { comparison: Comparison }): ReactNode {
    const { pairs, shown, phase, began, ms } = comparison;
    const { options } = comparison.of;
    // While the pairs are still being matched, there may be none at this index. The defaults then
    // leave the footer empty except for the options.
    const { compared, columns = [], leftOut = [], hasKey } = pairs[shown] ?? {};
    // A changed row exists on both sides but counts once: 90 equal, 5 changed, 3 missing and 2
    // extra are 100 rows. Stays undefined without a result, which hides the text.
    const rows = compared && compared.equal + compared.changed + compared.missing + compared.extra;
    // The key columns by their names on the target side. If `hasKey` is false and there are more
    // than three, the footer says "all their values" instead: three names are still listed, four
    // are not. An undefined `hasKey` doesn't count as false.
    const key = columns.flatMap(({ isKey, target }) => (isKey ? target : []));
    const equal = Object.entries(equalities).flatMap(([name, words]) => (options[name as keyof CompareOptions] ? words : []));
    return (
        <footer className="script-status">
            {rows !== undefined && (
                <span>
                    {counted(rows)} compared by {hasKey === false && key.length > 3 ? "all their values" : key.join(", ")}
                </span>
            )}
            {compared !== undefined && compared.repeated > 0 && (
                <span className="status-pending">{counted(compared.repeated)} with a duplicate key</span>
            )}
            {leftOut.length > 0 && compared && <span>Left out: {leftOut.join(", ")}</span>}
            {equal.length > 0 && <span data-rare>{equal.join(", ")}</span>}
            {phase === "compared" && ms !== undefined && compared && (
                <span className="status-position">
                    Compared at {changeText(began)} in {shownDuration(ms)}
                </span>
            )}
        </footer>
    );
}

/**
 * Shows the comparison in any phase. A failure or a stop is reported above the rows and doesn't
 * replace them, so pairs that were already compared can still be looked at.
 */
function Compared({ id, comparison }: { id: string; comparison: Comparison }): ReactNode {
    const { of, pairs, shown, phase, failure, wasStopped, changed } = comparison;
    // Either connection may be missing from the store. The names then fall back to other words,
    // and without the target there is no script panel.
    const target = useConnection(of.target.connection);
    const source = useConnection(of.source.connection);
    const isSame = of.target.connection === of.source.connection;
    // Picks the name that tells the sides apart. On different connections, it's the connection's
    // name. On the same one, it's the database: Shop and ShopTest. If the databases are the same
    // too, only "the first" and "the second" are left. A side without a database uses the
    // connection's name.
    const nameOf = (name: string | undefined, database: string | undefined, other: string): string =>
        isSame ? (of.target.database === of.source.database ? other : (database ?? name ?? other)) : (name ?? other);
    const names = {
        target: nameOf(target?.name, of.target.database, "the first"),
        source: nameOf(source?.name, of.source.database, "the second"),
    };
    // "changing" isn't among these phases, so the script panel stays in place while the changes
    // are made.
    const isWaiting = phase === "matching" || phase === "comparing";
    // Looks at all pairs and not just the shown one, so the panel doesn't vanish when the user
    // selects a table without differences. Pairs that can't be changed don't count, however many
    // differences they have.
    const hasChanges = pairs.some(
        ({ compared, isChangeable }) => isChangeable && compared && compared.changed + compared.missing + compared.extra > 0,
    );
    const pair = pairs[shown];
    // Keyed by the index, so that nothing of one pair's view, such as its focus, is carried over
    // to the next. Without a pair, there is only a sentence while waiting, and nothing afterwards.
    const rows = pair ? (
        <ComparedRows key={shown} tab={id} pair={pair} names={names} isWaiting={isWaiting} />
    ) : (
        isWaiting && (
            <p className="opening muted" role="status">
                <Ring /> Reading the {of.tables ? "tables" : "columns"}
            </p>
        )
    );
    return (
        <>
            {failure !== undefined && (
                <p className="warning failed compare-failure" role="alert">
                    <Icon name="failed" />
                    <span>{failure}</span>
                </p>
            )}
            {wasStopped && (
                <p className="warning compare-failure muted">You stopped it.{changed !== undefined && " Nothing was changed."}</p>
            )}
            <div className="compared" data-region="content">
                {pairs.length > 1 ? (
                    <Split name="compared-tables" direction="row" sized="first" size={240} label="Size of the list of tables">
                        <PairList tab={id} comparison={comparison} />
                        <div className="compared-pair">{rows}</div>
                    </Split>
                ) : (
                    <div className="compared-pair">{rows}</div>
                )}
            </div>
            {!isWaiting && hasChanges && target && <ScriptPanel tab={id} comparison={comparison} target={target} />}
            <Status comparison={comparison} />
        </>
    );
}

/** Compares rows, and makes one side like the other. */
export default function DataCompareTab(props: TabProps<DataCompareState>): ReactNode {
    // Without a comparison, the choices are shown whatever `isChoosing` says, as there is nothing
    // else to show. With one, the flag only covers the result with the choices.
    const { comparison, isChoosing } = useCompareTab(props.id);
    useComparePinCapture(props.id);
    return (
        <div className="compare-page">
            <CompareBar {...props} />
            {isChoosing || !comparison ? <CompareChoices {...props} /> : <Compared id={props.id} comparison={comparison} />}
        </div>
    );
}
