/*
 * Checks which names are found in SQL texts of several engines, without a database. Each case
 * lists the uses that must be found. Others are allowed, because the caller later drops names that
 * match no object, but a few that would be plainly wrong are ruled out by a pattern.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { usesIn } from "./usesIn.ts";

/**
 * The texts collect awkward forms: quoted names, comments, hints, aliases and nested bodies. In
 * `DELETE o FROM Shop..Gone AS o`, the alias must be replaced by the table, giving "Changes
 * Shop..Gone". In `insert into log select * from lines log`, it must not, since `log` is a table
 * there.
 */
const cases: [engine: EngineId, text: string, uses: string[]][] = [
    [
        "mssql",
        `CREATE PROCEDURE dbo.Close AS
        -- FROM nowhere
        INSERT INTO [dbo].[Odd ]]name] SELECT a.Id, 'FROM text' FROM Orders a, dbo.Lines AS l JOIN #t ON l.Total > dbo.Rate(5)
        WHERE a.Total IN (SELECT Total FROM Old, Older) AND a.x = 1
        ORDER BY a.x, Later;
        INSERT Notes (Id) SELECT Id FROM Slow (NOLOCK), Slower WITH (NOLOCK); EXEC @result = Again @id = 5;
        DELETE o FROM Shop..Gone AS o;
        EXEC dbo.Next; UPDATE TOP (5) Orders SET n = NEXT VALUE FOR dbo.Numbers;`,
        [
            "Changes dbo.Odd ]name",
            "Reads Orders",
            "Reads dbo.Lines",
            "Calls dbo.Rate",
            "Reads Old",
            "Reads Older",
            "Changes Notes",
            "Reads Slow",
            "Reads Slower",
            "Calls Again",
            "Changes Shop..Gone",
            "Calls dbo.Next",
            "Changes Orders",
            "Uses dbo.Numbers",
        ],
    ],
    [
        "pgsql",
        `begin perform nextval('app.free'); merge into only totals using app.daily d on true when matched then delete;
        return query select * from generate_series(1, 5) s, lateral app.rows(s) join app.U&"d!00e4y" uescape '!' using (id); end`,
        ["Uses app.free", "Changes totals", "Reads app.daily", "Calls generate_series", "Calls app.rows", "Reads app.däy"],
    ],
    ["mssql", "CREATE SYNONYM [dbo].[Clients] FOR [Shop].[dbo].[Customers]", ["Reads Shop.dbo.Customers"]],
    ["pgsql", "begin execute $q$select top ($q$ || 5 || ') * from a'; perform b(); end", ["Calls b"]],
    ["oracle", "BEGIN SELECT numbers.NEXTVAL INTO :new.id FROM dual; pack.run(1); END;", ["Uses numbers", "Reads dual", "Calls pack.run"]],
    ["sqlite", "create trigger t after insert on a begin select * from parts join lines on 1; end", ["Reads parts", "Reads lines"]],
    ["pgsql", "begin insert into log select * from lines log; end", ["Changes log", "Reads lines"]],
    ["mysql", "begin delete from `a b`.`c`; replace into d values (1); call e(); end", ["Changes a b.c", "Changes d", "Calls e"]],
];

test.each(cases)("%s: names that a text reads, changes and calls", (engine, text, uses) => {
    // An empty schema stays in the path as an empty part, so joining gives `Shop..Gone` with both
    // dots.
    const found = usesIn(text, engine).map(({ does, path }) => `${does} ${path.join(".")}`);
    // Comparing the missing uses with an empty list makes a failure show exactly what wasn't
    // found.
    expect(uses.filter((use) => !found.includes(use))).toEqual([]);
    // Names that match no object, such as columns and variables, aren't reported as sources.
    expect(found.filter((use) => /Later|nowhere|text|Total$|Id$|^Changes lines/.test(use))).toEqual([]);
});
