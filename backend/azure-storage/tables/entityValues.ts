// The types of values in tables. Each value is stored as a text in one standard form. The window uses this, too.

export type EntityType = "String" | "Int32" | "Int64" | "Double" | "DateTime" | "Guid" | "Binary" | "Boolean";

export interface EntityValue {
    type: EntityType;
    /** Times are in UTC with all their digits, bytes in hexadecimal, and doubles never look like whole numbers. */
    text: string;
}

const within =
    (least: bigint, most: bigint) =>
    (typed: string): string | undefined => {
        const value = /^[+-]?\d{1,25}$/.test(typed) ? BigInt(typed.replace("+", "")) : undefined;
        return value !== undefined && value >= least && value <= most ? String(value) : undefined;
    };

export function doubleText(value: number): string {
    const text = Object.is(value, -0) ? "-0" : String(value);
    return /^-?\d+$/.test(text) ? `${text}.0` : text;
}

const time = /^(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d)(?::(\d\d)(?:\.(\d{1,7}))?)?)? ?(Z|[+-]\d\d:\d\d)?$/i;

/** A time without a zone is in UTC. */
function timeText(typed: string): string | undefined {
    const [, day, clock = "00:00", seconds = "00", digits = "", zone = "Z"] = time.exec(typed) ?? [];
    const moment = new Date(`${day}T${clock}:${seconds}${zone.toUpperCase()}`);
    // 30 February would become a day in March, and the service supports no time before 1601.
    const isThere = !Number.isNaN(moment.getTime()) && new Date(`${day}T00:00:00Z`).toISOString().startsWith(day!);
    const whole = isThere ? moment.toISOString().slice(0, 19) : "";
    const fraction = digits.replace(/0+$/, "");
    return whole >= "1601" && whole.length === 19 && !/^[+-]/.test(whole) ? `${whole}${fraction && `.${fraction}`}Z` : undefined;
}

/** Returns a typed text in its standard form, or nothing if it isn't a value of the type. */
const forms: Record<EntityType, (typed: string) => string | undefined> = {
    String: (typed) => typed,
    Int32: within(-(2n ** 31n), 2n ** 31n - 1n),
    Int64: within(-(2n ** 63n), 2n ** 63n - 1n),
    Double(typed) {
        const isNumber = /^(?:[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?|NaN|-?Infinity)$/i.test(typed);
        const value = Number(typed.replace(/^nan$/i, "NaN").replace(/infinity$/i, "Infinity"));
        // A number that is too large isn't infinite.
        return isNumber && (Number.isFinite(value) || !/\d/.test(typed)) ? doubleText(value) : undefined;
    },
    DateTime: timeText,
    Guid: (typed) => (/^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i.test(typed) ? typed.toLowerCase() : undefined),
    Binary: (typed) => /^(?:0x)?((?:[\da-f]{2})*)$/i.exec(typed)?.[1]!.toLowerCase(),
    Boolean: (typed) => /^(?:true|false)$/i.exec(typed)?.[0].toLowerCase(),
};

export const entityTypes = Object.keys(forms) as EntityType[];

export function readValue(type: EntityType, typed: string): EntityValue | undefined {
    const text = forms[type](type === "String" ? typed : typed.trim());
    return text === undefined ? undefined : { type, text };
}

/** Whether the service accepts a text as a PartitionKey or RowKey. */
export const isKey = (text: string): boolean => !/[/\\#?\p{Cc}]/u.test(text);

export const isColumnName = (name: string): boolean => /^[\p{L}_][\p{L}\p{N}_]{0,254}$/u.test(name);

const names = entityTypes.join("|");
/** In text columns, only a no-break space separates the type, since nobody types one by accident. */
const behindText = new RegExp(`\u00a0(${names})$`);
const behindOther = new RegExp(`[ \u00a0](${names})$`);

/** Returns the position of the type in a cell. The type follows values that don't have the type of their column. */
export function ownTypeAt(cell: string): number | undefined {
    const at = cell.lastIndexOf("\u00a0");
    return at >= 0 && behindText.test(cell) ? at : undefined;
}

/** Returns the cell for a value in a column. */
export const cellOf = ({ type, text }: EntityValue, column: EntityType): string =>
    type === column && !behindText.test(text) ? text : `${text}\u00a0${type}`;

/** Returns the value of a cell, or nothing if it isn't valid. */
export function valueIn(cell: string, column: EntityType): EntityValue | undefined {
    const [marked, type] = (column === "String" ? behindText : behindOther).exec(cell) ?? [];
    return marked === undefined ? readValue(column, cell) : readValue(type as EntityType, cell.slice(0, -marked.length));
}
