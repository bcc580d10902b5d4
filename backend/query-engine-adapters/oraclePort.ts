import type { Cell, ResultColumn } from "../sessions/engineSession.ts";

/** Rows that wait at the server until they are asked for. */
export interface OracleRows {
    columns: ResultColumn[];
    /** None are the end. */
    next(count: number): Promise<Cell[][]>;
    /** How many rows were taken of each query inside of a row, if one of them had more. */
    innerLimit?(): number | undefined;
    close(): Promise<void>;
}

export interface OracleAnswer {
    /** A query's rows, or what a program returned by DBMS_SQL.RETURN_RESULT. */
    results: OracleRows[];
    changed: number;
    /** The server has stored a program that doesn't compile. */
    isFaulty: boolean;
}

/** An error as the driver gives it. */
export interface OracleFailure extends Error {
    /** "ORA-00942"; the driver's own begin with "NJS". */
    code?: string;
    /** Where in the statement, in bytes of UTF-8 from 0; also 0 where there is no place. */
    offset?: number;
}

export type OracleValue = string | Uint8Array | null;

/** All that a session asks of Oracle's client. */
export interface OraclePort {
    version: string;
    /** The server's number of the session. */
    number: string;
    execute(text: string, parameters?: (string | number | null)[]): Promise<OracleAnswer>;
    /** Executes a statement for each row of values, and answers what is said of those that fail. All others are done. */
    executeMany(text: string, rows: readonly OracleValue[][]): Promise<{ row: number; failure: OracleFailure }[]>;
    /** What programs have written by DBMS_OUTPUT since the last time. */
    readOutput(): Promise<string[]>;
    inTransaction(): boolean;
    schema(): string | undefined;
    ping(): Promise<void>;
    /** What runs now then fails with ORA-01013. */
    interrupt(): Promise<void>;
    close(): Promise<void>;
}
