import { create } from "zustand";
import type {
    ComparedPair,
    ComparePlace,
    CompareProgress,
    DifferenceKind,
    MatchedColumn,
    RowSet,
    TakenRows,
} from "../../backend/data-compare/compareTypes.ts";
import type { ComparedResult, DescribedRows } from "../../backend/data-compare/requests.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { onTabClosed } from "../stores/workspaceStore.ts";
import { wasCancelled } from "../../desktop/cancelled.ts";
import { compareRequests } from "./compareRequests.ts";
import { rowsName, type ChosenPair, type ComparedState, type DataCompareState } from "./compareState.ts";
import { DifferencesModel } from "./differencesModel.ts";
import { hasKey, matchColumns } from "./matchColumns.ts";
import { pairsOf } from "./wholeTables.ts";

/** The state of one pair of a comparison. */
export interface PairStanding {
    name: string;
    columns: MatchedColumn[];
    /** Whether the target is a table or view whose rows can be changed. */
    isChangeable: boolean;
    /** Columns of the target that aren't compared. */
    leftOut: string[];
    /** Whether the database guarantees that the key is unique. */
    hasKey?: boolean;
    progress?: CompareProgress;
    failure?: string;
    compared?: ComparedResult;
    model?: DifferencesModel;
}

export interface Comparison {
    /** The sides, tables and options of this result. The tab's current choices may differ. */
    of: ComparedState;
    phase: "matching" | "comparing" | "compared" | "changing";
    /** The start time, in milliseconds since 1970. */
    began: number;
    ms?: number;
    pairs: PairStanding[];
    /** The pair whose rows are shown. */
    shown: number;
    /** The ticked rows of each pair. */
    taken: TakenRows[];
    /** The pairs that the back end was asked to compare. */
    asked: number[];
    /** The number of the target's rows that have been changed so far. */
    changed?: number;
    /** Whether the user has cancelled the changes, and the server is still rolling them back. */
    isStopping?: boolean;
    failure?: string;
    wasStopped?: boolean;
}

interface TabState {
    comparison?: Comparison;
    /** Whether the choices are shown instead of the rows. */
    isChoosing: boolean;
    cancel?: () => void;
}

const useTabs = create<{ tabs: ReadonlyMap<string, TabState> }>(() => ({ tabs: new Map() }));

const nothing: TabState = { isChoosing: true };

export const compareTabOf = (tab: string): TabState => useTabs.getState().tabs.get(tab) ?? nothing;
export const useCompareTab = (tab: string): TabState => useTabs(({ tabs }) => tabs.get(tab)) ?? nothing;

const put = (tab: string, changes: Partial<TabState>): void =>
    useTabs.setState(({ tabs }) => ({ tabs: new Map(tabs).set(tab, { ...(tabs.get(tab) ?? nothing), ...changes }) }));

export const choose = (tab: string, isChoosing: boolean): void => put(tab, { isChoosing });

/** While rows are being changed, nothing else can start in the tab. */
export const isChanging = (tab: string): boolean => compareTabOf(tab).comparison?.phase === "changing";

/** Shows the choices and forgets the previous comparison, since the tab now has other sides. */
export function chooseAnew(tab: string): void {
    compareTabOf(tab).cancel?.();
    put(tab, { isChoosing: true, comparison: undefined, cancel: undefined });
    void compareRequests.forget(tab);
}

function change(tab: string, changes: Partial<Comparison>): void {
    const { comparison } = compareTabOf(tab);
    if (comparison) {
        put(tab, { comparison: { ...comparison, ...changes } });
    }
}

export const showPair = (tab: string, shown: number): void => change(tab, { shown });

/** Deletions aren't ticked automatically. */
const takenAtFirst: TakenRows = {
    changed: { all: true, except: [] },
    missing: { all: true, except: [] },
    extra: { all: false, except: [] },
};

const none = { all: false, except: [] };
const nothingTaken: TakenRows = { changed: none, missing: none, extra: none };

/** Redraws rows whose ticks have changed. */
function setTaken(tab: string, taken: TakenRows[]): void {
    change(tab, { taken });
    compareTabOf(tab).comparison?.pairs.forEach(({ model }) => model?.changed());
}

/** Ticks or unticks all rows of a kind, including those that were ticked one by one. */
export function takeKind(tab: string, kind: DifferenceKind, all: boolean): void {
    const { taken = [] } = compareTabOf(tab).comparison ?? {};
    setTaken(
        tab,
        taken.map((rows) => ({ ...rows, [kind]: { all, except: [] } })),
    );
}

