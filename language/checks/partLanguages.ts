import { statementsAndConditions, type Word } from "../reader/index.ts";
import { mySqlStatements, pgSqlStatements, plSqlStatements, startsBranch } from "./blockStatements.ts";
import type { Part, PartLanguage } from "./partedText.ts";

/** A function's RETURN clause decides its kind, and a view is a single query. Both stay in place. */
function batchStatements(words: readonly Word[]): Part[] {
    // Four words are enough to reach VIEW in `CREATE OR ALTER VIEW`.
    const [first, ...others] = words.slice(0, 4).map(({ key }) => key);
    if (/^(?:CREATE|ALTER)$/.test(first ?? "") && others.includes("VIEW")) {
        return [];
    }
    const statements = statementsAndConditions(words).map(({ start, end, isCondition }): Part => ({
        start,
        end,
        kind: isCondition ? "condition" : "statement",
    }));
    const returns = new Set(words.filter(({ key }) => key === "RETURN").map(({ start }) => start));
    const isReturn = ({ start }: Part): boolean => returns.has(start);
    // The previous part is looked up in the unfiltered list, so what directly follows a RETURN
    // stays in place too: of A, RETURN, B and C, only A and C remain parts.
    return statements.filter((statement, index) => !isReturn(statement) && !(index > 0 && isReturn(statements[index - 1]!)));
}

/** MariaDB has loops over rows, blocks outside of routines, its own aggregate functions, and OR REPLACE for everything that it creates. */
function spellMySql(words: readonly Word[], at: number): string | undefined {
    const [before, key] = [words[at - 1]?.key ?? ";", words[at]!.key];
    // `CREATE OR REPLACE AGGREGATE FUNCTION` becomes `CREATE FUNCTION`, whose extra words are at 1
    // to 3.
    if (at <= 3 && /^(?:AGGREGATE|OR|REPLACE)$/.test(key) && words[0]!.key === "CREATE") {
        return "";
    }
    if (at === 0 && (key === "BEGIN" || startsBranch.test(key))) {
        // A FOR at the very start is handled here, because the check for FOR below isn't reached.
        return `CREATE PROCEDURE p() ${key === "FOR" ? "WHILE" : key}`;
    }
    if (at <= 2 && /^(?:NOT|ATOMIC)$/.test(key) && words[0]!.key === "BEGIN") {
        return "";
    }
    // A FOR without IN two words later, as in `CURSOR FOR SELECT`, is kept.
    if (key === "FOR" && (before === "END" || words[at + 2]?.key === "IN")) {
        return "WHILE";
    }
    // `FOR i IN 1..3 DO` becomes `WHILE i = 1+3 DO`.
    if (words[at - 2]?.key === "FOR" && key === "IN" && words[at + 1]?.key !== "(") {
        // Before a parenthesis, IN stays, since `WHILE i IN (SELECT 1) DO` already has a
        // condition.
        return "=";
    }
    // Neighbours are compared as they were written, so the second dot still sees the first one
    // after that became a plus.
    if (key === "." && (before === "." || words[at + 1]?.key === ".")) {
        return before === "." ? "" : "+";
    }
    return key === "REVERSE" && before === "IN" ? "" : undefined;
}

/** The grammar only supports routines whose text is a string. After them, an END may stand alone. */
function spellPgSql(words: readonly Word[], at: number): string | undefined {
    const [before, key, next] = [words[at - 1]?.key ?? "", words[at]!.key, words[at + 1]?.key ?? ""];
    // Together with the next check, `BEGIN ATOMIC` becomes `AS '';`, which ends the routine before
    // its body.
    if (key === "BEGIN" && next === "ATOMIC") {
        return "AS";
    }
    if (key === "ATOMIC" && before === "BEGIN") {
        return "'';";
    }
    return key === "RETURN" && /^(?:;|ATOMIC)$/.test(before) ? "SELECT" : undefined;
}

const inMySqlBlock = (before: string, behind: string): readonly [string, string] => [
    `CREATE PROCEDURE p()\nBEGIN\n${before}`,
    `${behind};\nEND;`,
];

export const partLanguages = {
    mssql: {
        engine: "mssql",
        partsIn: batchStatements,
        forms: {
            // MERGE must end with a semicolon.
            statement: { around: [";", ";"], standIn: "BREAK" },
            condition: { around: [";IF ", " BREAK"], standIn: "1 = 1" },
        },
        isFirstAlone: true,
    },
    oracle: {
        engine: "oracle",
        partsIn: plSqlStatements,
        forms: {
            statement: { around: ["BEGIN\n", ";\nEND;"], standIn: "NULL" },
            condition: { around: ["BEGIN IF ", " THEN NULL; END IF; END;"], standIn: "TRUE" },
            loop: { around: ["BEGIN FOR ", " LOOP NULL; END LOOP; END;"], standIn: "i IN 1 .. 2" },
            declaration: { around: ["DECLARE ", ";\nBEGIN NULL; END;"], standIn: "x NUMBER" },
            openBegin: { around: ["DECLARE x NUMBER;\n", ";\nEND;"], standIn: "BEGIN NULL" },
            openFor: { around: ["BEGIN FOR ", ";\nEND LOOP; END;"], standIn: "i IN 1 .. 2 LOOP NULL" },
            openIf: { around: ["BEGIN IF ", ";\nEND IF; END;"], standIn: "TRUE THEN NULL" },
            openWhen: { around: ["BEGIN CASE WHEN ", ";\nEND CASE; END;"], standIn: "x THEN NULL" },
            openWhile: { around: ["BEGIN WHILE ", ";\nEND LOOP; END;"], standIn: "TRUE LOOP NULL" },
        },
    },
    mysql: {
        engine: "mysql",
        partsIn: mySqlStatements,
        forms: {
            statement: { around: inMySqlBlock("", ""), standIn: "DO 1" },
            condition: { around: inMySqlBlock("IF ", " THEN DO 1; END IF"), standIn: "1" },
            openIf: { around: inMySqlBlock("IF ", "; END IF"), standIn: "1 THEN DO 1" },
            openWhile: { around: inMySqlBlock("WHILE ", "; END WHILE"), standIn: "1 DO DO 1" },
        },
        spell: spellMySql,
    },
    pgsql: {
        engine: "pgsql",
        partsIn: pgSqlStatements,
        forms: {
            statement: { around: ["", ";"], standIn: "SELECT 1" },
            condition: { around: ["SELECT ", ";"], standIn: "1" },
        },
        spell: spellPgSql,
    },
} satisfies Record<string, PartLanguage>;
