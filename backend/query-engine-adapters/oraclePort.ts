import type { Cell, ResultColumn } from "../sessions/engineSession.ts";

/** Rows that stay on the server until they are requested. */
export interface OracleRows {
    columns: ResultColumn[];
    /** Returns an empty list at the end. */
    next(count: number): Promise<Cell[][]>;
    /** Returns how many rows were read of each cursor in a cell, if one of them had more. */
    innerLimit?(): number | undefined;
    close(): Promise<void>;
}

export interface OracleAnswer {
    /** The rows of a query, or the results that a program returned with DBMS_SQL.RETURN_RESULT. */
    results: OracleRows[];
    changed: number;
    /** Whether the server has stored a program that doesn't compile. */
    isFaulty: boolean;
}

/** An error as the driver reports it. */
export interface OracleFailure extends Error {
    /** "ORA-00942"; the driver's own codes begin with "NJS". */
    code?: string;
    /** The position in the statement, in bytes of UTF-8 from 0; also 0 if there is none. */
    offset?: number;
}

export type OracleValue = string | number | bigint | Uint8Array | null;

/** The parts of the Oracle driver that a session uses. */
export interface OraclePort {
    version: string;
    /** The server's number for the session. */
    number: string;
    /** The code page of texts in the database's own character set. Undefined if it has every letter. */
    codePage?: string;
    execute(text: string, parameters?: (string | number | null)[]): Promise<OracleAnswer>;
    /** Executes a statement for each row of values, and returns the errors of those that fail. All other rows are processed. */
    executeMany(text: string, rows: readonly OracleValue[][]): Promise<{ row: number; failure: OracleFailure }[]>;
    /** Executes a statement for each row of values, which have the meaning of literals. Returns the numbers of rows that each one has changed. */
    changeRows(text: string, rows: readonly OracleValue[][]): Promise<number[]>;
    /** Returns what programs have written with DBMS_OUTPUT since the last call. */
    readOutput(): Promise<string[]>;
    inTransaction(): boolean;
    schema(): string | undefined;
    ping(): Promise<void>;
    /** Makes the running call fail with ORA-01013. */
    interrupt(): Promise<void>;
    close(): Promise<void>;
}
