import { counted } from "../pieces/shownTimes.ts";
import { shownKeys } from "../workspace/keys.ts";
import type { Place } from "./cellSelection.ts";
import type { Value } from "./copiedText.ts";
import { fill, isLostRow } from "./editing.ts";
import { ROW_HEIGHT, type GridModel } from "./gridModel.ts";
import type { GridView } from "./gridView.ts";
import type { AwaitedRow } from "./rowChanges.ts";

const mostLines = 8;

/** In characters. The browser would take many seconds to show a longer text in the field, and for each key. */
const mostTyped = 1_000_000;

interface ChangeableCell {
    /** The column's number in the source. */
    column: number;
    key: Value[];
    /** The name under which the row's changes are kept. */
    name: string;
    value: Value;
    /** Whether `value` contains only the beginning. */
    isCut: boolean;
}

/** The text field that covers the cell being edited. */
export class CellEditor {
    private readonly view: GridView;
    private readonly model: GridModel;
    private field: HTMLTextAreaElement | undefined;
    private place: Place | undefined;
    /** The cell whose value is still loading, and the keys pressed for its field in the meantime. */
    private opening: { place: Place; keys: KeyboardEvent[] } | undefined;
    private end: (keeps: boolean) => void = () => {};
    /** The cell that Tab has moved to from a field. There, Tab continues to the next cell instead of leaving the grid. */
    private tabbedTo: Place | undefined;

    public constructor(view: GridView, model: GridModel) {
        this.view = view;
        this.model = model;
    }

    public get isOpen(): boolean {
        return this.field !== undefined;
    }

    /** Collects keys meant for a field that isn't open yet. In the grid they would change other cells. */
    public takeEarly(event: KeyboardEvent): boolean {
        if (event.key === "Escape") {
            this.opening?.keys.splice(0);
            this.opening = undefined;
        }
        if (this.opening?.place !== this.model.selection.active) {
            return false;
        }
        this.opening.keys.push(event);
        return true;
    }

    /** Replays an early key in the field, or in the grid if an earlier key has closed the field. */
    private repeat(event: KeyboardEvent): void {
        const { field } = this;
        const { key, ctrlKey, metaKey } = event;
        if (!field) {
            this.view.root.dispatchEvent(new KeyboardEvent("keydown", event));
        } else if (key.length === 1 && !ctrlKey && !metaKey) {
            field.setRangeText(key, field.selectionStart, field.selectionEnd, "end");
            field.dispatchEvent(new Event("input"));
        } else if (key === "Home" || key === "End") {
            const to = key === "Home" ? 0 : field.value.length;
            field.setSelectionRange(to, to);
        } else {
            field.dispatchEvent(new KeyboardEvent("keydown", event));
        }
    }

    /** Whether the cell's value and its row's key have arrived. New rows need neither. */
    private isHere({ row, column }: Place): boolean {
        const { model } = this;
        return (
            row >= model.savedRowCount || (model.keyOf(row) !== undefined && model.value(row, model.columns.order[column]!) !== undefined)
        );
    }

    /** Resolves when the cell has arrived, is no longer wanted, or can't be read. */
    private arrival(place: Place, isWanted: () => boolean): Promise<void> {
        const { model } = this;
        const { problem } = model;
        return new Promise((resolve) => {
            const stop = model.subscribe(() => {
                if (this.isHere(place) || !isWanted() || model.problem !== problem) {
                    stop();
                    resolve();
                }
            });
            model.show(place.row, place.row + 1, [model.columns.order[place.column]!]);
        });
    }

    /** Returns whether Tab moves to another cell because the user is filling in cells one after the other. */
    public continueWithTab(isBackwards: boolean): boolean {
        return this.tabbedTo === this.model.selection.active && this.moveOn(isBackwards);
    }

    /** Moves to the next or previous cell, which may be in another row. Returns whether there is one. */
    private moveOn(isBackwards: boolean): boolean {
        const { selection, columns, rowCount } = this.model;
        const to = selection.active.row * columns.count + selection.active.column + (isBackwards ? -1 : 1);
        const isThere = to >= 0 && to < rowCount * columns.count;
        if (isThere) {
            this.model.choose({ row: Math.floor(to / columns.count), column: to % columns.count }, "cell", "new");
        }
        this.tabbedTo = selection.active;
        return isThere;
    }

    /** Writes what has been typed so far into the changes. */
    public finish(): void {
        this.end(true);
    }

