// Entities as CSV. The type of a column follows its name. If a value has another type, that type follows the value. Nothing between two
// commas means a missing value, and two quotes an empty text.
import { basename } from "node:path";
import { findEncoding } from "../../../data-import/encodings.ts";
import { readRows } from "../../../data-import/fileReader.ts";
import type { FileRow } from "../../../data-import/fileRow.ts";
import { textPieces } from "../../../data-import/fileText.ts";
import { entityTypes, isColumnName, isKey, valueIn, type EntityType, type EntityValue } from "../entityValues.ts";
import type { BrokenLine } from "../requests.ts";
import type { EntityKey } from "../tablePort.ts";

export interface FileEntity extends EntityKey {
    /** The line in the file at which it begins, from 1. */
    line: number;
    values: Record<string, EntityValue>;
}

/** The entities read since the previous piece. `share` is the share of the file that has been read so far, from 0 to 1. */
export interface FilePiece {
    entities: FileEntity[];
    broken: BrokenLine[];
    share: number;
}

interface FileColumn {
    name: string;
    type: EntityType;
    /** The column that contains each value's type, in files from other programs. */
    typeFrom?: number;
}

export interface EntityFileForm {
    encoding: string;
    delimiter: string;
    /** The columns without a type. Their values are texts. */
    untyped: string[];
}

/**
 * The first group is greedy, so only the last suffix counts as the type: "Size (Int32) (Double)"
 * is a Double named "Size (Int32)". The s flag allows line breaks in a name.
 */
const typed = new RegExp(`^(.*) \\((${entityTypes.join("|")})\\)$`, "s");

export const headingOf = (name: string, type: EntityType): string => `${name} (${type})`;

function columnsOf(headings: readonly (string | null)[]): FileColumn[] {
    return headings.map((heading) => {
        const name = heading ?? "";
        // A heading that doesn't match keeps its full text as the name and gets the type String.
        const [, own = name, type = "String"] = typed.exec(name) ?? [];
        // The type column is found by the complete heading, including a type in parentheses if
        // there is one.
        const typeFrom = headings.indexOf(`${name}@type`);
        return { name: own, type: type as EntityType, ...(typeFrom >= 0 && { typeFrom }) };
    });
}

/** Columns that aren't imported: the service sets the timestamp itself, and type columns only describe other columns. */
const isNoValue = ({ name }: FileColumn): boolean => name === "" || name === "Timestamp" || name.endsWith("@type");

/**
 * Finds out how to read the file from its beginning alone, and throws if the headings can't be
 * used. The rows themselves are only checked in `readEntities`.
 */
export async function entityFileForm(file: string): Promise<EntityFileForm> {
    const { encoding } = await findEncoding(file);
    let start = "";
    // Leaving the loop after the first piece also ends the reading. An empty file leaves `start`
    // empty, and so leads to the error about the first line.
    for await (const { text } of textPieces(file, encoding)) {
        start = text;
        break;
    }
    const [heading = ""] = start.split(/\r\n|\r|\n/, 1);
    // The delimiter is whatever stands beside PartitionKey, since a key column must exist anyway.
    // In "RowKey;PartitionKey" nothing follows it, so the second alternative finds the semicolon
    // before it.
    const [, behind, before] = /\bPartitionKey"?([,;\t])|([,;\t])"?PartitionKey\b/.exec(heading) ?? [];
    const delimiter = behind ?? before;
    if (delimiter === undefined || !/\bRowKey\b/.test(heading)) {
        throw new Error(`The first line of ${basename(file)} must contain the names of the columns, including PartitionKey and RowKey.`);
    }
    const names = heading.split(delimiter).map((name) => name.replace(/^"(.*)"$/, "$1"));
    const columns = columnsOf(names);
    const wrong = columns.find((column) => !isNoValue(column) && !isColumnName(column.name));
    if (wrong) {
        throw new Error(
            `"${wrong.name}" isn't a valid name for a column: use only letters, digits and underscores, and don't start with a digit.`,
        );
    }
    const given = columns.filter((column) => !isNoValue(column)).map(({ name }) => name);
    // Compares the names without their types, so "Age (Int32)" and "Age (Double)" count as
    // doubled. Both would end up under the same key in `values`.
    const doubled = given.find((name, at) => given.indexOf(name) !== at);
    if (doubled !== undefined) {
        throw new Error(
            `${basename(file)} has two columns named ${doubled}, but an entity can have only one. Rename or remove one of them.`,
        );
    }
    // A name that equals its heading had no type in parentheses. Keys are left out because they
    // are always texts, and so are columns whose types come from another column.
    const untyped = columns
        .filter((column, at) => !isNoValue(column) && !/^(?:PartitionKey|RowKey)$/.test(column.name) && column.name === names[at])
        .filter(({ typeFrom }) => typeFrom === undefined)
        .map(({ name }) => name);
    return { encoding, delimiter, untyped };
}

