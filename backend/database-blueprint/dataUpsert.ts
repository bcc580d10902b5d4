import { quotedName } from "../../language/sqlNames.ts";

export const qualifiedBlueprintName = (schema: string | undefined, name: string): string =>
    (schema ? `${quotedName("pgsql", schema)}.` : "") + quotedName("pgsql", name);

/** The texts before and after the rows of a statement. */
export interface UpsertFrame {
    before: string;
    after: string;
}

/** The average number of rows in a statement. The keys decide where a statement ends, so that an added row doesn't change other lines. */
const rowsOnAverage = 200;
/** The limits if no key ends the statement. `length` is in UTF-16 units. */
const most = { rows: 1000, length: 400_000 };

/** A hash that is always the same for the same text. */
function sumOf(text: string): number {
    let sum = 0;
    for (let at = 0; at < text.length; at++) {
        sum = (sum * 31 + text.charCodeAt(at)) >>> 0;
    }
    return sum;
}

/** Writes the rows of a table as statements, with one row per line. */
export function upsertText({ before, after }: UpsertFrame, rows: readonly { key: string; values: string }[]): string {
    const statements: string[] = [];
    let lines: string[] = [];
    let length = 0;
    const end = (): void => {
        if (lines.length > 0) {
            statements.push(`${before}\n${lines.join(",\n")}${after && `\n${after}`};\n`);
            [lines, length] = [[], 0];
        }
    };
    for (const { key, values } of rows) {
        lines.push(`    (${values})`);
        length += values.length;
        if (sumOf(key) % rowsOnAverage === 0 || lines.length === most.rows || length > most.length) {
            end();
        }
    }
    end();
    return statements.join("\n");
}