/** Ticks or unticks the selected rows of the pair that is shown. */
export async function toggleRows(tab: string): Promise<void> {
    const { comparison } = compareTabOf(tab);
    const model = comparison?.pairs[comparison.shown]?.model;
    if (comparison && model) {
        try {
            const toggled = await model.toggling();
            const { comparison: now } = compareTabOf(tab);
            if (now?.of === comparison.of) {
                setTaken(tab, now.taken.with(comparison.shown, toggled(now.taken[comparison.shown]!)));
            }
        } catch (error) {
            tell((error as Error).message, { failed: true });
        }
    }
}

const nameOfPair = ({ target, source }: ChosenPair): string =>
    rowsName(target) === rowsName(source) ? rowsName(target) : `${rowsName(target)} and ${rowsName(source)}`;

type Described = (DescribedRows | { failure: string })[];

/** Reads the columns and keys on both sides of the pairs. */
export async function describePairs(
    target: ComparePlace,
    source: ComparePlace,
    pairs: readonly { target: RowSet; source: RowSet }[],
    onCancel: (cancel: () => void) => void = () => {},
): Promise<{ target: Described; source: Described }> {
    const asked = [
        compareRequests.describe(
            target,
            pairs.map((pair) => pair.target),
        ),
        compareRequests.describe(
            source,
            pairs.map((pair) => pair.source),
        ),
    ] as const;
    onCancel(() => asked.forEach((request) => request.cancel()));
    const [own, theirs] = await Promise.all(asked);
    return { target: own, source: theirs };
}

function standingOf(pair: ChosenPair, target: Described[number], source: Described[number]): PairStanding {
    const name = nameOfPair(pair);
    const isChangeable = !("query" in pair.target);
    if ("failure" in target || "failure" in source) {
        return {
            name,
            isChangeable,
            columns: [],
            leftOut: [],
            failure: "failure" in target ? target.failure : (source as { failure: string }).failure,
        };
    }
    const columns = pair.columns ?? matchColumns(target, source);
    const standing: PairStanding = {
        name,
        isChangeable,
        columns,
        leftOut: target.columns.flatMap((column) => (columns.some((other) => other.target === column.name) ? [] : column.name)),
        hasKey: hasKey(target, columns, "target") || hasKey(source, columns, "source"),
    };
    if (columns.length === 0) {
        return { ...standing, failure: "The two sides have no columns with the same name. Match them yourself." };
    }
    return columns.some(({ isKey }) => isKey) ? standing : { ...standing, failure: "No column identifies the rows. Choose the key." };
}

/** If one side has no empty texts, they can't be told apart from NULL. */
export const lacksEmptyText = ({ target, source }: DataCompareState): boolean => {
    const isOracle = [target, source].map((side) => connectionOf(side?.connection)?.engine === "oracle");
    return isOracle[0] !== isOracle[1];
};

/** Compares the rows of all pairs where that is possible, and updates the state of each. */
async function comparePairs(tab: string, state: ComparedState, taken: TakenRows, isNow: () => boolean): Promise<void> {
    const { target, source, options } = state;
    const putCancel = (cancel: () => void): void => void (isNow() && put(tab, { cancel }));
    const found = await pairsOf(state, putCancel);
    if (!isNow()) {
        return;
    }
    const described = await describePairs(target, source, found, putCancel);
    if (!isNow()) {
        return;
    }
    // Rows of partitions are compared with their table, and would otherwise be changed twice.
    const whole = found.flatMap((pair, at) => (state.tables && "isPartition" in described.target[at]! ? [] : { pair, at }));
    const pairs = whole.map(({ pair }) => pair);
    const standings = whole.map(({ pair, at }) => standingOf(pair, described.target[at]!, described.source[at]!));
    const asked = standings.flatMap(({ failure }, at) => (failure === undefined ? at : []));
    const { shown } = compareTabOf(tab).comparison!;
    change(tab, {
        phase: "comparing",
        pairs: standings,
        shown: shown < pairs.length ? shown : 0,
        taken: pairs.map(() => taken),
        asked,
    });
    if (asked.length === 0) {
        return;
    }
    const setPair = (at: number, changes: Partial<PairStanding>): void => {
        const { comparison } = compareTabOf(tab);
        if (comparison && isNow()) {
            change(tab, { pairs: comparison.pairs.with(at, { ...comparison.pairs[at]!, ...changes }) });
        }
    };
    const order = asked.map((at): ComparedPair => ({ ...pairs[at]!, columns: standings[at]!.columns }));
    const comparing = compareRequests.compare(tab, target, source, order, options).onPart((news) => {
        const at = asked[news.pair]!;
        if ("failure" in news) {
            setPair(at, { failure: news.failure, progress: undefined });
        } else if ("compared" in news) {
            const model = new DifferencesModel(news.compared, () => compareTabOf(tab).comparison?.taken[at] ?? takenAtFirst);
            setPair(at, { compared: news.compared, model, progress: undefined });
        } else {
            setPair(at, { progress: news });
        }
    });
    put(tab, { cancel: () => comparing.cancel() });
    await comparing;
}

