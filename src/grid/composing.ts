// Some letters take several keys: an accent and a vowel, or the keys of an input method. The browser only combines them in an element where
// text can be entered, so the grid is one.
import type { CellEditor } from "./cellEditor.ts";
import type { Place } from "./cellSelection.ts";
import type { GridModel } from "./gridModel.ts";
import type { GridView } from "./gridView.ts";

interface TextUpdate extends Event {
    text: string;
}

/** What this file uses of the browser's interface for entering text without a field. */
declare class EditContext extends EventTarget {
    public readonly text: string;
    public updateText(from: number, to: number, text: string): void;
    public updateControlBounds(bounds: DOMRect): void;
    public updateSelectionBounds(bounds: DOMRect): void;
}

const nothing = "\u200b";

/** Opens the active cell with text that arrives without a key of its own, until `gone` is aborted. */
export function listenToComposing(view: GridView, model: GridModel, editor: CellEditor, gone: AbortSignal): void {
    if (!("EditContext" in globalThis) || !model.source.key) {
        return;
    }
    const { root } = view;
    const context = new EditContext();
    // Shows the unfinished letters. The browser also needs a text for its cursor, and would otherwise scroll to one in the cells.
    const shown = document.createElement("span");
    shown.className = "grid-composed";
    shown.ariaHidden = "true";
    const letters = document.createTextNode(nothing);
    shown.append(letters);
    /** The cell for the unfinished letters. */
    let place: Place | undefined;
    const open = (text: string): void => {
        context.updateText(0, context.text.length, "");
        if (text !== "") {
            void editor.open(text);
        }
    };
    /** The browser keeps a context with listeners, and its grid, in memory for ever. */
    const on = (name: string, listener: (event: Event) => void): void => context.addEventListener(name, listener, { signal: gone });
    on("compositionstart", () => {
        place = model.selection.active;
        const { left, top } = view.box(place);
        Object.assign(shown.style, { left: `${left}px`, top: `${top}px` });
        shown.classList.add("shown");
    });
    on("textupdate", (event) => {
        if (place) {
            letters.data = context.text;
            const bounds = shown.getBoundingClientRect();
            context.updateControlBounds(bounds);
            context.updateSelectionBounds(bounds);
        } else {
            open((event as TextUpdate).text);
        }
    });
    on("compositionend", (event) => {
        // A click elsewhere also ends the composition. The letters aren't meant for that place.
        const isMeant = place === model.selection.active && root.matches(":focus");
        place = undefined;
        shown.classList.remove("shown");
        letters.data = nothing;
        open(isMeant ? (event as CompositionEvent).data : "");
    });
    for (const child of root.children) {
        (child as HTMLElement).contentEditable = "false";
    }
    root.prepend(shown);
    Object.assign(root, { editContext: context });
    root.addEventListener("focus", () => getSelection()!.collapse(letters, 0));
}
