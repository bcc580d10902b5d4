import { wordsIn } from "../../language/reader/index.ts";
import type { EngineSession, Sink, Statement } from "../sessions/engineSession.ts";
import { askRows, givePlan, type Row } from "./askPlan.ts";
import { runSurely } from "./takeBack.ts";

const common =
    "id, parent_id, operation, options, object_owner, object_name, object_alias, cost, cardinality, bytes, cpu_cost, io_cost, temp_space, partition_start, partition_stop, access_predicates, filter_predicates, qblock_name";

/** The temporary table that everybody may use. Old schemas often have a PLAN_TABLE of their own, without some of the columns. */
const planTable = "sys.plan_table$";
const estimatedRows = `select ${common} from ${planTable} where statement_id = :1 order by id`;
const estimatedText = `select plan_table_output from table(dbms_xplan.display('${planTable.toUpperCase()}', :1, 'ALL'))`;

const realRows = `
    select ${common}, last_starts, last_output_rows, last_elapsed_time, last_cr_buffer_gets, last_disk_reads, last_memory_used, last_tempseg_size
    from v$sql_plan_statistics_all where sql_id = :1 and child_number = :2 order by id`;
const realText = "select plan_table_output from table(dbms_xplan.display_cursor(:1, :2, 'ALLSTATS LAST'))";
const levelNow = "select value from v$parameter where name = 'statistics_level'";
const lastRun = "select sql_id, child_number from v$sql where sql_text like :1 order by last_active_time desc";

/** Errors of our own queries would mark places in the user's statement. */
const isOptional = { isNoise: () => true };
const neededRights = "the right to read V$PARAMETER, V$SQL and V$SQL_PLAN_STATISTICS_ALL";

let plans = 0;

/** The server has no format that contains everything, so the rows and the text are combined. */
const planOf = (rows: Row[], text: Row[] | undefined): string | undefined =>
    rows.length === 0
        ? undefined
        : JSON.stringify({ plan_table: rows, text: text?.map((row) => Object.values(row)[0] ?? "").join("\n") }, undefined, 1);

/** Gives each bind variable of a statement a NULL, since an estimate doesn't depend on the values. Other places in the text stay the same. */
function withoutValues(text: string): Statement {
    const names: string[] = [];
    let written = "";
    let end = 0;
    let last = "";
    for (const { key, kind, start } of wordsIn(text, "oracle")) {
        // After a string, the sign belongs to a JSON object.
        const name =
            key === ":" && last !== "string" ? /^:(\w[\w$#]*)/.exec(text.slice(start, start + 130))?.[1]?.toUpperCase() : undefined;
        last = kind;
        if (name !== undefined) {
            const known = names.indexOf(name);
            const number = known < 0 ? names.push(name) : known + 1;
            written += text.slice(end, start) + `:${number}`.padEnd(name.length + 1);
            end = start + name.length + 1;
        }
    }
    return names.length === 0 ? { text } : { text: written + text.slice(end), parameters: names.map(() => null) };
}

/** The plan's rows are in a table of the session until they are rolled back. */
export async function estimateOraclePlan(session: EngineSession, { text }: Statement, sink: Sink): Promise<boolean> {
    const id = `pelquin${++plans}`;
    const before = `explain plan set statement_id = '${id}' into ${planTable} for `;
    const explained = await askRows(session, withoutValues(text), sink, { before });
    const rows = explained && (await askRows(session, { text: estimatedRows, parameters: [id] }, sink));
    return (
        rows !== undefined
        && givePlan(sink, planOf(rows, await askRows(session, { text: estimatedText, parameters: [id] }, sink, isOptional)), text)
    );
}

/**
 * The server only counts rows and times at its highest level of statistics. A comment at the start distinguishes the statement from all
 * others.
 */
export async function runWithOraclePlan(session: EngineSession, statement: Statement, sink: Sink): Promise<boolean> {
    const level = (await askRows(session, { text: levelNow }, sink, isOptional))?.[0]?.value;
    if (typeof level !== "string") {
        sink.message({ severity: "error", text: `Without ${neededRights} there is no actual plan. The statement was not run.` });
        return false;
    }
    const mark = `/* plan ${Date.now().toString(36)}${++plans} */ `;
    let worked = false;
    try {
        worked =
            (await runSurely(session, "alter session set statistics_level = all"))
            && (await session.run(
                { ...statement, text: mark + statement.text },
                {
                    ...sink,
                    message: ({ place, ...message }) =>
                        sink.message({
                            ...message,
                            ...(place && { place: { from: place.from - mark.length, to: place.to - mark.length } }),
                        }),
                },
            ));
    } finally {
        await runSurely(session, `alter session set statistics_level = ${level}`);
    }
    const found = worked ? await askRows(session, { text: lastRun, parameters: [`${mark}%`] }, sink, isOptional) : [];
    const [run] = found ?? [];
    const parameters = run ? [String(run.sql_id), Number(run.child_number)] : [];
    const rows = run && (await askRows(session, { text: realRows, parameters }, sink, isOptional));
    if (!found || (run && !rows)) {
        sink.message({ severity: "warning", text: `Without ${neededRights} there is no actual plan.` });
    }
    if (rows) {
        givePlan(sink, planOf(rows, await askRows(session, { text: realText, parameters }, sink, isOptional)), statement.text);
    }
    return worked;
}
