/** Applies the text of the open cell. If the text is invalid, returns false, and the cell stays open with an explanation. */
type Finish = () => boolean;

/** Returns the text that the user means. `before` is the text with which the field was opened. */
export function meantText(before: string, typed: string): string {
    // A <textarea> has only one kind of line break.
    const text = before.includes("\r\n") ? typed.replaceAll("\n", "\r\n") : typed;
    // Blanks at the ends are a mistake, unless there were some before.
    return before === before.trim() ? text.trim() : text;
}

/** By tab. A cell with an invalid text stays open until the user returns. */
const open = new Map<string, Finish>();

/** Returns a function that unregisters the field. */
export function fieldOpened(tab: string, finish: Finish): () => void {
    open.set(tab, finish);
    return () => {
        if (open.get(tab) === finish) {
            open.delete(tab);
        }
    };
}

/** Applies the text of the open cell before the next action. */
export const finishField = (tab: string): boolean => open.get(tab)?.() ?? true;
