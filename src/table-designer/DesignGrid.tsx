/*
 * Shows one section of a table design as a grid and turns keys, pointer presses, pastes and menu
 * choices into edits of the design stored under a tab. The grid keeps no position of its own: each
 * render works out the active row and cell from the design it is given. Keys and menu choices meet
 * in the same editing functions, and text cells, switches and fixed cells part ways in `open` and
 * `write`. While a cell field is open it handles its own keys, hands its text to `writeCell`, and
 * then lets `closed` decide where the grid goes next.
 */
import { useEffect, useId, useLayoutEffect, useRef, type KeyboardEvent, type MouseEvent, type ReactNode } from "react";
import type { Column } from "../../backend/metaInfo/schemaModel.ts";
import { openMenu, type MenuEntries } from "../pieces/menus.tsx";
import { tell } from "../pieces/toasts.tsx";
import { focusArrived, mayTakeKeys, refuseTyping } from "../workspace/focus.ts";
import { shownKeys } from "../workspace/keys.ts";
import { CellField } from "./CellField.tsx";
import { changeOf, droppedWith } from "./designDraft.ts";
import { DesignRow } from "./DesignRow.tsx";
import { designIn, type Design } from "./designStore.ts";
import { dragRow } from "./dragRow.ts";
import { addEntry, dropIfEmpty, dropOrKeep, goTo, isInKey, moveEntry, toggleKey, undoEntry, whyStays, writeCell } from "./editing.ts";
import { finishField } from "./openField.ts";
import { missing, sections, type Entry, type Section, type Surroundings } from "./sections.ts";

const whileSaving = "The table is being changed.";

/**
 * Tests the event's target itself, so the handlers below can leave typing, pasting and clicking
 * inside an open field to the browser.
 */
const isInField = ({ target }: { target: EventTarget }): boolean => (target as Element).matches(".cell-field");

interface GridProps {
    tab: string;
    section: Section;
    /**
     * The state as of this render. Edits go through `tab` instead, so code that runs after an edit
     * must ask `designIn` for the newer state.
     */
    design: Design;
    around: Surroundings;
    label: string;
}

