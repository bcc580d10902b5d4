/*
 * Checks in two ways how scripts are split into pieces. Fixed scripts for each engine go through
 * `piecesOf`, and `told` turns each piece into one string, so that the expected result reads as a
 * plain list. Then random edits are applied to a `ScriptReader`, and after each one its pieces
 * must equal those that `piecesOf` finds in the whole text. That second test only shows that both
 * ways agree, so the fixed scripts have to show that the result is right.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { EngineId } from "../engines.ts";
import { randomNumbers } from "../testSupport.ts";
import { piecesOf, ScriptReader, type Piece } from "./index.ts";

/** Returns a piece in readable form: its text, followed by arrows with the command that ended it, the commands inside it, and its rows. */
function told(text: string, piece: Piece): string {
    const { start, end, rows } = piece;
    // A command is told by its name and arguments alone. Without arguments, the parentheses stay
    // empty, as in `\echo()`.
    if (piece.kind === "command") {
        return `${piece.name}(${piece.arguments})`;
    }
    const { times, endedBy, commands = [] } = piece;
    // Each detail is spread from an array that is empty if there is nothing to tell, so a plain
    // statement is just its text. A closing `go` or `/` is left out, since `GO 5` already shows as
    // `5 times`; only a count of 1 is silent, so 0 is told.
    const more = [
        ...(times === 1 ? [] : [`${times} times`]),
        ...(endedBy && !/^(?:go|\/)$/.test(endedBy.name) ? [told(text, endedBy)] : []),
        ...commands.map((command) => told(text, command)),
        ...(rows ? [`rows ${text.slice(rows.start, rows.end)}`] : []),
    ];
    return [text.slice(start, end), ...more].join(" <- ");
}

test.each<[EngineId, string, string[]]>([
    [
        "mssql",
        "SELECT 1\nGO -- x\n/*\nGO\n*/ SELECT 'a\nGO\n'\n go 5\nGO\n:setvar x 1\n-- b\nSELECT [a]]\nGO\n]\n:r b.sql\n, 2 /*\n*/ GO /* */ 0",
        [
            "SELECT 1",
            "/*\nGO\n*/ SELECT 'a\nGO\n' <- 5 times",
            ":setvar(x 1)",
            "-- b\nSELECT [a]]\nGO\n]\n:r b.sql\n, 2 /*\n*/ <- 0 times <- :r(b.sql)",
        ],
    ],
    [
        "mssql",
        "SELECT 1 GO\nGOTO x\nGO x\n@GO\nGO;\nSELECT 2\nGO 3 ; -- once\n;",
        ["SELECT 1 GO\nGOTO x\nGO x\n@GO", "SELECT 2 <- 3 times", ";"],
    ],
    [
        "oracle",
        "set define ^\nselect 1 / 2 from dual;\nselect 2 from dual\n/\ncreate procedure p is\nbegin\n x := q'[;\n/\n]';\nend;\n/\n/\nexec p( -\n 1);",
        [
            "set(define ^)",
            "select 1 / 2 from dual",
            "select 2 from dual",
            "create procedure p is\nbegin\n x := q'[;\n/\n]';\nend;",
            "/()",
            "execute(p(  \n 1))",
        ],
    ],
    [
        "oracle",
        "create -- pay;\n/* it */ procedure p is begin null; end;\n-- next\ncreate type t as object (a number);\ngrant x to y;\nbegin set_x; end;\n.\nrun;\ncreate trigger t before update of body on m begin if a is null then b; end if; end;\ncol a for a9\nset transaction read only;",
        [
            "create -- pay;\n/* it */ procedure p is begin null; end;",
            "create type t as object (a number);",
            "grant x to y",
            "begin set_x; end;",
            "create trigger t before update of body on m begin if a is null then b; end if; end;",
            "column(a for a9)",
            "set transaction read only",
        ],
    ],
    [
        "pgsql",
        "copy t from stdin;\n1\t;'\n\\.\nselect $$;$$, $a$ $$;$a$, E'\\';', 'a\\', a$b$c \\gset x_\n\\set a 'b\\c' \\echo\nselect 1\n\\echo d\n, 2;",
        [
            "copy t from stdin <- rows 1\t;'\n",
            "select $$;$$, $a$ $$;$a$, E'\\';', 'a\\', a$b$c <- \\gset(x_)",
            "\\set(a 'b\\c')",
            "\\echo()",
            "select 1\n\\echo d\n, 2 <- \\echo(d)",
        ],
    ],
    [
        "pgsql",
        "create function f() returns int begin atomic select case when a then 1 end; select 2; end;\ncreate rule r as on insert to t do (a; b);\n/*+ SeqScan(t) */ select 1",
        [
            "create function f() returns int begin atomic select case when a then 1 end; select 2; end",
            "create rule r as on insert to t do (a; b)",
            "/*+ SeqScan(t) */ select 1",
        ],
    ],
    ["pgsql", "select 1 \\r\nselect 2\n\\c shop\n;", ["\\r()", "select 2\n\\c shop <- \\c(shop)"]],
    [
        "mysql",
        "use a\nDELIMITER //\ncreate procedure p() begin select 1; end//\nDELIMITER ;\n-----\n# a;\nselect '\\';'\\G select 2 --;\n;/*!40101 SET x=1 */;\nselect 3 \\c\nsource a.sql",
        [
            "use a",
            "delimiter(//)",
            "create procedure p() begin select 1; end",
            "delimiter(;)",
            "select '\\';' <- \\G()",
            "select 2 --",
            "/*!40101 SET x=1 */",
            "\\c()",
            "source(a.sql)",
        ],
    ],
    [
        "mysql",
        "create trigger t before insert on x for each row begin if a then set b = case when 1 then 2 end; end if; end;\nselect delimiter\nfrom t;",
        [
            "create trigger t before insert on x for each row begin if a then set b = case when 1 then 2 end; end if; end",
            "select delimiter\nfrom t",
        ],
    ],
    [
        "sqlite",
        ".mode box\n# x;\ncreate trigger t after insert on a begin delete from b; end;\nselect [a;b], `c;`, 'it''s;';\nselect 1\ngo",
        [".mode(box)", "create trigger t after insert on a begin delete from b; end", "select [a;b], `c;`, 'it''s;'", "select 1"],
    ],
])("%s: %j", (engine, text, expected) => {
    expect(piecesOf(text, engine).map((piece) => told(text, piece))).toEqual(expected);
});