/** Compares all rows. The previous comparison is forgotten. */
export async function compare(tab: string, state: DataCompareState, taken = takenAtFirst): Promise<void> {
    const { target, source } = state;
    const { cancel, comparison: before } = compareTabOf(tab);
    if (!target || !source || isChanging(tab)) {
        return;
    }
    cancel?.();
    const options = { ...state.options, emptyIsNull: state.options.emptyIsNull || lacksEmptyText(state) };
    const of: ComparedState = { ...state, target, source, options };
    const began = Date.now();
    const comparison: Comparison = { of, phase: "matching", began, pairs: [], shown: before?.shown ?? 0, taken: [], asked: [] };
    put(tab, { comparison, isChoosing: false, cancel: undefined });
    const isNow = (): boolean => compareTabOf(tab).comparison?.of === of;
    let ending: Partial<Comparison> = {};
    try {
        await comparePairs(tab, of, taken, isNow);
    } catch (error) {
        ending = wasCancelled(error) ? { wasStopped: true } : { failure: (error as Error).message };
    }
    if (isNow()) {
        // Removes the progress of pairs that were stopped.
        const pairs = compareTabOf(tab).comparison!.pairs.map(({ progress: _progress, ...pair }) => pair);
        change(tab, { phase: "compared", ms: Date.now() - began, pairs, ...ending });
        put(tab, { cancel: undefined });
    }
}

/** Ticks or unticks the changes of one pair. Deletions must be ticked separately. */
export function takePair(tab: string, pair: number, isTaken: boolean): void {
    const { taken = [] } = compareTabOf(tab).comparison ?? {};
    setTaken(tab, taken.with(pair, isTaken ? takenAtFirst : nothingTaken));
}

/** The ticked rows in the back end's order of pairs. It doesn't have the pairs that could not be compared. */
export const takenNow = ({ asked, taken }: Comparison): TakenRows[] => asked.map((pair) => taken[pair]!);

/** Makes the changes that the user has confirmed, and compares again. None of them should be left. */
export async function changeTarget(tab: string, asked: Comparison): Promise<void> {
    const { comparison } = compareTabOf(tab);
    if (comparison?.phase !== "compared" || comparison.of !== asked.of) {
        return;
    }
    const changing = compareRequests.run(tab, takenNow(asked)).onPart((changed) => change(tab, { changed }));
    change(tab, { phase: "changing", changed: 0, failure: undefined, wasStopped: false, isStopping: false });
    const cancel = (): void => {
        change(tab, { isStopping: true });
        changing.cancel();
    };
    put(tab, { cancel });
    const isOpen = (): boolean => compareTabOf(tab).comparison?.of === asked.of;
    try {
        const count = await changing;
        tell(`${counted(count)} changed.`);
        if (isOpen()) {
            change(tab, { phase: "compared" });
            // The user has left out everything that still differs.
            await compare(tab, asked.of, nothingTaken);
        }
    } catch (error) {
        const failure = wasCancelled(error) ? undefined : (error as Error).message;
        if (isOpen()) {
            change(tab, { phase: "compared", ...(failure === undefined ? { wasStopped: true } : { failure }) });
            put(tab, { cancel: undefined });
        } else if (failure !== undefined) {
            tell(failure, { failed: true });
        }
    }
}

onTabClosed(({ id, kind }) => {
    if (kind === "dataCompare") {
        compareTabOf(id).cancel?.();
        useTabs.setState(({ tabs }) => ({ tabs: new Map([...tabs].filter(([tab]) => tab !== id)) }));
        void compareRequests.forget(id);
    }
});