/**
 * Returns undefined for a missing value, so that the entity simply doesn't get it. An error thrown
 * here makes the whole row a broken line.
 */
function valueOf(row: FileRow, column: number, { name, type, typeFrom }: FileColumn): EntityValue | undefined {
    const text = row.value(column);
    if (text === null) {
        return undefined;
    }
    // A cell with "Edm.Int32" in the type column makes this one value an Int32. If the cell is
    // empty or has an unknown type, the type of the column applies.
    const own = typeFrom === undefined ? undefined : entityTypes.find((one) => row.value(typeFrom) === `Edm.${one}`);
    const value = valueIn(text, own ?? type);
    if (!value) {
        throw new Error(`${name}: "${text.slice(0, 60)}" isn't a valid ${own ?? type}.`);
    }
    return value;
}

function entityOf(row: FileRow, columns: readonly FileColumn[]): FileEntity {
    const values: FileEntity["values"] = {};
    const keys: Record<string, string> = {};
    // Surplus values have no column and so no name. Often a delimiter inside a text without quotes
    // is the cause.
    if (row.count > columns.length) {
        throw new Error(`It has ${row.count} values, but there are only ${columns.length} columns.`);
    }
    columns.forEach((column, at) => {
        const value = isNoValue(column) ? undefined : valueOf(row, at, column);
        // Keys go into `partition` and `row` and never into `values`. Unlike other values, they
        // can't be missing.
        if (column.name === "PartitionKey" || column.name === "RowKey") {
            if (!value || !isKey(value.text)) {
                throw new Error(
                    value ? `${column.name}: a key can't contain / \\ # ? or control characters.` : `${column.name} is missing.`,
                );
            }
            keys[column.name] = value.text;
        } else if (value) {
            values[column.name] = value;
        }
    });
    return { line: row.line, partition: keys["PartitionKey"]!, row: keys["RowKey"]!, values };
}

/**
 * Yields the entities in pieces while the file is being read, so that a large file needn't fit
 * into memory. `readRows` calls `take` for the rows, which fills the two lists, and each share it
 * reports passes them on.
 */
export async function* readEntities(file: string, { encoding, delimiter }: EntityFileForm): AsyncGenerator<FilePiece> {
    let columns: FileColumn[] | undefined;
    let entities: FileEntity[] = [];
    let broken: BrokenLine[] = [];
    const take = {
        row(row: FileRow): void {
            // The first row has the headings. It sets the columns for all later rows and isn't an
            // entity itself.
            if (!columns) {
                columns = columnsOf(Array.from({ length: row.count }, (_, column) => row.value(column)));
                return;
            }
            // Empty lines are skipped.
            if (row.count === 1 && row.value(0) === null) {
                return;
            }
            try {
                entities.push(entityOf(row, columns));
            } catch (error) {
                broken.push({ line: row.line, why: (error as Error).message });
            }
        },
        broken: ({ line, why }: BrokenLine): unknown => broken.push({ line, why: `${why}.` }),
    };
    const form = { kind: "delimited", encoding, delimiter, hasNames: true, width: Infinity } as const;
    for await (const share of readRows(file, form, take)) {
        yield { entities, broken, share };
        // New arrays instead of emptied ones, since the receiver may still hold those it was
        // given.
        entities = [];
        broken = [];
    }
    // Passes on what came after the last share. This piece can be empty, but it always reports 1.
    yield { entities, broken, share: 1 };
}
