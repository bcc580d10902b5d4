/*
 * Checks the plan readers against plans that running databases return, and then against fixed
 * texts. The servers are looked up first, because the table of engines and the skipping of tests
 * depend on them. Within a test, `openShop` gives a fresh session with filled temporary tables,
 * `plansOf` explains a statement there and reads the answer, and the plan is compared through
 * `outline`, `sharesOf` and `finding`. Expected row counts follow from the formulas that fill the
 * tables, so changing those formulas changes numbers in several tests. The tests after the engine
 * block need no database.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, describe, expect, test } from "vitest";
import { estimatePlan, runWithPlan } from "../../backend/execution-plan/explainers.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { openMysqlSession } from "../../backend/query-engine-adapters/mysqlSession.ts";
import { openPgsqlSession } from "../../backend/query-engine-adapters/pgsqlSession.ts";
import { openSqliteSession } from "../../backend/query-engine-adapters/sqliteSession.ts";
import type { EngineSession, Message, OpenSession } from "../../backend/sessions/engineSession.ts";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { recordRun } from "../../tools/recordRun.ts";
import { finding } from "./findings.ts";
import { looksLikePlan } from "./looksLikePlan.ts";
import { titleOf } from "./operatorKinds.ts";
import { mostOperators, type Operator, type StatementPlan } from "./plan.ts";
import { readPlan } from "./readPlan.ts";
import { readWritten } from "./readWritten.ts";

/**
 * The random ending of the name keeps test runs on the same machine apart.
 */
const folder = mkdtempSync(join(tmpdir(), "pelquin-plans-"));
// The folder still contains the SQLite file at the end, so it can't be removed without
// `recursive`.
afterAll(() => rmSync(folder, { recursive: true }));

/** "Sort(Read whole table orders)": the operators with the tables that they work on. */
const outline = (operator: Operator): string => {
    const { kind, on, inputs } = operator;
    // For other kinds `on` is left out, so a join or a sort appears by its title alone.
    const isTable = kind?.startsWith("whole") || kind === "byIndex" || kind === "fetch" || kind === "update";
    const below = inputs.map(outline).join(", ");
    // Inputs are outlined recursively. A leaf has an empty `below`, which also drops the
    // parentheses: a sort above a full read gives "Sort(Read whole table orders)", not "Sort(Read
    // whole table orders())".
    return `${titleOf(operator)}${isTable ? ` ${on}` : ""}${below && `(${below})`}`;
};

/**
 * Reading orders through an index doesn't count, because tests use this to find the operator that
 * goes through the entire table.
 */
const isOrders = ({ on, kind }: Operator): boolean => on === "orders" && kind === "wholeTable";

/**
 * An operator without a share counts as 0. If the shares divide the whole time or cost without
 * gaps or overlaps, the sum is about 1.
 */
const sharesOf = ({ operators }: StatementPlan): number => operators.reduce((sum, { share = 0 }) => sum + share, 0);

/**
 * Awaited at the top level, because `describe.each` and `test.runIf` need to know while tests are
 * being collected which servers exist.
 */
const postgresql = await databaseServer("postgresql");
const mariadb = await databaseServer("mariadb");
const sqliteFile = join(folder, "shop.db");
// Opening and closing leaves a database without tables. The tests create only temporary tables in
// it, so one file serves several sessions without one seeing another's rows.
new DatabaseSync(sqliteFile).close();

/**
 * An engine whose server wasn't found has `undefined` as its connection, and its tests are
 * skipped. The last entry is a query for the numbers 1 to 20,000 in a column `n`, which `openShop`
 * uses as a subquery. In MySQL, the 19,999 repetitions of "0," and the final 0 make an array of
 * 20,000 elements, and the ordinality column counts them.
 */
const engines: [SavedConnection["engine"], OpenSession, Partial<SavedConnection> | undefined, numbers: string][] = [
    [
        "pgsql",
        openPgsqlSession,
        postgresql && { port: postgresql.port, user: "postgres" },
        "select n from generate_series(1, 20000) numbers(n)",
    ],
    [
        "mysql",
        openMysqlSession,
        mariadb && { port: mariadb.port, user: "root", database: "test" },
        "select n from json_table(concat('[', repeat('0,', 19999), '0]'), '$[*]' columns (n for ordinality)) numbers",
    ],
    [
        "sqlite",
        openSqliteSession,
        { file: sqliteFile },
        "with recursive numbers(n) as (select 1 union all select n + 1 from numbers where n < 20000) select n from numbers",
    ],
];

