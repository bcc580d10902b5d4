import type { Moment, Step, TextHistory } from "./historyLog.ts";
import { monaco, type Model } from "./monaco.ts";

const { Range, Selection } = monaco;

type Edit = monaco.editor.IIdentifiedSingleEditOperation & { range: monaco.Range };

const editsOf = (model: Model, moment: Moment): Edit[] =>
    moment.map(({ at, removed, text }) => ({
        range: Range.fromPositions(model.getPositionAt(at), model.getPositionAt(at + removed)),
        text,
    }));

/** Returns what undo selects: the replaced text, or the place of an insertion or deletion. */
const selectionBefore = ({ range, text }: Edit): monaco.Selection =>
    text === "" ? Selection.fromPositions(range.getEndPosition()) : Selection.fromRange(range, monaco.SelectionDirection.LTR);

const endOf = ({ range }: { range: monaco.Range }): monaco.Selection => Selection.fromPositions(range.getEndPosition());

/** Makes an edit. One undo reverts it together with all edits since the last `pushStackElement`, and then selects `before`. */
export function edit(model: Model, moment: Moment, before?: monaco.Selection[]): void {
    const edits = editsOf(model, moment);
    model.pushEditOperations(before ?? edits.map(selectionBefore), edits, (inverse) => inverse.map(endOf));
}

function repeat(model: Model, steps: Step[]): void {
    for (const step of steps) {
        model.pushStackElement();
        step.forEach((moment) => edit(model, moment));
    }
    model.pushStackElement();
}

/** Repeats the steps of a history, so that undo and redo work again. `text` is the model's text until then. */
export function replay(model: Model, { done, undone }: Pick<TextHistory, "done" | "undone">): void {
    repeat(model, [...done, ...undone.toReversed()]);
    undone.forEach(() => void model.undo());
}

/** Repeats steps that are too old for undo. */
export function repeatForGood(model: Model, steps: Step[]): void {
    steps.forEach((step) => step.forEach((moment) => model.applyEdits(editsOf(model, moment))));
}
