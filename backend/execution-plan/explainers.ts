import type { EngineId } from "../../language/engines.ts";
import { firstWord } from "../query-engine-adapters/firstWord.ts";
import type { EngineSession, Message, Sink, Statement } from "../sessions/engineSession.ts";
import { askRows, givePlan, onlyValue, type Row } from "./askPlan.ts";
import { canBeTakenBack, changeIn, isOneStatement } from "./changes.ts";
import { committingTrigger, lastingTableIn } from "./lastingTables.ts";
import { estimateOraclePlan, runWithOraclePlan } from "./oraclePlan.ts";
import { NotTakenBack, runSurely, takingBack } from "./takeBack.ts";

/** Returns plans as results of the type "plan". The return value is whether the statement succeeded. */
type Explain = (session: EngineSession, statement: Statement, sink: Sink) => Promise<boolean>;

interface Explainer {
    /** Returns the estimated plan without running the statement. */
    estimate: Explain;
    /** Runs the statement and returns its actual plan. Some engines return that instead of the rows. */
    run?: Explain;
    /** The first words of statements that have a plan; all statements unless given. "" is a query in parentheses. */
    explained?: ReadonlySet<string>;
}

const words = (text: string): ReadonlySet<string> => new Set(["", ...text.split(" ")]);

const majorVersion = ({ server }: EngineSession): number => Number(/\d+/.exec(server)?.[0]);

const showplan: Explain = async (session, statement, sink) => {
    // While this setting is on, the server doesn't run any statements.
    const off = "SET SHOWPLAN_XML OFF";
    try {
        const isOn = await session.run({ text: "SET SHOWPLAN_XML ON" }, sink);
        return isOn && (await session.run(statement, sink));
    } finally {
        if (!(await runSurely(session, off))) {
            const text = `This session still returns plans instead of running statements. Run ${off}, or reconnect.`;
            sink.message({ severity: "error", text });
        }
    }
};

/** Before version 16, only a prepared statement has a plan without values. */
async function planWithoutValues(session: EngineSession, statement: Statement, sink: Sink, explain: string): Promise<boolean> {
    const numbers = [...statement.text.matchAll(/\$(\d+)/g)].map(([, number]) => Number(number));
    const values = Array.from({ length: Math.max(...numbers) }, () => "null").join(", ");
    let isPrepared = false;
    try {
        return await takingBack("pgsql", session, async () => {
            await session.run({ text: "set local plan_cache_mode to force_generic_plan" }, sink);
            isPrepared = (await askRows(session, statement, sink, { before: "prepare pelquin_plan as " })) !== undefined;
            const asked = { text: `${explain}execute pelquin_plan(${values})` };
            return isPrepared && givePlan(sink, onlyValue(await askRows(session, asked, sink)), statement.text);
        });
    } finally {
        if (isPrepared) {
            // A rollback keeps it.
            await runSurely(session, "deallocate pelquin_plan");
        }
    }
}

const pgsqlPlan =
    (isReal: boolean): Explain =>
    async (session, statement, sink) => {
        const version = majorVersion(session);
        // Statements from the server's statistics have $1 in place of the original values.
        const isGeneric = !isReal && statement.parameters === undefined && /\$\d/.test(statement.text);
        const options = [
            "verbose",
            version >= 12 && "settings",
            isReal && "analyze, buffers",
            isReal && version >= 13 && "wal",
            isGeneric && version >= 16 && "generic_plan",
            "format json",
        ];
        const before = `explain (${options.filter(Boolean).join(", ")}) `;
        if (isGeneric && version < 16) {
            return planWithoutValues(session, statement, sink, before);
        }
        // If parameters are sent, even an empty list, the server itself refuses more than one statement.
        const asked = isGeneric ? statement : { ...statement, parameters: statement.parameters ?? [] };
        return givePlan(sink, onlyValue(await askRows(session, asked, sink, { before })), statement.text);
    };

/** The note with the statement as rewritten by the server. */
const isRewriting = ({ code }: Message): boolean => code === "1003";

const mysqlPlan =
    (before: string): Explain =>
    async (session, statement, sink) =>
        givePlan(sink, onlyValue(await askRows(session, statement, sink, { before, isNoise: isRewriting })), statement.text);

/**
 * Since version 9, MySQL's JSON has no plan for an UPDATE or DELETE of a single table unless its older form is requested. There is no such
 * setting before.
 */
const estimateMysqlPlan: Explain = async (session, statement, sink) => {
    const ask = async () => onlyValue(await askRows(session, statement, sink, { before: "explain format=json ", isNoise: isRewriting }));
    let plan = await ask();
    if (plan?.includes("<not executable by iterator executor>")) {
        try {
            plan = (await runSurely(session, "set explain_json_format_version = 1")) ? await ask() : undefined;
        } finally {
            await runSurely(session, "set explain_json_format_version = 2");
        }
    }
    return givePlan(sink, plan, statement.text);
};

