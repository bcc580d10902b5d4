// Shows the state of the statements in every visible script: the running one and the failed ones.

import { monaco, type CodeEditor, type Model } from "./monaco.ts";
import { editorOf, onScriptView } from "./shownScripts.ts";
import { markedStretches, onMarks, type Part, type StatementMark, type Stretch } from "./stretches.ts";

/** In milliseconds. A quicker statement ends before anyone looks. */
const quickStatement = 200;

/** What an editor shows for one mark. It moves with the text and is removed with the mark. */
interface Drawn {
    editor: CodeEditor;
    model: Model;
    mark: StatementMark;
    /**
     * Run after every change of the text, for what the editor doesn't move by itself.
     */
    follow: (() => void)[];
    /**
     * Filled while drawing, so that taking a mark down undoes exactly what was drawn, including
     * timers and observers.
     */
    remove: (() => void)[];
}

interface Shown {
    editor: CodeEditor;
    model: Model;
    /**
     * The key is the stretch, whose mark may be replaced. Comparing it with the mark kept in
     * `Drawn` shows whether the drawing is out of date.
     */
    drawn: Map<Stretch, Drawn>;
    following: monaco.IDisposable[];
}

/**
 * An entry stays when its last mark is gone, and is replaced when the tab gets another editor or
 * model.
 */
const shownByTab = new Map<string, Shown>();

/**
 * Makes widget ids unique, since several statements can run in one editor and it tells widgets
 * apart by id.
 */
let lastNumber = 0;

const rangeOf = (model: Model, { start, end }: Part): monaco.Range =>
    monaco.Range.fromPositions(model.getPositionAt(start), model.getPositionAt(end));

/**
 * Rounds down: 59,900 ms gives "59 s", and 75,400 ms gives "1 min 15 s".
 */
function secondsSince(since: number): string {
    const seconds = Math.floor((Date.now() - since) / 1000);
    return seconds < 60 ? `${seconds} s` : `${Math.floor(seconds / 60)} min ${seconds % 60} s`;
}

/** Shows a spinning ring and the seconds after the statement's last line. */
function drawSeconds({ editor, follow, remove }: Drawn, id: string, since: number, endNow: () => monaco.IPosition): void {
    const node = document.createElement("div");
    const line = document.createElement("div");
    line.className = "running-seconds";
    node.append(line);
    const ring = document.createElement("i");
    ring.className = "ring";
    const seconds = document.createElement("span");
    line.append(ring, seconds);
    const count = (): void => {
        seconds.textContent = secondsSince(since);
    };
    // The interval first fires after a second, and the text would be empty until then.
    count();
    const counting = setInterval(count, 1000);
    const widget: monaco.editor.IContentWidget = {
        getId: () => id,
        getDomNode: () => node,
        getPosition: () => ({ position: endNow(), preference: [monaco.editor.ContentWidgetPositionPreference.EXACT] }),
    };
    editor.addContentWidget(widget);
    // The position is read anew at each layout, so asking for a layout is enough to move the
    // widget.
    follow.push(() => editor.layoutContentWidget(widget));
    remove.push(() => {
        clearInterval(counting);
        editor.removeContentWidget(widget);
    });
}

/** Shows a message below a line and moves the following lines down. */
function drawNote({ editor, follow, remove }: Drawn, message: string, lineNow: () => number): void {
    const node = document.createElement("div");
    // The editor sets the height of the outer element to that of the zone. Only this inner one
    // keeps its natural height, which can be measured.
    const note = document.createElement("div");
    note.className = "code-note";
    const text = document.createElement("span");
    text.textContent = message;
    note.append(text);
    node.append(note);
    const margin = document.createElement("div");
    margin.className = "failed-margin";
    const zone: monaco.editor.IViewZone = { afterLineNumber: lineNow(), heightInPx: 20, domNode: node, marginDomNode: margin };
    let id!: string;
    editor.changeViewZones((zones) => {
        id = zones.addZone(zone);
    });
    const layOut = (): void => editor.changeViewZones((zones) => zones.layoutZone(id));
    // The height of a wrapped message is known only once it is rendered, so the zone starts with
    // 20 pixels and is corrected here. A height of 0 means that the note isn't displayed, and the
    // last height is kept.
    const measuring = new ResizeObserver(() => {
        if (note.offsetHeight > 0 && note.offsetHeight !== zone.heightInPx) {
            zone.heightInPx = note.offsetHeight;
            layOut();
        }
    });
    measuring.observe(note);
    follow.push(() => {
        const line = lineNow();
        // Typing within a line changes nothing here, so the costlier layout is left out.
        if (line !== zone.afterLineNumber) {
            zone.afterLineNumber = line;
            layOut();
        }
    });
    remove.push(() => {
        measuring.disconnect();
        editor.changeViewZones((zones) => zones.removeZone(id));
    });
}

const linesOf = (range: monaco.Range, kind: StatementMark["kind"]): monaco.editor.IModelDeltaDecoration => ({
    range,
    options: { isWholeLine: true, className: `${kind}-lines`, marginClassName: `${kind}-margin` },
});

