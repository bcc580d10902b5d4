import { StatementError, type BackendSession, type QueryAnswer } from "../../sessions/backendSession.ts";
import type { Statement } from "../../sessions/engineSession.ts";
import type { AgentRow } from "./agentFields.ts";

export type AskAgent = (question: AgentQuestion, ...parameters: string[]) => Promise<AgentRow[]>;

/**
 * Only administrators may read the tables. The procedures work for everyone with one of the Agent's roles, and their columns have the same
 * names.
 */
export interface AgentQuestion {
    table: string;
    procedure?: string;
}

/** No right to a table or procedure, or no access to `msdb` at all. */
const refusedRights = new Set(["229", "916"]);

export const isRefusedRight = (error: unknown): boolean => error instanceof StatementError && refusedRights.has(error.code ?? "");

/** A statement that takes longer (ms) is waiting for someone's lock in msdb. */
const patience = 30_000;

/** The time limit applies to each statement: a job with many steps takes far longer on a distant server. */
export async function queryAgent(session: BackendSession, statement: string | Statement): Promise<QueryAnswer> {
    const signal = AbortSignal.timeout(patience);
    try {
        return await session.query(statement, { signal });
    } catch (error) {
        throw signal.aborted ? new Error(`The server didn't answer within ${patience / 1000} s.`) : error;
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

/** A moment in the usual format: "2027-01-01T13:05:00". */
export const momentIn = (row: AgentRow, column: string): string | undefined => row[column]?.slice(0, 19).replace(" ", "T") || undefined;