const engines = ["mssql", "oracle", "pgsql", "mysql", "sqlite"] as const;
/**
 * SQLite borrows the MySQL scripts, but the reader still splits them by SQLite's rules.
 */
const folders: Record<EngineId, string> = { mssql: "tsql", oracle: "plsql", pgsql: "plpgsql", mysql: "mysql", sqlite: "mysql" };
/**
 * Marks that open, close or end something, often only half of a pair, so that one edit can change
 * how all later text is read. The bar separates them and can't be a part itself. The bar at the
 * end adds an empty part, which makes an edit a mere deletion.
 */
const parts =
    `x|;|'|''|"|\n|/|\n/\n|(|)|\nGO\n|\nGO 2|[|]|/*|*/|BEGIN |END |END;|CASE |$$|$a$|--|-- |#|\\g|\\echo |\\|\nDELIMITER //\n|\nDELIMITER ;\n|//|;\ncreate procedure p |
|create type |create rule |begin |\n\\.\n|copy t from stdin;\n|q'[|]'|E'|\n:r x\n|\n:setvar |set define off\n|set define on\n|exec p|-\n| |\t|;\n|.|\n.\n|\nuse x|select 1|`.split(
        "|",
    );

test.each(engines)("after any change, %s is split as if it were read from the start", (engine) => {
    const folder = join(import.meta.dirname, "../../grammars", folders[engine], "scripts");
    const random = randomNumbers(7);
    const scripts = readdirSync(folder).map((file) => readFileSync(join(folder, file), "utf8"));
    let cuts = 0;
    for (let run = 0; run < 300; run++) {
        // Takes the scripts in turn, and starts over after the last one.
        const script = scripts[run % scripts.length]!;
        const from = random(script.length);
        // The excerpt may begin in the middle of a string or a comment.
        const reader = new ScriptReader(script.slice(from, from + random(4000)), engine);
        // The same reader takes all 40 edits, so a mistake in what it keeps can also show up
        // later.
        for (let change = 0; change < 40; change++) {
            const before = reader.text;
            const start = random(before.length + 1);
            // About two of three edits only insert. The others also replace up to 59 characters,
            // cut off at the end of the text.
            const end = Math.min(before.length, start + (random(3) === 0 ? random(60) : 0));
            const text = parts[random(parts.length)]!;
            reader.change({ start, end, text });
            const expected = piecesOf(reader.text, engine);
            cuts += expected.length;
            // Comparing strings first avoids 12,000 calls of `expect` for each engine. If they
            // differ, `toEqual` decides, and the message holds what is needed to repeat the edit.
            if (JSON.stringify(reader.pieces) !== JSON.stringify(expected)) {
                expect(reader.pieces, JSON.stringify({ before, start, end, text })).toEqual(expected);
            }
        }
    }
    // Guards against a test that passes because hardly anything was split: 12,000 edits must give
    // more than 20,000 pieces, or over 1.6 on average.
    expect(cuts).toBeGreaterThan(20_000);
});
