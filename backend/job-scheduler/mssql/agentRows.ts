import { StatementError, type BackendSession, type QueryAnswer } from "../../sessions/backendSession.ts";
import type { Statement } from "../../sessions/engineSession.ts";
import type { AgentRow } from "./agentFields.ts";

export type AskAgent = (question: AgentQuestion, ...parameters: string[]) => Promise<AgentRow[]>;

/** Only administrators may read the tables; the procedures serve everybody who has a role of the Agent's, and name their columns alike. */
export interface AgentQuestion {
    table: string;
    procedure?: string;
}

/** No right to a table or procedure; no way into `msdb` at all. */
const refusedRights = new Set(["229", "916"]);

export const isRefusedRight = (error: unknown): boolean => error instanceof StatementError && refusedRights.has(error.code ?? "");

/** A statement that takes longer (ms) waits for somebody's lock in msdb. */
const patience = 30_000;

/** Each statement has this time for itself: a job of many steps takes a distant server far longer. */
export async function queryAgent(session: BackendSession, statement: string | Statement): Promise<QueryAnswer> {
    const signal = AbortSignal.timeout(patience);
    try {
        return await session.query(statement, { signal });
    } catch (error) {
        throw signal.aborted ? new Error(`The server gave no answer within ${patience / 1000} s.`) : error;
    }
}

export function askIn(session: BackendSession): AskAgent {
    const rowsOf = async (statement: Statement): Promise<AgentRow[]> => {
        const [{ columns, rows } = { columns: [], rows: [] }] = (await queryAgent(session, statement)).results;
        return rows.map((row) => Object.fromEntries(columns.map(({ name }, at) => [name, String(row[at] ?? "")])));
    };
    return async ({ table, procedure }, ...parameters) => {
        const given = parameters.length > 0 && { parameters };
        try {
            return await rowsOf({ text: table, ...given });
        } catch (error) {
            if (procedure === undefined || !isRefusedRight(error)) {
                throw error;
            }
            return rowsOf({ text: procedure, ...given });
        }
    };
}

export const numberIn = (row: AgentRow, column: string): number => Number(row[column] ?? 0);

/** A moment as everybody here writes it: "2027-01-01T13:05:00". */
export const momentIn = (row: AgentRow, column: string): string | undefined => row[column]?.slice(0, 19).replace(" ", "T") || undefined;