    /** Returns the value to edit. If the cell can't be changed, tells the user why and returns undefined. */
    private changeable({ row, column: at }: Place): ChangeableCell | undefined {
        const { model } = this;
        if (isLostRow(model)) {
            return undefined;
        }
        const column = model.columns.order[at]!;
        const isNew = row >= model.savedRowCount;
        const key = isNew ? [] : model.keyOf(row);
        const name = model.nameOf(row);
        const value = model.value(row, column);
        if (key === undefined || (value === undefined && !isNew)) {
            return undefined;
        }
        const whyFixed = model.source.whyLocked ?? model.source.whyFixed?.(column, isNew);
        if (row >= model.rowCount) {
            model.problem = `There is no row here yet. Press ${shownKeys("Insert")} to add one.`;
        } else if (key === null || name === undefined) {
            model.problem = `Row ${row + 1} can't be changed here: its key is incomplete, so it can't be told apart from other rows.`;
        } else if (whyFixed !== undefined) {
            model.problem = `${model.source.columns[column]!.name} can't be changed: ${whyFixed}.`;
        } else {
            return { column, key, name, value: value ?? null, isCut: model.isCut(row, column) && !model.changeOf(row)?.values.has(column) };
        }
        model.changed(0, 0);
        return undefined;
    }

    /** Opens the field. `typed` replaces the value; without it, the current value is edited. */
    public async open(typed?: string): Promise<void> {
        const { model } = this;
        const place = model.selection.active;
        const opening = { place, keys: [] as KeyboardEvent[] };
        const isWanted = (): boolean => this.opening === opening && model.selection.active === place;
        this.opening = opening;
        if (!this.isHere(place)) {
            await this.arrival(place, isWanted);
        }
        const cell = isWanted() ? this.changeable(place) : undefined;
        const { kind } = model.source.columns[model.columns.order[place.column]!]!;
        if (cell?.isCut && kind === "binary") {
            this.opening = undefined;
            this.refuse(model.cutFrom(place.row, cell.column)!);
            return;
        }
        const whole = cell?.isCut ? model.wholeValue(place.row, cell.column) : (cell?.value ?? null);
        // A truncated value must be read in full before it can be edited. The user doesn't have to wait for a value that is replaced.
        const there =
            typed === undefined && whole instanceof Promise ? await model.work("Reading the whole value", () => whole, "reads") : whole;
        const isStill = cell !== undefined && isWanted() && model.nameOf(place.row) === cell.name && this.changeable(place) !== undefined;
        if (this.opening === opening) {
            this.opening = undefined;
        }
        const isText = typeof there === "string";
        if (there instanceof Uint8Array || (isText && typed === undefined && there.length > mostTyped)) {
            this.refuse(there.length, isText ? "character" : "byte");
            return;
        }
        if (there === undefined || !isStill) {
            if (opening.keys.some(({ key }) => key.length === 1)) {
                model.problem ??= "What you typed wasn't kept, because the value hadn't arrived yet.";
                model.changed(0, 0);
            }
            return;
        }
        const text = there instanceof Promise ? "" : (there?.replaceAll(/\r\n?/g, "\n") ?? "");
        this.show(place, typed, text, this.keeper(cell, there));
        opening.keys.forEach((early) => this.repeat(early));
        if (!this.view.root.isConnected) {
            // The user has gone to another tab in the meantime.
            this.finish();
        }
    }

