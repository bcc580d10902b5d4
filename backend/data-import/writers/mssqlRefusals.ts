import type { StatementError } from "../../sessions/backendSession.ts";
import type { Refusal } from "./rowWriter.ts";

/** Errors about keys, checks, NULLs and lengths. They end the statement but not the transaction. */
export const rowsFaults = [515, 547, 550, 1946, 2601, 2627, 2628, 8152];

/** Translates the server's message about a row into plain words. Names are in quotes in every language. */
export function refusalOf({ message, code }: Pick<StatementError, "message" | "code">): Refusal {
    const names = [...message.matchAll(/["'«]([^"'»]+)["'»]/g)].map(([, name]) => name!);
    switch (Number(code)) {
        case 515:
            return { column: names[0], why: "Must not be NULL" };
        case 547: {
            const [constraint, , table, column] = names;
            return column && /FOREIGN KEY/.test(message)
                ? { why: `${table!.replace(/^dbo\./, "")} has no row with this ${column}` }
                : { why: `Breaks the check ${constraint}` };
        }
        case 2601:
        case 2627: {
            const [, key] = /(\([^]*\))\.?$/.exec(message) ?? [];
            return { why: key ? `A row with the key ${key} already exists` : "A row with this key already exists" };
        }
        case 2628:
            return { column: names[1], why: "Too long for the column" };
        default:
            return { why: message };
    }
}
