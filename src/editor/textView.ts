/*
 * Borrows a read-only editor for an element and gives it a new model for each text. `remove`
 * returns the editor and disposes of the last model.
 */
import { offerMenu } from "./editorMenu.ts";
import { borrowEditor, giveBackEditor } from "./editorPool.ts";
import type { Model } from "./monaco.ts";
import { makeShownText, type TextLanguage } from "./shownText.ts";

/** A read-only editor. */
export interface TextView {
    show: (text: string, language: TextLanguage) => void;
    remove: () => void;
}

/** Shows texts in the element, one after the other. `label` is for screen readers. */
export function createTextView(host: HTMLElement, label: string): TextView {
    const editor = borrowEditor(host, { ariaLabel: label, readOnly: true, domReadOnly: true, renderLineHighlight: "none", wordWrap: "on" });
    const menu = offerMenu(editor, () => []);
    let model: Model | undefined;
    return {
        show(text, language) {
            const before = model;
            model = makeShownText(text, language);
            editor.setModel(model);
            // The editor already holds the new model here, so it is never left with a disposed
            // one. Before the first text there is nothing to dispose of.
            before?.dispose();
        },
        remove() {
            menu.dispose();
            giveBackEditor(editor);
            model?.dispose();
        },
    };
}
