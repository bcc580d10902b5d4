import type { Place } from "./cellSelection.ts";
import { fill } from "./editing.ts";
import type { GridModel } from "./gridModel.ts";
import { ROW_HEIGHT, type GridView } from "./gridView.ts";

const mostLines = 8;

/** The one field that stands over the cell that is being changed. */
export class CellEditor {
    private readonly view: GridView;
    private readonly model: GridModel;
    private field: HTMLTextAreaElement | undefined;
    private place: Place | undefined;
    /** The cell whose long value is being read, and what has been typed in its place. */
    private opening: { place: Place; typed: string | undefined } | undefined;
    private end: (keeps: boolean) => void = () => {};

    public constructor(view: GridView, model: GridModel) {
        this.view = view;
        this.model = model;
    }

    public get isOpen(): boolean {
        return this.field !== undefined;
    }

    /** Takes the keys that are meant for the field while its value is being read: in the grid they would change other cells. */
    public takeEarly({ key, ctrlKey, metaKey }: KeyboardEvent): boolean {
        if (key === "Escape") {
            this.opening = undefined;
        }
        if (this.opening?.place !== this.model.selection.active) {
            return false;
        }
        if (this.opening.typed !== undefined && key.length === 1 && !ctrlKey && !metaKey) {
            this.opening.typed += key;
        }
        return true;
    }

    /** Writes what has been typed so far into the changes. */
    public finish(): void {
        this.end(true);
    }

    /** With a text, that replaces the value; without, the value itself is there to be changed. */
    public async open(typed?: string): Promise<void> {
        const { model } = this;
        const place = model.selection.active;
        const column = model.columns.order[place.column]!;
        const isNew = place.row >= model.savedRowCount;
        const key = isNew ? [] : model.keyOf(place.row);
        const name = model.nameOf(place.row);
        const there = model.value(place.row, column);
        if (key === undefined || (there === undefined && !isNew)) {
            return;
        }
        if (key === null || name === undefined) {
            model.problem = `Row ${place.row + 1} can't be changed here: its key isn't whole, so it can't be told from others.`;
            model.changed(0, 0);
            return;
        }
        const whyFixed = model.source.whyFixed?.(column, isNew);
        if (whyFixed !== undefined) {
            model.problem = `${model.source.columns[column]!.name} can't be changed: ${whyFixed}.`;
            model.changed(0, 0);
            return;
        }
        const isCut = model.isCut(place.row, column) && !model.changeOf(place.row)?.values.has(column);
        const opening = { place, typed };
        this.opening = isCut ? opening : undefined;
        // A cut value must be whole before anybody types into it.
        const whole = isCut ? await model.work("Reading the whole value", () => model.wholeValue(place.row, column)) : (there ?? null);
        const isStill = model.selection.active === place && model.nameOf(place.row) === name && (!isCut || this.opening === opening);
        if (this.opening === opening) {
            this.opening = undefined;
        }
        if (whole instanceof Uint8Array) {
            model.problem = `This value has ${whole.length.toLocaleString("en")} bytes, too many to be typed. Paste others in its place, or set it to NULL.`;
            model.changed(0, 0);
            return;
        }
        if (whole === undefined || !isStill) {
            return;
        }
        const before = model.changes.rows.get(name)?.before.get(column) ?? whole;
        // The field knows only one kind of line end; the value gets its own back.
        const usesReturns = whole?.includes("\r\n") ?? false;
        this.show(place, opening.typed, whole?.replaceAll("\r\n", "\n") ?? "", (text) => {
            const typed = usesReturns ? text.replaceAll("\n", "\r\n") : text;
            const value = model.source.kept?.(column, typed) ?? typed;
            model.changes.setCells([{ row: name, key, column, before, value }]);
        });
    }

    /** Keeps the field over its cell while the rows move. */
    public readonly follow = (place = this.place): void => {
        if (this.field && place) {
            const { left, top, width, isInSight } = this.view.box(place);
            const lines = Math.min(mostLines, this.field.value.split("\n").length);
            Object.assign(this.field.style, {
                left: `${left}px`,
                top: `${top}px`,
                width: `${Math.max(width, 120)}px`,
                height: `${lines * (ROW_HEIGHT - 4) + 4}px`,
                // Hidden, it would lose the focus and what was typed would end there.
                opacity: isInSight ? "1" : "0",
            });
        }
    };

    private show(place: Place, typed: string | undefined, there: string, keep: (text: string) => void): void {
        const field = document.createElement("textarea");
        const { columns, source } = this.model;
        field.className = "grid-editor";
        field.ariaLabel = source.columns[columns.order[place.column]!]!.name;
        field.value = typed ?? there;
        field.spellcheck = false;
        this.field = field;
        this.place = place;
        // A field that was only looked at leaves a NULL a NULL.
        let isTouched = typed !== undefined;
        this.end = (keeps) => {
            this.end = () => {};
            this.field = undefined;
            const hadFocus = field === document.activeElement;
            if (keeps && isTouched) {
                keep(field.value);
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
        field.addEventListener("blur", () => this.end(true));
        field.addEventListener("keydown", (event) => this.key(event, field));
        this.view.root.append(field);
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
            model.choose({ row, column: column + (event.shiftKey ? -1 : 1) }, "cell", "new");
        } else {
            return;
        }
        event.preventDefault();
    }
}