    /** Returns a function that writes the typed text into the changes. It must be called once, without a text if nothing was typed. */
    private keeper({ name, key, column }: ChangeableCell, there: Value | Promise<Value | Uint8Array>): (text?: string) => void {
        const { model } = this;
        // A value that is still being read is replaced below, unless a save has changed it by then.
        const values = new Map([[column, there instanceof Promise ? null : there]]);
        const row: AwaitedRow = { name, key, values };
        const awaited = [row];
        model.changes.awaited.add(awaited);
        const keep = (text: string, whole: Value): void => {
            // A text area only has "\n" as a line end, so the value's own line ends are restored afterwards.
            const lineEnds = whole?.match(/\r\n|\r|\n/g) ?? [];
            const isAsLong = text.split("\n").length === lineEnds.length + 1;
            let line = 0;
            const written = text.replaceAll("\n", () => (isAsLong ? lineEnds[line++]! : (lineEnds[0] ?? "\n")));
            const value = model.source.kept?.(column, written) ?? written;
            const before = row.values === values ? whole : row.values.get(column)!;
            model.changes.setCells([{ row: row.name, key: row.key, column, before, value }]);
        };
        if (there instanceof Promise) {
            // The error is shown if the value is needed.
            there.catch(() => {});
        }
        return (text) => {
            // An earlier change to the same cell, for example by a key, must not replace this one.
            if (text !== undefined && (there instanceof Promise || model.works.has("changes"))) {
                const done = model.work(
                    "Reading the previous value",
                    async () => {
                        const whole = await Promise.resolve(there)
                            // The connection may have been lost. The next request opens a new one.
                            .catch((error: unknown) => {
                                const at = model.rowNamed(row.name);
                                if (at < 0) {
                                    throw error;
                                }
                                return model.wholeValue(at, column);
                            })
                            .catch((error: Error) => {
                                throw new Error(
                                    `What you typed wasn't kept, because the previous value couldn't be read. ${error.message}`,
                                );
                            });
                        if (whole instanceof Uint8Array) {
                            this.refuse(whole.length);
                        } else {
                            keep(text, whole);
                        }
                    },
                    "changes",
                );
                void done.finally(() => model.changes.awaited.delete(awaited));
                return;
            }
            model.changes.awaited.delete(awaited);
            if (text !== undefined) {
                keep(text, there as Value);
            }
        };
    }

    private refuse(length: number, unit = "byte"): void {
        this.model.problem = `This value has ${counted(length, unit)}, too many to edit by typing. Paste a new value, or set it to NULL.`;
        this.model.changed(0, 0);
    }

    /** Keeps the field over its cell while the rows scroll. */
    public readonly follow = (place = this.place): void => {
        if (this.field && place) {
            const { left, top, width, isInSight } = this.view.box(place);
            const lines = Math.min(mostLines, this.field.value.split("\n").length);
            Object.assign(this.field.style, {
                left: `${left}px`,
                top: `${top}px`,
                width: `${Math.max(width, 120)}px`,
                height: `${lines * (ROW_HEIGHT - 4) + 4}px`,
                // If the field were hidden, it would lose the focus and typing would stop.
                opacity: isInSight ? "1" : "0",
            });
        }
    };

    private show(place: Place, typed: string | undefined, there: string, keep: (text?: string) => void): void {
        const field = document.createElement("textarea");
        const { columns, source } = this.model;
        field.className = "grid-editor";
        field.ariaLabel = source.columns[columns.order[place.column]!]!.name;
        field.value = typed ?? there;
        field.spellcheck = false;
        this.field = field;
        this.place = place;
        // Opening and closing the field without typing must leave a NULL as it is.
        let isTouched = typed !== undefined;
        this.end = (keeps) => {
            this.end = () => {};
            this.field = undefined;
            const hadFocus = field === document.activeElement;
            try {
                keep(keeps && isTouched ? field.value : undefined);
            } catch (error) {
                this.model.problem = (error as Error).message;
            }
            field.remove();
            if (hadFocus) {
                this.view.root.focus();
            }
            this.model.changed();
        };
        field.addEventListener("input", () => {
            isTouched = true;
            this.follow();
        });
        field.addEventListener("blur", () => {
            // If only the window has lost the focus, the user continues in the field later.
            if (document.activeElement !== field) {
                this.end(true);
            }
        });
        field.addEventListener("keydown", (event) => this.key(event, field));
        this.view.root.append(field);
        this.view.reveal(place);
        this.follow();
        field.focus();
        if (typed === undefined) {
            field.select();
        }
    }

    private key(event: KeyboardEvent, field: HTMLTextAreaElement): void {
        event.stopPropagation();
        const { model } = this;
        const { row, column } = model.selection.active;
        const isCommand = event.ctrlKey || event.metaKey;
        if (event.isComposing || (event.key === "Enter" && (event.altKey || event.shiftKey))) {
            if (event.altKey) {
                field.setRangeText("\n", field.selectionStart, field.selectionEnd, "end");
                field.dispatchEvent(new Event("input"));
            }
            return;
        }
        if (event.key === "Escape") {
            this.end(false);
        } else if (event.key === "Enter" && isCommand) {
            const { value } = field;
            this.end(false);
            void fill(model, value);
        } else if (event.key === "Enter") {
            this.end(true);
            model.choose({ row: row + 1, column }, "cell", "new");
        } else if (event.key === "Tab") {
            this.end(true);
            this.moveOn(event.shiftKey);
        } else {
            return;
        }
        event.preventDefault();
    }
}