/** The rows of one section of the table, editable in place. */
export function DesignGrid({ tab, section, design, around, label }: GridProps): ReactNode {
    const { draft, field } = design;
    const { engine } = around;
    const table = useRef<HTMLTableElement>(null);
    // Holds what the latest `tell` returned, in a ref because it must survive renders without
    // causing one.
    const lastRefusal = useRef<() => void>(undefined);
    // The keyboard focus stays on the table, so `aria-activedescendant` needs an id through which
    // the active cell can be announced.
    const activeId = useId();
    const cells = section.cells(engine, draft);
    const entries = section.entries(draft);
    const given = design.active[section.id];
    // The row is looked up by its id, so the active cell follows it when rows are moved or added
    // above it.
    const found = entries.findIndex(({ row }) => row.id === given?.row);
    // If the row is gone, its last known position is used, limited to the rows that remain. With
    // `given.at` 4 and three rows left, this gives 2. An empty section gives 0, and `entry` is
    // then undefined, which is why so much below checks for it.
    const at = found >= 0 ? found : Math.max(0, Math.min(given?.at ?? 0, entries.length - 1));
    // Limited as well, because a remembered cell number may be too high for the cells the section
    // has now.
    const place = Math.min(given?.cell ?? 0, cells.length - 1);
    const entry = entries[at];
    const cell = cells[place]!;

    // Runs before the browser paints, so the active cell doesn't flash outside the visible part.
    // "nearest" leaves the scroll position alone if the cell is already in view.
    useLayoutEffect(() => {
        table.current!.querySelector(".active")?.scrollIntoView({ block: "nearest", inline: "nearest" });
    }, [at, place, section]);
    // The grid takes the keyboard focus once the tab's content is shown.
    useEffect(() => {
        // Runs once, when the grid is mounted. A hidden grid, or one that `mayTakeKeys` turns
        // down, leaves the focus where it is.
        if (table.current!.checkVisibility() && mayTakeKeys(table.current!)) {
            focusArrived(table.current!);
        }
    }, []);

    // Without `opened` this only moves. An empty object opens the cell with its present text, and
    // `typed` opens it with that text instead.
    const go = (row: number, column: number, opened?: { typed?: string }): void => {
        // Callers may pass any number, even Infinity: in five rows, `go(2 + Infinity, place)` ends
        // at row 4, and `go(-1, place)` at row 0. In an empty section `target` is undefined and
        // nothing happens.
        const to = Math.max(0, Math.min(row, entries.length - 1));
        const target = entries[to];
        if (target) {
            goTo(tab, section.id, { row: target.row.id, at: to, cell: Math.max(0, Math.min(column, cells.length - 1)) }, opened);
        }
    };

    /** Shows the reason only once, however many keys are pressed. */
    function refuse(why: string): void {
        lastRefusal.current?.();
        lastRefusal.current = tell(why);
    }

    /** Returns why the active cell can't be edited. */
    function whyFixed({ list, row }: Entry): string | undefined {
        // The order decides which reason is given. Saving blocks every cell, so it comes first.
        if (design.saving) {
            return whileSaving;
        }
        const column = droppedWith(draft, list, row);
        // A row that is itself dropped skips this reason, since keeping it is the first thing the
        // user has to do.
        if (column && !row.isDropped) {
            return `It will be dropped with the column ${column.now.name}.`;
        }
        return row.isDropped ? "It will be dropped. Keep it first." : cell.whyFixed?.({ list, row });
    }

    function open(typed?: string): void {
        if (!entry) {
            return;
        }
        const why = whyFixed(entry);
        if (why !== undefined) {
            refuse(why);
        } else if (cell.on !== undefined) {
            // A cell with `on` is a switch with two values, "" and `on`. It flips at once, no
            // field opens, and `typed` is ignored.
            writeCell(tab, around, entry, cell, cell.read(entry.row.now, around) === "" ? cell.on : "");
        } else {
            go(at, place, typed === undefined ? {} : { typed });
        }
    }

    function closed(step: "stay" | "down" | "right" | "left" | "elsewhere", wasEmpty: boolean): void {
        // On "elsewhere" the focus is already meant for something else, and taking it back would
        // steal it.
        if (step !== "elsewhere") {
            table.current!.focus();
        }
        // Only moving onward looks for something left to fill in. If it finds a cell, the row is
        // still being written, so the return also skips `dropIfEmpty`.
        const next = step === "down" || step === "right" ? nextToFill() : undefined;
        if (next !== undefined) {
            go(at, next, {});
            return;
        }
        // After a new column, another one is added.
        if (section.id === "columns" && !entry!.row.before && wasEmpty && place === 1 && step === "down" && at === entries.length - 1) {
            addEntry(tab, section.id);
        } else {
            // From row 2, cell 1, "down" goes to row 3, "right" to cell 2 and "left" to cell 0.
            // Other steps stay, and `go` stops at the edges.
            go(at + (step === "down" ? 1 : 0), place + ({ right: 1, left: -1 }[step as string] ?? 0));
        }
        // Moving sideways stays in the row, so a row that is still empty must survive it. Any
        // other step counts as leaving.
        if (step !== "left" && step !== "right") {
            dropIfEmpty(tab, section.id, entry!.row.id);
        }
    }

    /** Returns the next cell of a new row that must be filled. */
    function nextToFill(): number | undefined {
        // The field may have written its text just before closing, so the `draft` of this render
        // can be outdated. The row is therefore found again by its id in the stored draft.
        const { draft: now } = designIn(tab)!;
        const row = now[entry!.list].find(({ id }) => id === entry!.row.id) ?? entry!.row;
        if (row.before) {
            return undefined;
        }
        // `missing` names the cell by its title, which is matched against the section's cells
        // below.
        const lacking = missing(now, engine).find((other) => other.entry?.row.id === row.id)?.cell;
        // SQLite allows columns without a type, but users rarely want one.
        const isUntyped = place === 0 && section.id === "columns" && row.now.name !== "" && (row.now as Column).type === "";
        const next = isUntyped ? 1 : cells.findIndex(({ title }) => title === lacking);
        // Only cells further right count, so a required cell that the user left empty doesn't open
        // again and trap them. If nothing is lacking, `findIndex` gives -1, which fails this test
        // too.
        return next > place ? next : undefined;
    }

    function menu(): MenuEntries {
        if (!entry) {
            // Without a row there is nothing to change or drop, so adding is all that is offered.
            return [{ label: section.adds, icon: "add", keys: shownKeys("Insert"), run: () => addEntry(tab, section.id) }];
        }
        const change = changeOf(draft, entry.list, entry.row);
        const name = entry.row.now.name || "it";
        const isColumn = section.id === "columns";
        const move = (by: 1 | -1): MenuEntries[number] => ({
            label: by < 0 ? "Move up" : "Move down",
            keys: shownKeys(by < 0 ? "Alt+ArrowUp" : "Alt+ArrowDown"),
            why: whyStays(engine, draft, entry, by),
            run: () => moveEntry(tab, engine, entry, by),
        });
        return [
            { label: cell.on === undefined ? "Change" : "Switch", icon: "edit", keys: "F2", run: () => open() },
            isColumn && {
                label: isInKey(draft, entry) ? "Remove it from the table's key" : "Add it to the table's key",
                icon: "key",
                keys: shownKeys("Ctrl+K"),
                run: () => toggleKey(tab, entry),
            },
            ...(isColumn ? [move(-1), move(1)] : []),
            null,
            { label: section.adds, icon: "add", keys: shownKeys("Insert"), run: () => addEntry(tab, section.id) },
            isColumn
                && (engine === "mysql" || !entry.row.before) && {
                    label: `Add one above ${name}`,
                    // MySQL can put a new column before an existing one. With other engines this
                    // is offered only above a column that is itself new. The index tells
                    // `addEntry` where the column goes.
                    run: () => addEntry(tab, section.id, at),
                },
            {
                label: change === "deleted" ? `Keep ${name}` : `Drop ${name}`,
                icon: change === "deleted" ? "undo" : "delete",
                keys: shownKeys("Ctrl+Delete"),
                run: () => dropOrKeep(tab, entry),
            },
            change === "changed" && { label: "Undo its changes", icon: "undo", run: () => undoEntry(tab, entry) },
        ];
    }

    /** Handles a key and returns whether it has a meaning here. */
    function obey({ key, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean {
        const isCommand = ctrlKey || metaKey;
        // With Ctrl or Meta an arrow goes to the edge, because `go` cuts Infinity down to the last
        // row or cell.
        const far = isCommand ? Infinity : 1;
        // A height of 480 gives 20 - 2 = 18 rows. A height of 40 would give -1, so the result is
        // raised to 1 and the page keys still move.
        const page = Math.max(1, Math.floor(table.current!.parentElement!.clientHeight / 24) - 2);
        // With Alt held, only the two keys that move the row have a meaning. Any other key makes
        // `obey` return false and stays with the browser.
        const moves: Record<string, () => void> = altKey
            ? {
                  ArrowUp: () => entry && moveEntry(tab, engine, entry, -1),
                  ArrowDown: () => entry && moveEntry(tab, engine, entry, 1),
              }
            : {
                  ArrowDown: () => go(at + far, place),
                  ArrowUp: () => go(at - far, place),
                  ArrowRight: () => go(at, place + far),
                  ArrowLeft: () => go(at, place - far),
                  PageDown: () => go(at + page, place),
                  PageUp: () => go(at - page, place),
                  Home: () => go(isCommand ? 0 : at, 0),
                  End: () => go(isCommand ? Infinity : at, Infinity),
                  Insert: () => addEntry(tab, section.id),
                  ...(isCommand
                      ? {
                            Delete: () => entry && dropOrKeep(tab, entry),
                            k: () => entry && toggleKey(tab, entry),
                            c: () => entry && void navigator.clipboard.writeText(cell.read(entry.row.now, around)),
                        }
                      : {
                            Enter: () => open(),
                            F2: () => open(),
                            // Delete empties a text cell. A switch is flipped only if it is on,
                            // since `open` would otherwise turn it on.
                            Delete: () => (cell.on === undefined ? write("") : entry && cell.read(entry.row.now, around) !== "" && open()),
                            ContextMenu: () => openMenuAt(),
                            ...(shiftKey && { F10: () => openMenuAt() }),
                        }),
              };
        // Letters are looked up in lower case, so Ctrl+K also works with Caps Lock. Typed text
        // still uses the original `key`.
        const act = moves[key.length === 1 ? key.toLowerCase() : key];
        if (act) {
            act();
        } else if (key.length === 1 && !isCommand && !altKey) {
            // A character starts a new text in the cell, while the space bar opens the present
            // one. On a switch, either flips it.
            open(cell.on === undefined && key !== " " ? key : undefined);
        } else {
            return false;
        }
        return true;
    }

    /** Enters a text into the active cell, as if it had been typed. */
    function write(text: string): void {
        const why = entry && whyFixed(entry);
        // Without a row `why` is undefined too, so `entry` needs its own test, and the section's
        // own text serves as the reason.
        if (!entry || why !== undefined) {
            refuse(why ?? section.nothing);
            return;
        }
        try {
            writeCell(tab, around, entry, cell, text);
        } catch (error) {
            // `writeCell` may throw to reject a text. No field is open to show the message here,
            // so it is told as a failure.
            tell((error as Error).message, { failed: true });
        }
    }

    function openMenuAt(event?: MouseEvent): void {
        const box = table.current!.querySelector(".active") ?? table.current!;
        // The menu key brings no mouse event, so an object with the needed properties takes its
        // place, with the active cell as its target. On a right click, the pointer press has
        // already made the row active.
        openMenu(event ?? { clientX: 0, clientY: 0, currentTarget: box, preventDefault: () => {} }, menu());
    }

    /** Returns the row and the cell under the pointer. */
    function pointed({ target }: MouseEvent): { row: number; cell: number } | undefined {
        const row = (target as Element).closest<HTMLElement>("[data-row]");
        const number = (target as Element).closest<HTMLElement>("[data-cell]")?.dataset["cell"];
        // A spot in a row but outside its cells keeps the current cell number. Outside the rows
        // the result is undefined, and the press moves nothing.
        return row ? { row: entries.findIndex((other) => other.row.id === row.dataset["row"]), cell: Number(number ?? place) } : undefined;
    }

    // The key joins row and cell, so React mounts a fresh field for another cell instead of
    // reusing one that holds the old text.
    const openField = entry && field && (
        <CellField
            key={`${entry.row.id} ${place}`}
            tab={tab}
            label={cell.title}
            text={field.typed ?? cell.read(entry.row.now, around)}
            isTyped={field.typed !== undefined}
            choices={cell.choices?.(around, entry.row.now) ?? []}
            isList={cell.isList ?? false}
            take={(text) => writeCell(tab, around, entry, cell, text)}
            close={(step) => closed(step, cell.read(entry.row.now, around) === "")}
        />
    );
    return (
        <div
            className="scroll"
            data-region="content"
            onMouseDown={(event) => {
                // Preventing the default keeps the browser from moving the focus or selecting
                // text, so the table is focused by hand. Inside a field the default must remain,
                // or the caret couldn't be placed.
                if (!isInField(event)) {
                    event.preventDefault();
                    table.current!.focus();
                }
            }}
        >
            <table
                ref={table}
                className="design-grid"
                role="grid"
                aria-label={label}
                aria-activedescendant={entry && activeId}
                tabIndex={0}
                data-focus
                onPointerDown={(event) => {
                    const to = pointed(event);
                    // `finishField` comes last because it acts on the open field: a press inside
                    // that field must not finish it. If it returns false, the active cell stays
                    // where it is.
                    if (to && !isInField(event) && finishField(tab)) {
                        go(to.row, to.cell);
                        const head = (event.target as Element).closest<HTMLElement>("tbody th");
                        if (head && event.button === 0 && section.id === "columns") {
                            const row = head.parentElement as HTMLTableRowElement;
                            // Only the head of a column's row starts a drag, and only with the
                            // main button. `dragRow` reports how far to move, and `moveEntry` does
                            // the moving.
                            dragRow(event.nativeEvent, row, (by) => moveEntry(tab, engine, entries[to.row]!, by));
                        }
                    }
                }}
                onDoubleClick={(event) => !isInField(event) && pointed(event) && open()}
                onContextMenu={(event) => !isInField(event) && openMenuAt(event)}
                onPaste={(event) => {
                    if (!isInField(event)) {
                        event.preventDefault();
                        write(event.clipboardData.getData("text/plain").trim());
                    }
                }}
                onKeyDown={(event) => {
                    // During a save, refused typing gets a reason. Other keys go on to `obey`, but
                    // only if the table itself has the focus, so keys pressed in a field never
                    // move the grid.
                    if (design.saving && refuseTyping(event)) {
                        refuse(whileSaving);
                    } else if (event.target === table.current && obey(event)) {
                        event.preventDefault();
                        event.stopPropagation();
                    }
                }}
            >
                <thead>
                    <tr>
                        <th aria-label="Row" />
                        {cells.map(({ title }) => (
                            <th key={title} scope="col">
                                {title}
                            </th>
                        ))}
                    </tr>
                </thead>
                <tbody>
                    {entries.map((own, number) => (
                        <DesignRow
                            key={own.row.id}
                            number={number + 1}
                            entry={own}
                            cells={cells}
                            around={around}
                            change={changeOf(draft, own.list, own.row)}
                            isKey={isInKey(draft, own)}
                            active={number === at ? place : undefined}
                            field={number === at ? openField : undefined}
                            id={activeId}
                        />
                    ))}
                </tbody>
            </table>
            {entries.length === 0 && (
                <div className="nothing">
                    <p>{sections[section.id].nothing}</p>
                    <button type="button" className="plain-button" onClick={() => addEntry(tab, section.id)}>
                        {section.adds}
                    </button>
                </div>
            )}
        </div>
    );
}
