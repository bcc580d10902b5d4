// A SQL Server Agent for tests: the scripted SQL Server with rows as documented.
import { agentQueries } from "../backend/job-scheduler/mssql/agentQueries.ts";
import type { AgentQuestion } from "../backend/job-scheduler/mssql/agentRows.ts";
import { nvarchar, say, startScriptedSqlServer, types, type ScriptedSqlServer } from "./scriptedSqlServer.ts";

export type AgentRows = Partial<Record<string, string | number | null>>[];
type Answer = AgentRows | number;

export interface AgentScript {
    /** The rows for each query, or the number of the error that refuses it. A function receives the values of the parameters. */
    tables: Partial<Record<keyof typeof agentQueries, Answer | ((...values: string[]) => Answer)>>;
    /** The results of the procedures that can replace tables. */
    procedures?: AgentScript["tables"];
    /** Receives each call that changes something, and the ends of transactions. A returned number refuses the call with that error. */
    called?: (call: string, values: string[]) => number | undefined;
}

/** The values of a statement with parameters, the first being the statement itself. A plain statement is returned unchanged. */
function valuesIn(request: string): string[] {
    if (!request.startsWith("\uffff")) {
        return [request];
    }
    // An odd last byte gets lost on the way. It is the highest byte of a small number, so it is 0.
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
    // The second value is the list of the parameters' types.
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

/** Starts a server with an Agent. Transactions work, and any unknown statement returns no rows. */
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
