/*
 * Models the grid of differing rows and works out which are ticked. The ticks belong to the owner
 * and are read through takenRows whenever a box is drawn, so the owner must call changed after
 * replacing them. They are stored for each kind as a default with exceptions, by the row's number
 * in the result, and so survive sorting and filtering.
 */
import type { DifferenceKind, TakenRows } from "../../backend/data-compare/compareTypes.ts";
import type { ComparedResult } from "../../backend/data-compare/requests.ts";
import { GridModel } from "../grid/gridModel.ts";
import type { RowChange } from "../grid/rowChanges.ts";
import { DifferenceRows, differenceSource, TICK_COLUMN } from "./differenceRows.ts";

/** The most rows that can be ticked one by one. */
const mostSingly = 10_000;

function isTicked(taken: TakenRows, { kind, number }: { kind: DifferenceKind; number: number }): boolean {
    const { all, except } = taken[kind];
    // With all true and except [3], row 3 is unticked and the others are ticked. With all false,
    // only row 3 is ticked.
    return all !== except.includes(number);
}

/** The rows that differ, in a grid. A box in each row says whether to change it in the target. */
export class DifferencesModel extends GridModel {
    /** The kind of difference that is shown, or undefined for all. */
    public shownKind: DifferenceKind | undefined;
    private readonly rowsAtFirst: DifferenceRows;
    private readonly takenRows: () => TakenRows;

    public constructor(compared: ComparedResult, takenRows: () => TakenRows) {
        const source = differenceSource(compared);
        super(source);
        this.rowsAtFirst = source.rowsNow;
        this.takenRows = takenRows;
        // Grid columns are one higher than those of the comparison, because the ticks come first.
        const keys = compared.columns.flatMap(({ isKey }, at) => (isKey ? at + 1 : []));
        // Key columns come first and stay visible.
        if (keys.length < compared.columns.length) {
            // Keys in columns 3 and 5 move to places 1 and 2. The position is looked up each time,
            // since earlier moves shift the columns.
            keys.forEach((column, place) => this.columns.move(this.columns.order.indexOf(column), place + 1));
            // One or two keys are frozen together with the ticks. With more, only the ticks are.
            this.columns.frozen = keys.length > 2 ? 1 : keys.length + 1;
        }
        this.setRowCount(compared.changed + compared.missing + compared.extra, true);
    }

    private get differences(): DifferenceRows {
        // Row positions are valid only for the arrangement that is shown, so its own differences
        // must be used.
        return this.shownRows instanceof DifferenceRows ? this.shownRows : this.rowsAtFirst;
    }

    public override changeOf(row: number): RowChange | undefined {
        return this.differences.at(row)?.change;
    }

    public override wholeValue(row: number, column: number): Promise<string | Uint8Array | null> {
        return this.shownRows.value(row, column);
    }

    public override tickOf(row: number, column: number): boolean | undefined {
        const known = column === TICK_COLUMN ? this.differences.at(row) : undefined;
        return known && isTicked(this.takenRows(), known);
    }

    public async showKind(kind: DifferenceKind | undefined): Promise<void> {
        this.shownKind = kind;
        // The tick column stands for the kind in the result, so the filter compares that.
        await this.filterBy(TICK_COLUMN, kind === undefined ? "" : `= "${kind}"`);
    }

    /**
     * Reads the selected rows, and returns a function that ticks or unticks all of them, depending on the active row. The ticks may change
     * while the rows are being read.
     */
    public async toggling(): Promise<(taken: TakenRows) => TakenRows> {
        const { active, meant } = this.selection;
        // Taken before the first wait, so that all positions refer to the same arrangement even if
        // the user sorts meanwhile.
        const { shownRows, differences, rowCount } = this;
        const chosen: { kind: DifferenceKind; number: number }[] = [];
        for (const { top, bottom } of meant) {
            const end = Math.min(bottom + 1, rowCount);
            if (end - top > mostSingly) {
                throw new Error(`Up to ${mostSingly.toLocaleString("en")} rows can be ticked one by one. For more, tick their kind below.`);
            }
            // One column is enough, as the kind and number are always fetched too. This fills
            // differences for the loop below, and a range stays well under the number of rows kept
            // there.
            await shownRows.rows(top, end - top, 0, 1);
            for (let row = top; row < end; row++) {
                chosen.push(differences.at(row)!);
            }
        }
        const first = differences.at(active.row);
        return (taken) => {
            // All chosen rows get the opposite of the active row's tick, as it is when the
            // function is called. If that row isn't known, they are ticked.
            const wanted = !first || !isTicked(taken, first);
            const except = {
                changed: new Set(taken.changed.except),
                missing: new Set(taken.missing.except),
                extra: new Set(taken.extra.except),
            };
            for (const { kind, number } of chosen) {
                // A row is an exception only if it deviates from its kind's default. With all
                // true, unticking row 7 adds 7, and ticking it again removes it. The sets absorb
                // rows selected twice.
                if (taken[kind].all === wanted) {
                    except[kind].delete(number);
                } else {
                    except[kind].add(number);
                }
            }
            const now = (kind: DifferenceKind): TakenRows[DifferenceKind] => ({ all: taken[kind].all, except: [...except[kind]] });
            return { changed: now("changed"), missing: now("missing"), extra: now("extra") };
        };
    }
}
