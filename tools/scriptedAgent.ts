// A SQL Server Agent for tests: rows as the server documents them, behind the scripted SQL Server.
import { agentQueries } from "../backend/job-scheduler/mssql/agentQueries.ts";
import type { AgentQuestion } from "../backend/job-scheduler/mssql/agentRows.ts";
import { nvarchar, say, startScriptedSqlServer, types, type ScriptedSqlServer } from "./scriptedSqlServer.ts";

export type AgentRows = Partial<Record<string, string | number | null>>[];
type Answer = AgentRows | number;

export interface AgentScript {
    /** For each question its rows, or the number of the error that refuses it. A function gets the values of the parameters. */
    tables: Partial<Record<keyof typeof agentQueries, Answer | ((...values: string[]) => Answer)>>;
    /** What the procedures answer that stand in for tables. */
    procedures?: AgentScript["tables"];
    /** Gets each call that changes something, and the ends of transactions; an answer refuses the call. */
    called?: (call: string, values: string[]) => number | undefined;
}

/** The values of a statement with parameters, the first of which is the statement itself. A plain one comes as it is. */
function valuesIn(request: string): string[] {
    if (!request.startsWith("\uffff")) {
        return [request];
    }
    // A last odd byte is lost on the way; it is the highest one of a small number.
    const bytes = Buffer.concat([Buffer.from(request, "utf16le"), Buffer.alloc(1)]);
    const values: string[] = [];
    let at = 6;
    const take = (size: number): Buffer => bytes.subarray(at, (at += size));
    while (at < bytes.length - 2) {
        take(take(1)[0]! * 2 + 1);
        if (take(1)[0] !== 0xe7) {
            take(1);
            values.push(String(take(take(1)[0]!).readBigInt64LE()));
        } else if (take(7).readUInt16LE() !== 0xffff) {
            values.push(take(take(2).readUInt16LE()).toString("utf16le"));
        } else {
            take(8);
            let text = "";
            for (let size = take(4).readUInt32LE(); size > 0; size = take(4).readUInt32LE()) {
                text += take(size).toString("utf16le");
            }
            values.push(text);
        }
    }
    // Behind the statement stand the types of its parameters.
    return values.filter((_, index) => index !== 1);
}

function rowsAnswer(rows: AgentRows): Buffer {
    const names = Object.keys(rows[0] ?? { nothing: null });
    return Buffer.concat([
        say.columns(...names.map((name): [string, Buffer] => [name, types.nvarchar])),
        ...rows.map((row) => say.row(...names.map((name) => nvarchar(row[name] === null ? null : String(row[name]))))),
        say.done({ rows: rows.length, last: true }),
    ]);
}

const refusal = (code: number): Buffer =>
    Buffer.concat([say.message(code, 14, `Refused by ${code}.`), say.done({ last: true, failed: true })]);

/** Starts a server with an Agent. Transactions work, all else that it isn't told of gives no rows. */
export function startScriptedAgent({ tables, procedures = {}, called }: AgentScript): Promise<ScriptedSqlServer> {
    const questions = Object.entries<AgentQuestion>(agentQueries) as [keyof typeof agentQueries, AgentQuestion][];
    return startScriptedSqlServer((request) => {
        const [statement = "", ...values] = valuesIn(request);
        if (statement.startsWith("BEGIN TRANSACTION")) {
            return Buffer.concat([say.transactionBegins(5), say.done({ last: true })]);
        }
        const [end] = /\b(?:COMMIT|ROLLBACK)(?= TRANSACTION)/.exec(statement) ?? [];
        if (end !== undefined) {
            called?.(end, []);
            return Buffer.concat([say.transactionEnds(end === "COMMIT" ? "commit" : "rollback"), say.done({ last: true })]);
        }
        if (statement.startsWith("DECLARE @returned")) {
            const code = called?.(/msdb\.dbo\.(.*?);/.exec(statement)![1]!, values);
            return code === undefined ? rowsAnswer([{ returned: 0 }]) : refusal(code);
        }
        const [name] = questions.find(([, { table, procedure }]) => table === statement || procedure === statement) ?? [];
        const answer = name && (agentQueries[name].table === statement ? tables : procedures)[name];
        const given = typeof answer === "function" ? answer(...values) : (answer ?? []);
        return typeof given === "number" ? refusal(given) : rowsAnswer(given);
    });
}
