import { quotedName } from "../../language/sqlNames.ts";

export const qualifiedBlueprintName = (schema: string | undefined, name: string): string =>
    (schema ? `${quotedName("pgsql", schema)}.` : "") + quotedName("pgsql", name);

/** What stands before the rows of a statement, and behind them. */
export interface UpsertFrame {
    before: string;
    after: string;
}

/** A statement ends with a row whose key says so, so that one more row moves no other line. On average it has this many. */
const rowsOnAverage = 200;
/** Where the keys never say so. `length` counts UTF-16 units. */
const most = { rows: 1000, length: 400_000 };

/** A number that the same text always gives. */
function sumOf(text: string): number {
    let sum = 0;
    for (let at = 0; at < text.length; at++) {
        sum = (sum * 31 + text.charCodeAt(at)) >>> 0;
    }
    return sum;
}

/** The rows of a table as statements, a row a line. */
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
