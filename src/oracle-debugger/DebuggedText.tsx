/*
 * Shows the source of one stored program in a read-only editor that is borrowed from a pool, with
 * marks for breakpoints and for the line where the program stands. Three layout effects run in
 * this order: the first sets up the editor, its model and an empty collection of marks, the second
 * fills the collection, and the third moves the cursor to the current line. They share the editor
 * through the `shown` ref, and `text` is a dependency of all three because a new text means a new
 * setup. Going the other way, the cursor position is written to the `useDebuggers` store, and
 * clicks in the gutter go to `switchBreakpoint`.
 */
import { useEffect, useLayoutEffect, useRef, type ReactNode } from "react";
import type { Breakpoint, UnitName } from "../../backend/oracle-debugger/ipcTypesSession.ts";
import { offerMenu } from "../editor/editorMenu.ts";
import { borrowEditor, giveBackEditor } from "../editor/editorPool.ts";
import { monaco, type CodeEditor } from "../editor/monaco.ts";
import { makeShownText } from "../editor/shownText.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { switchBreakpoint, useDebuggers } from "./debuggerStore.ts";

interface Props {
    id: string;
    unit: UnitName;
    text: string;
    /** The breakpoints in this text. */
    breakpoints: readonly Breakpoint[];
    /** The possible lines by breakpoint ID; null if the program can't stop there. */
    lines: Record<number, number | null>;
    /** The current line of the program, or of a routine that is waiting for another one. */
    stand?: { line: number; note: string };
    menu: () => MenuEntries;
}

const { GUTTER_GLYPH_MARGIN, GUTTER_LINE_NUMBERS } = monaco.editor.MouseTargetType;

/**
 * Builds the mark for one breakpoint. It is placed on the breakpoint's own line, even if `lines`
 * gives another one for its ID.
 */
function breakpointMark({ id, line, enabled, condition }: Breakpoint, lines: Props["lines"]): monaco.editor.IModelDeltaDecoration {
    // Strictly null: an ID that has no entry in `lines` gives undefined, and such a breakpoint is
    // drawn as a normal one.
    const isNowhere = lines[id] === null;
    // A breakpoint that is switched off and has the condition `n > 3` reads "Breakpoint, switched
    // off, where n > 3".
    const words = isNowhere
        ? "The program can't stop here or below"
        : `${enabled ? "Breakpoint" : "Breakpoint, switched off"}${condition === undefined ? "" : `, where ${condition}`}`;
    // Being off wins over having a condition, so for a conditional breakpoint that is switched off
    // only the hover text still tells the condition.
    const look = isNowhere || !enabled ? "breakpoint-off" : condition === undefined ? "" : "breakpoint-asks";
    return {
        range: new monaco.Range(line, 1, line, 1),
        options: {
            glyphMarginClassName: `breakpoint ${look}`,
            glyphMarginHoverMessage: { value: words },
            stickiness: monaco.editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges,
        },
    };
}

/**
 * The range ends at column Infinity to reach the end of the line whatever its length, which puts
 * the note behind the text. With an empty note, `false` is spread, which adds no `after` at all.
 */
const standMark = ({ line, note }: NonNullable<Props["stand"]>): monaco.editor.IModelDeltaDecoration => ({
    range: new monaco.Range(line, 1, line, Infinity),
    options: {
        isWholeLine: true,
        className: "running-lines",
        marginClassName: "running-margin",
        ...(note !== "" && { after: { content: `  ${note}`, inlineClassName: "stand-note" } }),
    },
});

/** The text of a stored program, with its breakpoints and the current line. */
export default function DebuggedText({ id, unit, text, breakpoints, lines, stand, menu }: Props): ReactNode {
    const host = useRef<HTMLDivElement>(null);
    const shown = useRef<{ editor: CodeEditor; marks: monaco.editor.IEditorDecorationsCollection }>(undefined);
    // Holds the latest `menu`, so that the listener on the editor can call it without `menu` being
    // a dependency of the setup. A new function would otherwise rebuild the editor.
    const entries = useRef(menu);
    useEffect(() => {
        entries.current = menu;
    });
    // Taken apart into strings for the dependency list: a new `unit` object with the same owner
    // and name must not set up the editor again.
    const { owner, name } = unit;

    useLayoutEffect(() => {
        // Selecting by line number is off because a click there switches a breakpoint.
        const editor = borrowEditor(host.current!, {
            ariaLabel: `Text of ${name}`,
            readOnly: true,
            domReadOnly: true,
            glyphMargin: true,
            selectOnLineNumbers: false,
        });
        const model = makeShownText(text, "plsql");
        const own = { owner, name };
        editor.setModel(model);
        shown.current = { editor, marks: editor.createDecorationsCollection() };
        // Puts a copied Map into the store instead of changing the old one, so that a comparison
        // by identity notices the change. The unit is stored along with the position.
        const place = ({ lineNumber: line, column }: monaco.IPosition): void =>
            useDebuggers.setState(({ cursors }) => ({ cursors: new Map(cursors).set(id, { unit: own, line, column }) }));
        // Stored at once, since a cursor event only comes when the cursor moves. Until then the
        // entry could still name the unit shown before.
        place({ lineNumber: 1, column: 1 });
        const listeners = [
            offerMenu(editor, () => entries.current()),
            editor.onDidChangeCursorPosition(({ position }) => place(position)),
            editor.onMouseDown(({ event, target }) => {
                if (event.leftButton && (target.type === GUTTER_GLYPH_MARGIN || target.type === GUTTER_LINE_NUMBERS)) {
                    switchBreakpoint(id, { unit: own, line: target.position.lineNumber, column: 1 });
                }
            }),
        ];
        // The editor belongs to the pool, so it is given back and not disposed. The listeners and
        // marks are removed first, or they would stay on it for its next user. The model was made
        // for this text alone and is disposed last, after the editor has been handed back.
        return () => {
            listeners.forEach((listener) => listener.dispose());
            shown.current!.marks.clear();
            giveBackEditor(editor);
            model.dispose();
        };
    }, [id, owner, name, text]);

    useLayoutEffect(() => {
        // `set` replaces the whole collection, so marks of removed breakpoints and of the former
        // current line vanish without being tracked.
        shown.current!.marks.set([...breakpoints.map((one) => breakpointMark(one, lines)), ...(stand ? [standMark(stand)] : [])]);
    }, [breakpoints, lines, stand, text]);

    const line = stand?.line;
    useLayoutEffect(() => {
        if (line !== undefined) {
            const { editor } = shown.current!;
            const model = editor.getModel()!;
            // The program may already have more lines than the text, which is being read again.
            const lineNumber = Math.min(line, model.getLineCount());
            // The column is 0 for a blank line, but columns start at 1, hence the fallback. Moving
            // the cursor also fires the listener above, so the stored cursor follows the program.
            editor.setPosition({ lineNumber, column: model.getLineFirstNonWhitespaceColumn(lineNumber) || 1 });
            editor.revealLineInCenterIfOutsideViewport(lineNumber);
        }
        // A step may end on the line where it began, so `stand` is a dependency, too.
    }, [line, stand, text]);

    return <div className="script-host" data-region="content" data-focus ref={host} />;
}