function draw(tabId: string, stretch: Stretch, drawn: Drawn, part: Part): void {
    const { editor, model, mark, remove } = drawn;
    let last = part;
    /** If the statement has been deleted, its mark stays in the same place until it is removed. */
    const partNow = (): Part => (last = stretch.part() ?? last);
    const decorations = [linesOf(rangeOf(model, part), mark.kind)];
    if (mark.kind === "running") {
        // A statement that started 50 ms ago waits another 150 ms. Until then its entry holds only
        // the timer, and not even its lines are marked.
        const wait = quickStatement - (Date.now() - mark.since);
        if (wait > 0) {
            const waiting = setTimeout(() => {
                // With the entry still there, `drawMarks` would take the mark as drawn and skip
                // it. By now the wait is over, so the second attempt draws it.
                shownByTab.get(tabId)?.drawn.delete(stretch);
                drawMarks(tabId);
            }, wait);
            // If the statement ends earlier, its changed mark is taken down and the timer with it.
            remove.push(() => clearTimeout(waiting));
            return;
        }
        drawSeconds(drawn, `running-${++lastNumber}`, mark.since, () => model.getPositionAt(partNow().end));
    } else {
        const wrong = mark.at?.part();
        if (wrong) {
            decorations.push({ range: rangeOf(model, wrong), options: { inlineClassName: "wrong" } });
        }
        drawNote(drawn, mark.message, () => model.getPositionAt(mark.at?.part()?.start ?? partNow().end).lineNumber);
    }
    // The editor moves decorations with the text, so they need no entry in `follow`.
    const lines = editor.createDecorationsCollection(decorations);
    remove.push(() => lines.clear());
}

const takeDown = ({ remove }: Drawn): void => remove.forEach((take) => take());

function showIn(editor: CodeEditor, model: Model): Shown {
    const drawn = new Map<Stretch, Drawn>();
    /** Keeps all messages visible when a long line is scrolled sideways. */
    const keepInSight = (): void => {
        const { contentWidth, verticalScrollbarWidth } = editor.getLayoutInfo();
        const { style } = editor.getContainerDomNode();
        // Set on the container, so that all notes inherit the values and none has to be touched
        // while scrolling.
        style.setProperty("--note-width", `${contentWidth - verticalScrollbarWidth}px`);
        style.setProperty("--note-left", `${editor.getScrollLeft()}px`);
    };
    keepInSight();
    const following = [
        model.onDidChangeContent(() => drawn.forEach(({ follow }) => follow.forEach((go) => go()))),
        editor.onDidScrollChange(({ scrollLeftChanged }) => scrollLeftChanged && keepInSight()),
        editor.onDidLayoutChange(keepInSight),
    ];
    return { editor, model, drawn, following };
}

/** Updates what is shown. Only changed marks are touched, since a script may have thousands of failed statements. */
function drawMarks(tabId: string): void {
    const editor = editorOf(tabId);
    const model = editor?.getModel();
    let shown = shownByTab.get(tabId);
    // The drawings belong to the earlier editor and model. They are taken down there before
    // anything is drawn in the new ones, also when the tab is no longer shown.
    if (shown && (shown.editor !== editor || shown.model !== model)) {
        shown.drawn.forEach(takeDown);
        shown.following.forEach((listener) => listener.dispose());
        shownByTab.delete(tabId);
        shown = undefined;
    }
    const marked = markedStretches(tabId);
    // Without marks, an existing entry still goes on, because its old drawings have to be removed
    // below.
    if (!editor || !model || (!shown && marked.length === 0)) {
        return;
    }
    shown ??= showIn(editor, model);
    shownByTab.set(tabId, shown);
    for (const [stretch, drawn] of shown.drawn) {
        // A released stretch has no mark, so it is caught here too. Deleting the current entry of
        // a Map during the loop is allowed.
        if (stretch.mark !== drawn.mark) {
            takeDown(drawn);
            shown.drawn.delete(stretch);
        }
    }
    for (const stretch of marked) {
        // A stretch whose text has been deleted gets no entry, and is tried again at the next
        // update.
        const part = shown.drawn.has(stretch) ? undefined : stretch.part();
        if (part) {
            const drawn: Drawn = { editor, model, mark: stretch.mark!, follow: [], remove: [] };
            shown.drawn.set(stretch, drawn);
            draw(tabId, stretch, drawn, part);
        }
    }
}

/**
 * Tabs whose marks changed since the last update. However many marks change in one go, each tab is
 * drawn once.
 */
const changed = new Set<string>();

onMarks((tabId) => {
    if (changed.size === 0) {
        queueMicrotask(() => {
            // Copied and emptied before drawing, so that a change from then on schedules an update
            // of its own.
            const tabs = [...changed];
            changed.clear();
            tabs.forEach(drawMarks);
        });
    }
    changed.add(tabId);
});
onScriptView((tabId) => {
    // Covers a tab that was shown, hidden or moved to another editor. If its editor is the same as
    // before, its drawings are still in place.
    if (shownByTab.get(tabId)?.editor !== editorOf(tabId)) {
        drawMarks(tabId);
    }
});
