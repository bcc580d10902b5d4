// Remembers a table's column layout for the next time it is opened. Filters are only stored with their tab, so that nobody mistakes a
// filtered table for the complete one.
import type { TablePlace } from "../../backend/table-explorer/requests.ts";
import type { TableModel } from "./tableModel.ts";

/** Columns are stored by name, since the table may change. */
interface Arrangement {
    /** The visible columns from left to right. Undefined if they are in the table's own order. */
    columns?: string[];
    hidden?: string[];
    /** How many columns on the left don't scroll. */
    frozen?: number;
    /** In pixels. Only contains widths set by the user. */
    widths?: Record<string, number>;
}

const storageKey = "pelquin-table-arrangements";
/** If there are more, the tables changed longest ago are forgotten. */
const mostTables = 500;

const keyOf = ({ connection, database, schema, name }: TablePlace): string => JSON.stringify([connection, database ?? null, schema, name]);

function keptArrangements(): [key: string, arrangement: Arrangement][] {
    try {
        return Object.entries(JSON.parse(localStorage.getItem(storageKey) ?? "{}") as Record<string, Arrangement>);
    } catch {
        // Without readable data, the tables keep their default layout.
        return [];
    }
}

const arrangementOf = (place: TablePlace): Arrangement | undefined => new Map(keptArrangements()).get(keyOf(place));

function arrangementNow({ columns, shape }: TableModel): Arrangement {
    const nameOf = (column: number): string => shape.columns[column]!.name;
    const isAsMade = columns.hidden.length === 0 && columns.order.every((column, place) => column === place);
    return {
        ...(!isAsMade && { columns: columns.order.map(nameOf), hidden: columns.hidden.map(nameOf) }),
        ...(columns.frozen > 0 && { frozen: columns.frozen }),
        ...(columns.ownWidths.size > 0 && {
            widths: Object.fromEntries([...columns.ownWidths].map(([column, width]) => [nameOf(column), width])),
        }),
    };
}

export function keepArrangement(model: TableModel): void {
    const key = keyOf(model.place);
    const arrangement = arrangementNow(model);
    const kept = keptArrangements();
    const before = kept.find(([other]) => other === key)?.[1] ?? {};
    if (JSON.stringify(before) !== JSON.stringify(arrangement)) {
        const others = kept.filter(([other]) => other !== key).slice(1 - mostTables);
        const own: typeof kept = Object.keys(arrangement).length > 0 ? [[key, arrangement]] : [];
        localStorage.setItem(storageKey, JSON.stringify(Object.fromEntries([...others, ...own])));
    }
}

/** Restores the column layout of a newly opened table. New columns appear after the ones that they follow in the table. */
export function arrangeAsLeft({ columns, shape, place }: TableModel): void {
    const { columns: shown, hidden = [], frozen = 0, widths = {} } = arrangementOf(place) ?? {};
    const names = shape.columns.map(({ name }) => name);
    const order = (shown ?? names).map((name) => names.indexOf(name)).filter((column) => column >= 0);
    names.forEach((name, column) => {
        if (!order.includes(column) && !hidden.includes(name)) {
            order.splice(order.indexOf(column - 1) + 1 || order.length, 0, column);
        }
    });
    const ownWidths = Object.entries(widths).flatMap(([name, width]): [number, number][] => {
        const column = names.indexOf(name);
        return column < 0 ? [] : [[column, width]];
    });
    columns.restore(order, frozen, new Map(ownWidths));
}
