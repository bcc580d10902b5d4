/*
 * Asks the server for its current database and searches the definitions of the given objects for
 * that name, so `ask` has to run in the original. A cheap text search comes first, and only its
 * hits are split into words. Each object that passes both gives one sentence.
 */
import { wordsIn } from "../../language/reader/index.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";
import { usesIn } from "../dependencies/usesIn.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";

const questions = { mysql: "select database()", mssql: "SELECT DB_NAME()" };

/**
 * Objects of a copy that would use the original, as sentences. In MySQL, almost all names of the database are removed, but not those in SQL
 * that a routine puts together from texts.
 */
export async function namingOriginal(engine: keyof typeof questions, ask: AskRows, objects: readonly SchemaObject[]): Promise<string[]> {
    const [[database] = []] = await ask({ text: questions[engine] });
    const own = String(database).toUpperCase();
    // `\b` would find SHOP in SHOP$OLD, so `$` counts as part of a name here. Special characters
    // are escaped: SHOP-1 becomes SHOP\-1.
    const word = `(?<![\\w$])${own.replaceAll(/[^\w\u0080-\uffff]/g, "\\$&")}(?![\\w$])`;
    // Matches FROM SHOP.ORDERS, also with a quote on each side of the name, but not a mere mention
    // in a sentence.
    const isInSql = new RegExp(`\\b(?:FROM|JOIN|INTO|UPDATE|TABLE|CALL|EXEC)\\s+.?${word}.?\\.`);
    const isNamed = new RegExp(word);
    const namesIt = (text: string): boolean => {
        const words = wordsIn(text, engine);
        // Once a routine runs built texts, the name may stand alone in one of them, so any mention
        // in a string counts.
        const isBuilt = words.some(({ key }) => key === "PREPARE" || key === "IMMEDIATE");
        return (
            words.some(({ kind, content }) => kind === "string" && (isBuilt ? isNamed : isInSql).test(content))
            || (engine === "mysql"
                && words.some(({ kind, content }, at) => kind !== "string" && content === own && words[at + 3]?.key === "."))
            || (engine === "mssql" && usesIn(text, engine).some(({ path }) => path.length === 3 && path[0]!.toUpperCase() === own))
        );
    };
    return objects
        .filter((object) => "definition" in object && object.definition.toUpperCase().includes(own) && namesIt(object.definition))
        .map(
            ({ kind, schema, name }) =>
                `The ${kind} ${pathInSql(engine, schema, name)} names the database ${String(database)}, so it may still use the original.`,
        );
}