/**
 * Each part forces an operator that the tests look for. Neither `customer` nor `amount` has an
 * index, so orders has to be read in full. Sorting by the count can't be saved by grouping in
 * order of place, so a sort remains at the top.
 */
const query =
    "select place, count(*) from orders join customers on customers.id = customer where amount > 90 group by place order by 2 desc";

describe.each(engines)("plans of %s", (engine, open, connection, numbers) => {
    // SQLite needs no server, so its tests run everywhere.
    const isThere = connection !== undefined;

    // Each call makes 500 customers in 7 places (n % 7) and 20,000 orders. With 1 + n % 500, each
    // customer has 40 orders, and with n % 100, each amount from 0 to 99 occurs 200 times. The
    // statistics are brought up to date last, once the rows are there, so that the estimates rest
    // on them.
    async function openShop(): Promise<EngineSession> {
        // `connection` is spread last, so its port, user or file is added to the common values and
        // would win over them.
        const saved: SavedConnection = { id: "shop", engine, name: "Shop", host: "127.0.0.1", tls: "off", ...connection };
        const session = await open({ connection: saved, secrets: {} }, (why) => expect.fail(why));
        // Temporary tables are only known to their own session.
        for (const text of [
            "create temporary table customers(id int primary key, place int)",
            "create temporary table orders(id int primary key, customer int, amount int)",
            `insert into customers select n, n % 7 from (${numbers}) numbered where n <= 500`,
            `insert into orders select n, 1 + n % 500, n % 100 from (${numbers}) numbered`,
            engine === "mysql" ? "analyze table customers, orders" : "analyze",
            // A broken view elsewhere on the server has nothing to do with any plan.
            ...(engine === "mysql"
                ? ["create table gone(a int)", "create or replace view broken as select a from gone", "drop table gone"]
                : []),
        ]) {
            // The statement is passed as the message too, so a failure names the one that didn't
            // work.
            expect(await recordRun(session, text), text).toMatchObject({ worked: true });
        }
        return session;
    }

    // `explain` is either `estimatePlan` or `runWithPlan`. The results it reports are collected as
    // texts, and messages are kept apart, so a test can check that a failing statement gives a
    // message and no plan. With `takenBack`, the statement's changes are to be rolled back after
    // the run.
    async function plansOf(explain: typeof estimatePlan, session: EngineSession, text: string, takenBack = false) {
        const texts: string[] = [];
        const messages: Message[] = [];
        await explain(
            engine,
            session,
            { text, takenBack },
            {
                result: ([column]) => ({
                    add([plan]) {
                        // Checked for each row, so an ordinary result that arrives in place of a
                        // plan fails here rather than in the reader.
                        expect(column).toMatchObject({ type: "plan" });
                        texts.push(String(plan));
                        return undefined;
                    },
                    end() {},
                }),
                message: (message) => messages.push(message),
                changed() {},
            },
        );
        // Also holds for an empty list, which is what a statement that fails leaves behind.
        expect(texts.every(looksLikePlan)).toBe(true);
        // One text can describe several statements, hence `flatMap`.
        return { plans: texts.flatMap(readPlan), messages };
    }

    test.runIf(isThere)("an estimated plan names the session's tables and the operations on them; nothing is run", async () => {
        const session = await openShop();
        const { plans, messages } = await plansOf(estimatePlan, session, query);
        expect(messages).toEqual([]);
        const [plan] = plans;
        expect(plans).toHaveLength(1);
        // Engines group in different ways, so either title is accepted below the sort.
        expect(outline(plan!.root)).toMatch(/Sort.*Group|Sort.*Keep rows/);
        // Orders has to be inside the join's parentheses, as one of its inputs, at whatever depth.
        expect(outline(plan!.root)).toMatch(/join\(.*Read whole table orders/);
        expect(plan!.isReal).toBe(false);
        // SQLite's plan has no costs, so its sentence names the full read without a percentage,
        // and there are no shares to add up.
        if (engine === "sqlite") {
            expect(finding(plan!).sentence).toBe("orders is read in full.");
        } else {
            // The shares come from costs here, and those of all operators together have to make up
            // the whole.
            expect(sharesOf(plan!)).toBeCloseTo(1);
            expect(finding(plan!).sentence).toMatch(
                /%.* by reading|% of the expected cost goes into reading (?:all of orders|customers by index)\./,
            );
        }

        const [deleting] = (await plansOf(estimatePlan, session, "delete from orders")).plans;
        // SQLite's plan of this statement is empty.
        expect(outline(deleting!.root)).toContain(engine === "sqlite" ? "" : "orders");
        // With two statements, a server that explained only the first would run the second. The
        // count that follows would then be 0 instead of 20,000.
        await plansOf(estimatePlan, session, "select 1; delete from orders");
        expect((await recordRun(session, "select count(*) from orders")).told).toMatchObject([{ rows: [["20000"]] }]);
        await session.close();
    });

    test.runIf(isThere)("an error is reported with its position, and an open transaction stays open", async () => {
        const session = await openShop();
        await recordRun(session, "begin");
        // Leaves 19,999 rows that only this open transaction sees, so the count at the end tells
        // whether it was rolled back in between.
        await recordRun(session, "delete from orders where id = 1");
        const { plans, messages } = await plansOf(estimatePlan, session, "select * frm orders");
        expect(plans).toEqual([]);
        // Positions count from 0: "select", a space, the star and another space take 0 to 8, so
        // "frm" starts at 9.
        expect(messages).toMatchObject([{ severity: "error", place: { from: 9 } }]);
        // In PostgreSQL, an error inside a transaction normally aborts it, and further queries are
        // rejected until a rollback. Being "open" and still answering the count shows that the
        // failed explanation didn't have this effect.
        expect(session.transaction()).toBe("open");
        expect((await recordRun(session, "select count(*) from orders")).told).toMatchObject([{ rows: [["19999"]] }]);
        await session.close();
    });

    test.runIf(isThere && engine !== "sqlite")("a real plan has rows and times; its statement's changes can be rolled back", async () => {
        const session = await openShop();
        const { plans } = await plansOf(runWithPlan, session, query);
        const [plan] = plans;
        expect(plan).toMatchObject({ isReal: true, measure: "time" });
        // On a busy machine, the server may pause between two operators. Then the query is measured again.
        await expect.poll(async () => Math.abs(1 - sharesOf((await plansOf(runWithPlan, session, query)).plans[0]!))).toBeLessThan(0.2);
        // Of a hundred different amounts, the query selects 91 to 99. In MySQL, filtering is an operator of its own.
        const selecting = plan!.operators.find(engine === "mysql" && onMysql ? ({ inputs }) => inputs.some(isOrders) : isOrders);
        // Each amount occurs 200 times in 20,000 orders, so 9 amounts make 9 × 200 = 1,800 rows.
        expect(selecting).toMatchObject({ rows: 1800, runs: 1 });

        // Customer 3 has the orders with n % 500 = 2, such as 2, 502 and 1002. Their amount is 2,
        // so none of these 40 is among the 200 orders that already have amount 0.
        const update = "update orders set amount = 0 where customer = 3";
        const zeros = async (): Promise<unknown> => (await recordRun(session, "select count(*) from orders where amount = 0")).told;
        // Taking back has to work both when it needs a transaction of its own and when the user's
        // transaction is already open. In the second case, only the statement may be undone.
        for (const within of ["none", "open"]) {
            if (within === "open") {
                await recordRun(session, "begin");
            }
            const updating = await plansOf(runWithPlan, session, update, true);
            if (engine === "mysql" && onMysql) {
                expect(updating.messages[0]!.text).toContain("MySQL only has real plans for queries");
            } else {
                expect(outline(updating.plans[0]!.root)).toContain("Update orders(");
            }
            // The state has to be the same as before the run: no transaction left over in the
            // first round, and the user's transaction not ended in the second.
            expect(session.transaction()).toBe(within);
            // Still the 200 zeros from filling the table. 240 would mean that the update had
            // stayed.
            expect(await zeros()).toMatchObject([{ rows: [["200"]] }]);
        }
        // Without `takenBack` the same update stays: 200 + 40 = 240. It runs in the transaction
        // that the second round left open.
        await plansOf(runWithPlan, session, update);
        expect(await zeros()).toMatchObject([{ rows: [["240"]] }]);
        await session.close();
    });

    test.runIf(isThere && engine !== "sqlite")("changes that are run to be rolled back never stay, whatever the statement is", async () => {
        const session = await openShop();
        const statements =
            engine === "pgsql"
                ? [
                      "truncate orders",
                      "explain (analyze) delete from orders",
                      "copy (delete from orders returning *) to stdout",
                      "with gone as (delete from orders returning 1) select count(*) from gone",
                  ]
                : [
                      "truncate orders",
                      "analyze format=json delete from orders",
                      "delete from orders /*! limit 10 */",
                      "delete from taken_back.slips",
                      // The table's trigger writes to a table without transactions.
                      "insert into taken_back.bills values (1)",
                      "delete from mysql.help_relation",
                  ];
        const counts = ["select count(*) from orders"];
        if (engine === "mysql") {
            // Triggers can't belong to temporary tables in MySQL, so this needs a real database.
            // It outlives the session, which is why the first statement drops what an earlier run
            // left. Afterwards slips has one row and bills has none, so both a lost and an added
            // row would show.
            for (const text of [
                "drop database if exists taken_back",
                "create database taken_back",
                "create table taken_back.slips (n int) engine=myisam",
                "insert into taken_back.slips values (1)",
                "create table taken_back.bills (n int)",
                "create trigger taken_back.log after insert on taken_back.bills for each row insert into taken_back.slips values (new.n)",
            ]) {
                expect(await recordRun(session, text), text).toMatchObject({ worked: true });
            }
            // These tables are outside the session's temporary ones, so each needs its own count.
            counts.push(
                "select count(*) from taken_back.slips",
                "select count(*) from taken_back.bills",
                "select count(*) from mysql.help_relation",
            );
        }
        // The counts run one after another in the order of `counts`, so that two results can be
        // compared entry by entry.
        const rows = async (): Promise<unknown[]> => {
            const told: unknown[] = [];
            for (const text of counts) {
                told.push((await recordRun(session, text)).told);
            }
            return told;
        };
        // Taken once, before the first statement. Each later comparison is with this state, so a
        // change that stays fails at the statement that caused it, which the message names.
        const before = await rows();
        // The plain delete comes last, as the ordinary case after the special ones.
        for (const text of [...statements, "delete from orders"]) {
            await plansOf(runWithPlan, session, text, true);
            expect(await rows(), text).toEqual(before);
        }
        await session.close();
    });

    test.runIf(isThere && engine === "pgsql")("the time of triggers is shown, whether they run before a change or after it", async () => {
        const session = await openShop();
        // There are 100 lines for each of the 500 customers. Deleting those of customers 1 to 60
        // leaves 44,000 lines, none of which refers to these customers, so the foreign key later
        // allows deleting them. Its check still has to search the lines for each of the 60 rows,
        // which takes most of the time.
        for (const text of [
            "create temporary table lines(customer int references customers); insert into lines select 1 + n % 500 from generate_series(1, 50000) n",
            "delete from lines where customer <= 60",
            `create function pg_temp.dawdle() returns trigger language plpgsql as $$ begin perform pg_sleep(0.02); return new; end $$`,
            "create trigger slowly before update on customers for each row execute function pg_temp.dawdle()",
        ]) {
            expect(await recordRun(session, text), text).toMatchObject({ worked: true });
        }
        // The foreign key is checked after the delete, while the other trigger runs before each
        // updated row. Customers 100 to 105 are 6 rows, so sleeping 0.02 s for each adds at least
        // 120 ms to the update.
        for (const [text, sentence] of [
            // There is no index for finding the lines that refer to the deleted rows.
            ["delete from customers where id <= 60", /^\d+ % of .* went into the foreign key lines_customer_fkey\.$/],
            ["update customers set place = 1 where id between 100 and 105", /^\d+ % of .* went into the trigger slowly\.$/],
        ] as const) {
            const [plan] = (await plansOf(runWithPlan, session, text, true)).plans;
            // "0 rows" would look as if nothing had been changed.
            expect(plan!.root.rows).toBeUndefined();
            expect(finding(plan!).sentence).toMatch(sentence);
            // The time of a trigger that runs before the change also lies within the time of the
            // update operator. If it were counted for both, the sum would come close to 2.
            expect(sharesOf(plan!)).toBeLessThan(1.1);
        }
        await session.close();
    });

    test.runIf(isThere && engine !== "sqlite")("cancelling stops the statement, and the session is as before", async () => {
        const session = await openShop();
        // Both would run far longer than the 300 ms until cancelling: the join has 20,000³ = 8
        // trillion combinations to count.
        const slow = engine === "pgsql" ? "select pg_sleep(60)" : "select count(*) from orders a, orders b, orders c";
        // Has to be set before `plansOf` is awaited, since that returns only when the statement
        // has ended.
        setTimeout(() => session.cancel(), 300);
        const { plans, messages } = await plansOf(runWithPlan, session, slow, true);
        expect(plans).toEqual([]);
        expect(messages).toMatchObject([{ severity: "error" }]);
        expect(session.transaction()).toBe("none");
        // Shows that the session can still be used and that its temporary tables are still there,
        // so cancelling didn't cost the connection.
        expect((await recordRun(session, "select count(*) from orders")).told).toMatchObject([{ rows: [["20000"]] }]);
        await session.close();
    });
});

// These servers aren't available here. The samples are based on the servers' documentation, so they test how plans are read, not the
// servers.

const sample = (name: string): string => readFileSync(join(import.meta.dirname, "samples", name), "utf8");

test("documented: SQL Server's plan with threads, a suggested index and a warning", () => {
    const [plan] = readPlan(sample("parallelScan.sqlplan"));
    expect(plan).toMatchObject({
        isReal: true,
        measure: "time",
        total: 96,
        text: "SELECT o.Id FROM dbo.Orders AS o WHERE o.CustomerId = 42",
    });
    expect(outline(plan!.root)).toBe("Exchange rows(Read whole table Orders)");
    expect(plan!.operators[1]).toMatchObject({ index: "PK_Orders", expectedRows: 40, rows: 3100, own: 93 });
    expect(plan!.operators[1]!.warnings).toEqual(["There are no statistics for CustomerId, so the server guessed."]);
    expect(plan!.wishes).toMatchObject([
        { table: "dbo.Orders", gain: 0.975, sql: "CREATE INDEX [IX_Orders_CustomerId]\n    ON [dbo].[Orders] ([CustomerId]);" },
    ]);
    // 93 ms of the operator's own time out of 96 ms is 96.9 %, rounded to 97.
    expect(finding(plan!)).toEqual({
        sentence: "97 % of 96 ms went into reading all of Orders.",
        more: "The server expected 40 rows from Orders, and 3,100 came.",
    });

    // The wait for CXPACKET is longer, 90 ms against 70, but belongs to the exchange between
    // threads. The sentence has to name the lock instead.
    const waits = '<WaitStats><Wait WaitType="CXPACKET" WaitTimeMs="90"/><Wait WaitType="LCK_M_S" WaitTimeMs="70"/></WaitStats>';
    const [blocked] = readPlan(sample("parallelScan.sqlplan").replace("<QueryTimeStats", `${waits}<QueryTimeStats`));
    expect(finding(blocked!).more).toBe("It waited 70 ms of 96 ms for a lock of another session (LCK_M_S).");
    // The time of called functions is an attribute of the same element, so it is added by
    // extending the tag's start. It takes precedence over the remark about 40 and 3,100 rows.
    const [calling] = readPlan(sample("parallelScan.sqlplan").replace("<QueryTimeStats", '<QueryTimeStats UdfElapsedTime="80"'));
    expect(finding(calling!).more).toBe("Functions that it calls took 80 ms of 96 ms.");
    // Without the `g` flag, only the first match goes, which is the root's. Its rows become
    // unknown rather than 0, and the plan still counts as real because the operator below has its
    // counters.
    const [counted] = readPlan(sample("parallelScan.sqlplan").replace(/<RunTimeInformation>.*<\/RunTimeInformation>/, ""));
    expect(counted).toMatchObject({ isReal: true, root: { rows: undefined, inputs: [{ rows: 3100 }] } });
    // Threads 1 and 2 now run the operator 50 times each, which makes 100 runs. The estimate of 40
    // rows is for one run, so 40 × 100 = 4,000 is what compares with the actual rows.
    const [looped] = readPlan(sample("parallelScan.sqlplan").replaceAll(/(Thread="[12]".*ActualExecutions=)"1"/g, '$1"50"'));
    expect(looped!.operators[1], "40 for each of 100 runs").toMatchObject({ runs: 100, expectedRows: 4000 });
});

test("documented: the formats of MySQL and Oracle, and PostgreSQL with its compiler", () => {
    // The percentages come from an operator's own time. Sorting fact took 193 of 253 ms, 76 %.
    // Times for each loop are multiplied: t4 took 1.5 ms × 4 = 6 of 8 ms, 75 %. Loops of parallel
    // workers aren't: part2 took 194 of 282 ms, 69 %. Oracle counts microseconds, and index E took
    // 31 of 61, 51 %. The block join adds unpacking and other time: 26.8 + 44.7 = 71.5 of 76.4 ms,
    // 94 %.
    const cases: [text: string, outline: string, sentence: string][] = [
        [
            `{"query_block":{"select_id":1,"r_loops":1,"r_total_time_ms":253,"nested_loop":[{"read_sorted_file":{"r_rows":300000,"filesort":{
              "sort_key":"fact.amount","r_loops":1,"r_total_time_ms":235,"r_output_rows":300000,"table":{"table_name":"fact","access_type":"ALL",
              "r_loops":1,"r_rows":300000,"r_table_time_ms":42,"r_other_time_ms":193,"r_filtered":100}}}}]}}`,
            "Sort(Read whole table fact)",
            "76 % of 253 ms went into sorting by fact.amount.",
        ],
        [
            // The process that gathers the rows doesn't read any itself. A partition that never ran isn't a surprise.
            `[{"Plan":{"Node Type":"Gather","Workers Planned":2,"Workers Launched":2,"Actual Loops":1,"Actual Total Time":282,"Actual Rows":10,
              "Plan Rows":10,"Plans":[{"Node Type":"Append","Actual Loops":2,"Actual Total Time":194,"Actual Rows":5,"Plan Rows":5,"Plans":[
              {"Node Type":"Seq Scan","Relation Name":"part1","Actual Loops":0,"Actual Total Time":0,"Actual Rows":0,"Plan Rows":3000},
              {"Node Type":"Seq Scan","Relation Name":"part2","Actual Loops":2,"Actual Total Time":194,"Actual Rows":5,"Plan Rows":5}]}]},
              "Settings":{"parallel_leader_participation":"off"},"Execution Time":282}]`,
            "Exchange rows(Combine rows(Read whole table part1, Read whole table part2))",
            "69 % of 282 ms went into reading all of part2.",
        ],
        [
            `{"query_block":{"select_id":1,"cost_info":{"query_cost":"3.67"},"table":{"table_name":"country","access_type":"range","key":"PRIMARY",
              "rows_examined_per_scan":17,"filtered":"100.00","cost_info":{"read_cost":"1.97","eval_cost":"1.70","prefix_cost":"3.67"}}}}`,
            "Read by index country",
            "100 % of the expected cost goes into reading country by index.",
        ],
        [
            `{"query":"select 1","query_plan":{"operation":"Filter: (country.\`Code\` like 'A%')","access_type":"filter","estimated_rows":17.0,
              "estimated_total_cost":3.67,"actual_rows":17.0,"actual_loops":1,"actual_last_row_ms":0.021,"inputs":[
              {"operation":"Table scan on country","table_name":"country","actual_rows":239,"actual_loops":1,"actual_last_row_ms":0.02}]}}`,
            "Filter(Read whole table country)",
            "95 % of 0.02 ms went into reading all of country.",
        ],
        [
            `-> Nested loop inner join  (cost=9.5 rows=4) (actual time=0.1..8 rows=4 loops=1)
    -> Filter: (t3.i > 8)  (cost=0.75 rows=1.67) (actual time=0.0484..1 rows=4 loops=1)
        -> Table scan on t3  (cost=0.75 rows=5) (actual time=0.0417..0.5 rows=5 loops=1)
    -> Single-row index lookup on t4 using PRIMARY (id=t3.i)  (cost=0.25 rows=1) (actual time=1..1.5 rows=1 loops=4)
`,
            "Nested loop join(Filter(Read whole table t3), Read by index t4)",
            "75 % of 8 ms went into reading t4 by index.",
        ],
        [
            `{"plan_table":[
              {"id":"0","parent_id":null,"operation":"SELECT STATEMENT","cost":"2","last_starts":"1","last_output_rows":"1","last_elapsed_time":"61"},
              {"id":"1","parent_id":"0","operation":"TABLE ACCESS","options":"BY INDEX ROWID","object_name":"EMPLOYEES","cost":"2","cardinality":"1",
               "last_starts":"1","last_output_rows":"1","last_elapsed_time":"57"},
              {"id":"2","parent_id":"1","operation":"INDEX","options":"UNIQUE SCAN","object_name":"EMP_PK","object_alias":"\\"E\\"@\\"SEL$1\\"","cost":"1",
               "cardinality":"1","last_starts":"1","last_output_rows":"1","last_elapsed_time":"31"}],"text":"Plan hash value: 1"}`,
            "Result(Fetch rows EMPLOYEES(Read by index E))",
            "51 % of 0.06 ms went into reading E by index.",
        ],
        [
            `{"query_block":{"select_id":1,"r_loops":1,"r_total_time_ms":76.4,"nested_loop":[
              {"table":{"table_name":"c","access_type":"range","key":"PRIMARY","r_loops":1,"rows":39,"r_rows":39,"r_table_time_ms":0.02,"r_other_time_ms":0.01}},
              {"block-nl-join":{"table":{"table_name":"o","access_type":"ALL","r_loops":1,"rows":49950,"r_rows":50000,"r_table_time_ms":4,"r_other_time_ms":0.9},
                "join_type":"BNL","attached_condition":"o.cust = c.id + 0","r_loops":39,"r_unpack_time_ms":26.8,"r_other_time_ms":44.7}}]}}`,
            "Nested loop join(Read by index c, Nested loop join(Read whole table o))",
            "94 % of 76 ms went into a nested loop join on o.cust = c.id + 0.",
        ],
        [
            `[{"Plan":{"Node Type":"Seq Scan","Relation Name":"sales","Plan Rows":1,"Actual Rows":1,"Actual Loops":1,"Actual Total Time":900},
              "Planning Time":1,"JIT":{"Functions":9,"Timing":{"Total":700}},"Execution Time":1000}]`,
            "Read whole table sales",
            "90 % of 1 s went into reading all of sales. Compiling it to machine code (jit) took 700 ms of 1 s.",
        ],
    ];
    for (const [text, expected, sentence] of cases) {
        const [plan] = readPlan(text);
        expect(outline(plan!.root)).toBe(expected);
        // A finding may have a second sentence in `more`. Empty parts are dropped before joining,
        // so a case without one needs no trailing space.
        expect(Object.values(finding(plan!)).filter(Boolean).join(" ")).toBe(sentence);
    }
});

/**
 * Makes `depth` sorts, one inside the other, around a single result: `nested(2)` has three
 * operators, three levels deep.
 */
const nested = (depth: number): string => `${'{"Node Type":"Sort","Plans":['.repeat(depth)}{"Node Type":"Result"}${"]}".repeat(depth)}`;

test("a table is shown by name instead of its alias if the statement contains the name", () => {
    const raw = "QUERY PLAN\n|--SCAN o\n`--SEARCH c USING INTEGER PRIMARY KEY (rowid=?)\n";
    // The expected names have three entries for two lines, because the heading becomes the root,
    // which has no table.
    const cases: [sql: string | undefined, on: (string | undefined)[]][] = [
        ["select * from shop.orders as o join customers c on c.id = o.customer", [undefined, "orders", "customers"]],
        // It is unclear which of the two tables the alias refers to.
        [
            "select * from orders o join customers c on c.id = o.customer where exists (select 1 from other o)",
            [undefined, "o", "customers"],
        ],
        [undefined, [undefined, "o", "c"]],
    ];
    for (const [sql, on] of cases) {
        const read = readWritten([{ raw, sql }]);
        // If the plan is refused, the expression is `false`, which doesn't equal the list, so the
        // test fails instead of skipping the check.
        expect("statements" in read && read.statements[0]!.operators.map((operator) => operator.on)).toEqual(on);
    }
});

test("texts that aren't plans, and plans that are too large, are refused with a reason", () => {
    // With the Append around them, there is exactly one operator more than allowed.
    const wide = `{"Node Type":"Append","Plans":[${Array(mostOperators).fill('{"Node Type":"Result"}').join()}]}`;
    const cases: [text: string, why: string][] = [
        ["select 1", "This isn't an execution plan that Pelquin can read"],
        ['{"a":1}', "This isn't an execution plan that Pelquin can read"],
        ['[{"Plan":{', "The plan looks like JSON, but isn't valid"],
        ["<ShowPlanXML><a></ShowPlanXML>", "Invalid XML at line 1"],
        [`[{"Plan":${nested(600)}}]`, "The plan's operators are nested more than 500 deep"],
        [`[{"Plan":${wide}}]`, "The plan has more than 5000 operators"],
    ];
    for (const [text, why] of cases) {
        expect(() => readPlan(text)).toThrow(why);
    }
});
