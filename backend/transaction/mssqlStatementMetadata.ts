import type { Message } from "../sessions/engineSession.ts";

/** What SQL Server tells at the end of a statement. */
export interface MssqlStatementEnd {
    /** The statement's kind, by the server's own number. */
    curCmd: number;
    /** Absent where the statement has none, and under SET NOCOUNT ON. */
    rowCount?: number;
}

/** INSERT, DELETE, UPDATE and MERGE count the rows that they change, even when they show some. */
const dataChanges = new Set([0xc3, 0xc4, 0xc5, 0x117]);
const rollback = 0xd2;

/** Follows the statements of a session and of its transaction. */
export interface MssqlStatementMetadata {
    transactionRolledBack(): void;
    /** Answers how many rows the statement changed, if it is of such a kind. `showedRows` tells whether it gave a result. */
    statementEnded(
        end: MssqlStatementEnd,
        showedRows: boolean,
        inTransaction: boolean,
        tell: (message: Message) => void,
    ): number | undefined;
}

export function createMssqlStatementMetadata(): MssqlStatementMetadata {
    /** Changed by the transaction so far. */
    let pendingRows = 0;
    let isRolledBack = false;
    return {
        transactionRolledBack() {
            isRolledBack = true;
        },
        statementEnded({ curCmd, rowCount }, showedRows, inTransaction, tell) {
            if (isRolledBack && curCmd !== rollback) {
                const rows = pendingRows === 1 ? "the row that it had changed is" : `the ${pendingRows} rows that it had changed are`;
                const undone = pendingRows > 0 ? `: ${rows} as before` : "";
                tell({ severity: "warning", text: `The server has rolled the transaction back${undone}.` });
            }
            isRolledBack = false;
            const changed = dataChanges.has(curCmd) || !showedRows ? rowCount : undefined;
            pendingRows = inTransaction ? pendingRows + (changed ?? 0) : 0;
            return changed;
        },
    };
}
