/*
 * Splits a CREATE SEQUENCE statement at its OWNED BY clause into two statements that can run at
 * different times. Token positions decide where to cut, and options after the clause stay with the
 * first statement.
 */
import { tokensOf } from "../../metaInfo/sqliteText.ts";
import type { ParsedSequence } from "../databaseBlueprintTypes.ts";

/** Separates a sequence from its owner: the column's default needs the sequence first, and the sequence needs the column as its owner. */
export function parseSequence(statement: string): ParsedSequence {
    const tokens = tokensOf(statement);
    const word = (at: number): string => tokens[at]?.text.toLowerCase() ?? "";
    const owned = tokens.findIndex((_, at) => word(at) === "owned" && word(at + 1) === "by");
    if (owned < 0) {
        return { create: statement };
    }
    const pathFrom = (from: number): number => {
        let end = from + 1;
        while (word(end) === ".") {
            end += 2;
        }
        return end;
    };
    const named = tokens.findIndex((_, at) => word(at) === "sequence") + 1;
    // IF NOT EXISTS puts three words before the name.
    const first = word(named) === "if" ? named + 3 : named;
    const name = statement.slice(tokens[first]!.from, tokens[pathFrom(first) - 1]!.to);
    const end = tokens[pathFrom(owned + 2) - 1]!.to;
    // "CREATE SEQUENCE s OWNED BY t.a" becomes "CREATE SEQUENCE s" and "ALTER SEQUENCE s OWNED BY
    // t.a".
    return {
        create: `${statement.slice(0, tokens[owned]!.from).trimEnd()}${statement.slice(end)}`,
        own: `ALTER SEQUENCE ${name} ${statement.slice(tokens[owned]!.from, end)}`,
    };
}