const readingWords = words("select with table values");

/** When asked to analyze a change, MySQL usually neither runs nor refuses it. */
const runInMysql: Explain = (session, statement, sink) => {
    if (session.server.startsWith("MariaDB")) {
        return mysqlPlan("analyze format=json ")(session, statement, sink);
    }
    const isOld = majorVersion(session) < 8;
    if (!isOld && readingWords.has(firstWord(statement.text)) && changeIn(statement.text, "mysql") === undefined) {
        return mysqlPlan("explain analyze ")(session, statement, sink);
    }
    const why = isOld ? "MySQL has no real plans before version 8" : "MySQL only has real plans for queries";
    sink.message({ severity: "info", text: `${why}, so this statement ran without one.` });
    return session.run(statement, sink);
};

/** Draws the plan in the same way as SQLite's shell. */
function drawn(rows: Row[], parent = "0", before = ""): string {
    const own = rows.filter((row) => row.parent === parent);
    return own
        .map(({ id, detail }, at) => {
            const isLast = at === own.length - 1;
            return `${before}${isLast ? "`--" : "|--"}${String(detail)}\n${drawn(rows, String(id), `${before}${isLast ? "   " : "|  "}`)}`;
        })
        .join("");
}

const explainers = {
    mssql: { estimate: showplan, run: (session, statement, sink) => session.run({ ...statement, withPlan: true }, sink) },
    mysql: {
        estimate: estimateMysqlPlan,
        run: runInMysql,
        explained: words("select with table values insert replace update delete"),
    },
    oracle: { estimate: estimateOraclePlan, run: runWithOraclePlan, explained: words("select with insert update delete merge") },
    pgsql: {
        estimate: pgsqlPlan(false),
        run: pgsqlPlan(true),
        explained: words("select with table values insert update delete merge execute"),
    },
    sqlite: {
        async estimate(session, statement, sink) {
            const rows = await askRows(session, statement, sink, { before: "explain query plan " });
            return givePlan(sink, rows && `QUERY PLAN\n${drawn(rows)}`, statement.text);
        },
    },
} satisfies Record<EngineId, Explainer>;

/**
 * Gets the estimated plan of a statement in the session that it belongs to. Leaves nothing behind there: no settings and no failed
 * transaction.
 */
export async function estimatePlan(engine: EngineId, session: EngineSession, statement: Statement, sink: Sink): Promise<boolean> {
    if (engine !== "mssql" && !isOneStatement(statement.text, engine)) {
        sink.message({ severity: "error", text: "Plans are only available for one statement at a time, so nothing was sent." });
        return false;
    }
    const estimate = (): Promise<boolean> => explainers[engine].estimate(session, statement, sink);
    // An error would abort an open transaction in PostgreSQL, and Oracle writes the plan into a table.
    const isWritten = engine === "oracle" || (engine === "pgsql" && session.transaction() !== "none");
    return isWritten ? takingBack(engine, session, estimate) : estimate();
}

/** Why a statement's changes could not be rolled back. */
async function whyLasting(engine: EngineId, session: EngineSession, { text }: Statement, sink: Sink): Promise<string | undefined> {
    if (!canBeTakenBack(text, engine)) {
        return "This statement's changes can't be rolled back, so it was not run.";
    }
    const trigger = engine === "mssql" ? await committingTrigger(session, sink) : undefined;
    if (trigger !== undefined) {
        return `The trigger ${trigger} in this database commits, so the changes might not be rolled back. The statement was not run.`;
    }
    const table = engine === "mysql" ? await lastingTableIn(session, text, sink) : undefined;
    return table && `The table ${table} doesn't support transactions, so changes to it can't be rolled back. The statement was not run.`;
}

/** Runs a statement and returns its plan if the engine has one. */
export async function runWithPlan(engine: EngineId, session: EngineSession, statement: Statement, sink: Sink): Promise<boolean> {
    const { run, explained } = explainers[engine] as Explainer;
    const hasPlan = run && (!explained || explained.has(firstWord(statement.text)));
    const work = (): Promise<boolean> => (hasPlan ? run(session, statement, sink) : session.run({ ...statement, withPlan: false }, sink));
    if (!statement.takenBack) {
        return work();
    }
    const why = await whyLasting(engine, session, statement, sink);
    if (why !== undefined) {
        sink.message({ severity: "error", text: why });
        return false;
    }
    try {
        const worked = await takingBack(engine, session, work);
        if (worked) {
            sink.message({ severity: "info", text: "The statement's changes have been rolled back." });
        }
        return worked;
    } catch (error) {
        if (error instanceof NotTakenBack) {
            sink.message({ severity: "error", text: error.message });
            return false;
        }
        throw error;
    }
}
