import type { Message } from "../sessions/engineSession.ts";

/** What SQL Server reports at the end of a statement. */
export interface MssqlStatementEnd {
    /** The server's number for the kind of statement. */
    curCmd: number;
    /** Undefined if the statement has no count, and under SET NOCOUNT ON. */
    rowCount?: number;
}

/** INSERT, DELETE, UPDATE and MERGE return the number of changed rows, even if they also return rows. */
const dataChanges = new Set([0xc3, 0xc4, 0xc5, 0x117]);
const rollback = 0xd2;

/** Tracks the statements of a session and its transaction. */
export interface MssqlStatementMetadata {
    transactionRolledBack(): void;
    /**
     * Returns how many rows the statement changed, if it is a statement that changes rows. `showedRows` is true if it returned a result.
     */
    statementEnded(
        end: MssqlStatementEnd,
        showedRows: boolean,
        inTransaction: boolean,
        tell: (message: Message) => void,
    ): number | undefined;
}

export function createMssqlStatementMetadata(): MssqlStatementMetadata {
    /** Rows changed by the current transaction. */
    let pendingRows = 0;
    let isRolledBack = false;
    return {
        transactionRolledBack() {
            isRolledBack = true;
        },
        statementEnded({ curCmd, rowCount }, showedRows, inTransaction, tell) {
            if (isRolledBack && curCmd !== rollback) {
                const rows = pendingRows === 1 ? "the row that it had changed has" : `the ${pendingRows} rows that it had changed have`;
                const undone = pendingRows > 0 ? `: ${rows} been restored` : "";
                tell({ severity: "warning", text: `The server has rolled the transaction back${undone}.` });
            }
            isRolledBack = false;
            const changed = dataChanges.has(curCmd) || !showedRows ? rowCount : undefined;
            pendingRows = inTransaction ? pendingRows + (changed ?? 0) : 0;
            return changed;
        },
    };
}
