import { simpleStatements, type Span, type Word } from "../reader/index.ts";
import { mySqlStatements, plSqlStatements } from "./blockStatements.ts";
import type { PartLanguage } from "./partedText.ts";

/** What a function returns says what kind it is, and a view is one query: those stay. */
function batchStatements(words: readonly Word[]): Span[] {
    const [first, ...others] = words.slice(0, 4).map(({ key }) => key);
    if (/^(?:CREATE|ALTER)$/.test(first ?? "") && others.includes("VIEW")) {
        return [];
    }
    const statements = simpleStatements(words);
    const returns = new Set(words.flatMap(({ key, start }) => (key === "RETURN" ? [start] : [])));
    const isReturn = ({ start }: Span): boolean => returns.has(start);
    return statements.filter((statement, index) => !isReturn(statement) && !(index > 0 && isReturn(statements[index - 1]!)));
}

/** MariaDB has loops over rows, blocks outside of routines, and OR REPLACE for all that it creates. */
function spellMySql(words: readonly Word[], at: number): string | undefined {
    const [before, key] = [words[at - 1]?.key ?? ";", words[at]!.key];
    if (at <= 2 && /^(?:OR|REPLACE)$/.test(key) && words[0]!.key === "CREATE") {
        return "";
    }
    if (at === 0 && key === "BEGIN") {
        return "CREATE PROCEDURE p() BEGIN";
    }
    if (at <= 2 && /^(?:NOT|ATOMIC)$/.test(key) && words[0]!.key === "BEGIN") {
        return "";
    }
    if (key === "FOR" && (before === "END" || words[at + 2]?.key === "IN")) {
        return "WHILE";
    }
    return undefined;
}

export const partLanguages = {
    mssql: { engine: "mssql", statementsIn: batchStatements, anyStatement: "BREAK", around: [";", ""], isFirstAlone: true },
    oracle: { engine: "oracle", statementsIn: plSqlStatements, anyStatement: "NULL", around: ["BEGIN\n", ";\nEND;"] },
    mysql: {
        engine: "mysql",
        statementsIn: mySqlStatements,
        anyStatement: "DO 1",
        around: ["CREATE PROCEDURE p()\nBEGIN\n", ";\nEND;"],
        spell: spellMySql,
    },
} satisfies Record<string, PartLanguage>;
