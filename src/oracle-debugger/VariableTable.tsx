/*
 * Shows variables as a tree in a table, with one row chosen and at most one value open for
 * editing. The rows arrive already flattened, with a `level` for the indent; unfolding goes
 * through `toggleParts` and new values through `changeVariable`, both in the store. The chosen and
 * the edited row are remembered by path, not by position, so they stay right when rows appear or
 * vanish above them. Keys on the table are handled by `press`, while an open field handles its own
 * and finishes through `leave`.
 */
import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { Icon } from "../pieces/Icon.tsx";
import { openMenu } from "../pieces/menus.tsx";
import { rowByKey } from "../pieces/rowByKey.ts";
import { counted } from "../pieces/shownTimes.ts";
import { changeVariable, toggleParts, type VariableRow } from "./debuggerStore.ts";

interface Props {
    id: string;
    rows: readonly VariableRow[];
    /** Whether the program is stopped, so that values can be changed. */
    isStopped: boolean;
}

/** In UTF-16 units. Nobody reads more than that on one line. */
const longestShown = 2000;

/** Text fields only have "\n" as line endings. */
const inField = (text: string): string => text.replaceAll(/\r\n?/g, "\n");

/** The variables of a routine, with the parts of records and collections below them. Enter changes a value. */
export function VariableTable({ id, rows, isStopped }: Props): ReactNode {
    const region = useRef<HTMLDivElement>(null);
    const [chosenPath, setChosen] = useState<string>();
    /** `text` is the value from when the field was opened. The program may have continued since. */
    const [edited, setEdited] = useState<{ path: string; text: string }>();
    // -1 if nothing is chosen or the path is gone. `rows[chosen]` is undefined then, so Enter does
    // nothing.
    const chosen = rows.findIndex(({ path }) => path === chosenPath);
    // Runs after the render that marked the new row, so the query finds that one. "nearest"
    // doesn't scroll if the row is already in view.
    useEffect(() => {
        region.current!.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
    }, [chosenPath]);

    // Records and collections are changed through their parts, and a row with `rest` stands for
    // items that aren't shown yet, so neither has a value to edit.
    const mayEdit = ({ variable, rest }: VariableRow): boolean => isStopped && !variable.parts && rest === undefined;
    // What can't be edited is passed to `toggleParts`. This is how Enter unfolds a record, or
    // shows more items on a row with `rest`.
    function open(row: VariableRow): void {
        if (mayEdit(row)) {
            // NULL opens as an empty field. The line endings are unified here because `leave`
            // compares this text with what the field returns.
            setEdited({ path: row.path, text: inField(row.variable.value ?? "") });
        } else {
            void toggleParts(id, row);
        }
    }
    function press(event: KeyboardEvent): void {
        // Keys that move the choice come first; undefined means that the key isn't one of them.
        const next = rowByKey(event, chosen, rows.length);
        const row = rows[chosen];
        if (next !== undefined) {
            setChosen(rows[next]!.path);
        } else if (row && (event.key === "Enter" || event.key === "F2")) {
            // Otherwise the same Enter could still type a line break into the field that opens and
            // takes the focus.
            event.preventDefault();
            open(row);
        } else if (row?.variable.parts && event.key === (row.isOpen ? "ArrowLeft" : "ArrowRight")) {
            // Keeps the arrow from scrolling the table sideways. The right arrow acts on a closed
            // row and the left one on an open row, so neither undoes itself when pressed twice.
            event.preventDefault();
            void toggleParts(id, row);
        }
    }
    // Closes the field and returns the focus to the table. Without `value`, nothing is changed.
    function leave(value?: string): void {
        // Looked up in the current rows: if the program has moved on and the variable is gone, the
        // input is dropped.
        const row = rows.find(({ path }) => path === edited?.path);
        setEdited(undefined);
        // Moving the focus blurs the field, whose handler clears `edited` once more. That does no
        // harm, since `edited` in this call still holds the old object for the comparison below.
        region.current!.focus();
        const before = row?.variable.value ?? "";
        // Compared with the text from when the field was opened, not with the current value, so an
        // untouched field never writes an old value over a newer one. An untouched NULL stays
        // NULL, too, as "" equals "".
        if (row && value !== undefined && value !== edited?.text) {
            // The field has turned "\r\n" into "\n", so it is put back: if "a\r\nb" is edited to
            // "a\nc", then "a\r\nc" is sent.
            void changeVariable(id, row, before.includes("\r\n") ? value.replaceAll("\n", "\r\n") : value);
        }
    }

    // Key presses in the field bubble up to here, so the handler is taken off while editing.
    // Otherwise arrows and Enter would also act on the rows.
    return (
        <div className="debug-variables" ref={region} tabIndex={0} onKeyDown={edited === undefined ? press : undefined}>
            <table role="treegrid" aria-label="Variables; Enter changes a value">
                <thead>
                    <tr>
                        <th>Name</th>
                        <th>Value</th>
                        <th>Type</th>
                    </tr>
                </thead>
                <tbody>
                    {rows.map((row, at) => {
                        const { path, level, variable, isOpen, rest } = row;
                        const { name, value, type, parts } = variable;
                        // 12 pixels at the top level and 16 more per level, so 44 at level 2.
                        const indent = { paddingLeft: 12 + 16 * level };
                        // A row that stands for further items: a click shows the next of them
                        // instead of choosing the row.
                        if (rest !== undefined) {
                            return (
                                <tr
                                    key={path}
                                    aria-level={level + 1}
                                    aria-selected={at === chosen}
                                    onClick={() => void toggleParts(id, row)}
                                >
                                    <td colSpan={3} className="muted" style={indent}>
                                        {counted(rest, "more item")}: show the next
                                    </td>
                                </tr>
                            );
                        }
                        // `level` starts at 0 but `aria-level` at 1. A click on the twist bubbles
                        // up and chooses the row as well, while a double click on it is stopped
                        // there, so that it doesn't open the row, too.
                        return (
                            <tr
                                key={path}
                                aria-level={level + 1}
                                aria-expanded={parts ? isOpen : undefined}
                                aria-selected={at === chosen}
                                onClick={() => setChosen(path)}
                                onDoubleClick={() => open(row)}
                                onContextMenu={(event) => {
                                    setChosen(path);
                                    // If the value can't be changed, the entry stays in the menu
                                    // but gets no `run`.
                                    openMenu(event, [
                                        {
                                            label: "Change its value",
                                            icon: "edit",
                                            keys: "Enter",
                                            ...(mayEdit(row) && { run: () => open(row) }),
                                        },
                                        {
                                            label: "Copy its value",
                                            icon: "copy",
                                            // Copies the whole value, even where the cell shows
                                            // only its first 2000 units. NULL is copied as empty
                                            // text.
                                            run: () => void navigator.clipboard.writeText(value ?? ""),
                                        },
                                    ]);
                                }}
                            >
                                <td style={indent}>
                                    {name}
                                    {parts && (
                                        <b
                                            className="twist"
                                            onClick={() => void toggleParts(id, row)}
                                            onDoubleClick={(event) => event.stopPropagation()}
                                        >
                                            <Icon name={isOpen ? "choose" : "unfold"} />
                                        </b>
                                    )}
                                </td>
                                <td>
                                    {path === edited?.path ? (
                                        <textarea
                                            rows={Math.min(6, inField(value ?? "").split("\n").length)}
                                            aria-label={`New value of ${name}`}
                                            defaultValue={value ?? ""}
                                            placeholder="NULL"
                                            spellCheck={false}
                                            autoFocus
                                            onFocus={({ target }) => target.select()}
                                            onBlur={() => setEdited(undefined)}
                                            onKeyDown={(event) => {
                                                // While an input method is composing, Enter confirms
                                                // the composition and must not send the value. Any
                                                // other Enter sends it, even with Shift, so line
                                                // breaks can't be typed here, only pasted.
                                                if (event.key === "Enter" && !event.nativeEvent.isComposing) {
                                                    event.preventDefault();
                                                    leave(event.currentTarget.value);
                                                } else if (event.key === "Escape") {
                                                    // Leaves through the same function as Enter, so that
                                                    // the focus returns to the table, but without a
                                                    // value, so nothing is sent.
                                                    leave();
                                                }
                                            }}
                                        />
                                    ) : value === null ? (
                                        <i className="muted">NULL</i>
                                    ) : (
                                        value.slice(0, longestShown)
                                    )}
                                </td>
                                <td className="muted">{type}</td>
                            </tr>
                        );
                    })}
                </tbody>
            </table>
        </div>
    );
}
