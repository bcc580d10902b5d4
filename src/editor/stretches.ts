import { onTabClosed } from "../stores/workspaceStore.ts";
import { monaco, type Model } from "./monaco.ts";
import { onScriptModel, openModelOf } from "./scriptModels.ts";

/** A part of a script's text, in UTF-16 units; what stands at `end` isn't of it. */
export interface Part {
    start: number;
    end: number;
}

/** How a statement stands, shown at its text. */
export type StatementMark =
    /** `since` is a time as `Date.now()` gives it. */
    | { kind: "running"; since: number }
    /** `at` is the wrong word, where the server names it. */
    | { kind: "failed"; message: string; at?: Stretch };

/** Follows a part of a tab's text while it changes, whether the tab is shown or not. Whoever follows it releases it. */
export interface Stretch {
    readonly tabId: string;
    readonly mark: StatementMark | undefined;
    /** Where it is now; nothing once its text is gone. */
    part(): Part | undefined;
    /** Shows how its statement stands, or with nothing takes the mark away. */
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

/** Hears when a mark of a tab comes or goes. */
export function onMarks(listener: (tabId: string) => void): void {
    markListeners.add(listener);
}

/** Those of a tab that have a mark. */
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
    // Their model goes later, when nobody finds them here any more.
    followed.get(id)?.forEach((stretch) => stretch.leave());
    followed.delete(id);
});
