import { onTabClosed } from "../stores/workspaceStore.ts";
import { monaco, type Model } from "./monaco.ts";
import { onScriptModel, openModelOf } from "./scriptModels.ts";

/** A part of a script's text, in UTF-16 units. The character at `end` isn't included. */
export interface Part {
    start: number;
    end: number;
}

/** The state of a statement, shown next to its text. */
export type StatementMark =
    /** `since` is a time from `Date.now()`. */
    | { kind: "running"; since: number }
    /** `at` is the word with the error, if the server reports it. */
    | { kind: "failed"; message: string; at?: Stretch };

/** Tracks a part of a tab's text while it changes, whether or not the tab is shown. The caller must release it. */
export interface Stretch {
    readonly tabId: string;
    readonly mark: StatementMark | undefined;
    /** Returns the current place, or undefined if the text has been deleted. */
    part(): Part | undefined;
    /** Shows the state of the statement. Without a mark, removes the current one. */
    setMark(mark: StatementMark | undefined): void;
    release(): void;
}

interface Followed extends Stretch {
    mark: StatementMark | undefined;
    enter(model: Model): void;
    leave(): void;
}

const followed = new Map<string, Set<Followed>>();
const markListeners = new Set<(tabId: string) => void>();

/** Calls the listener when a tab's marks change. */
export function onMarks(listener: (tabId: string) => void): void {
    markListeners.add(listener);
}

/** Returns the parts of a tab's text that have a mark. */
export const markedStretches = (tabId: string): Stretch[] => [...(followed.get(tabId) ?? [])].filter(({ mark }) => mark);

export function followPart(tabId: string, { start, end }: Part): Stretch {
    let last: Part = { start, end };
    let inModel: { model: Model; id: string } | undefined;
    const stretch: Followed = {
        tabId,
        mark: undefined,
        part() {
            const range = inModel?.model.getDecorationRange(inModel.id);
            if (inModel && range) {
                last = {
                    start: inModel.model.getOffsetAt(range.getStartPosition()),
                    end: inModel.model.getOffsetAt(range.getEndPosition()),
                };
            }
            return last.end > last.start ? last : undefined;
        },
        setMark(mark) {
            stretch.mark = mark;
            markListeners.forEach((listener) => listener(tabId));
        },
        release() {
            inModel?.model.deltaDecorations([inModel.id], []);
            inModel = undefined;
            followed.get(tabId)?.delete(stretch);
            if (stretch.mark) {
                stretch.setMark(undefined);
            }
        },
        enter(model) {
            const range = monaco.Range.fromPositions(model.getPositionAt(last.start), model.getPositionAt(last.end));
            const stickiness = monaco.editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges;
            const [id] = model.deltaDecorations([], [{ range, options: { stickiness } }]);
            inModel = { model, id: id! };
        },
        leave() {
            stretch.part();
            inModel = undefined;
        },
    };
    const ofTab = followed.get(tabId) ?? new Set();
    followed.set(tabId, ofTab.add(stretch));
    const model = openModelOf(tabId);
    if (model) {
        stretch.enter(model);
    }
    return stretch;
}

onScriptModel((tabId, model) => {
    followed.get(tabId)?.forEach((stretch) => stretch.enter(model));
    model.onWillDispose(() => followed.get(tabId)?.forEach((stretch) => stretch.leave()));
});
onTabClosed(({ id }) => {
    // The model is disposed later, when nothing can find these parts any more.
    followed.get(id)?.forEach((stretch) => stretch.leave());
    followed.delete(id);
});
