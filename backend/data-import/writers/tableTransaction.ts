import type { EngineId } from "../../../language/engines.ts";
import { pathInSql } from "../../../language/sqlNames.ts";
import type { AskRows } from "../../catalogQuery.ts";
import { engineTypes } from "../../cross-engine/engineTypes.ts";
import type { TableName } from "../../ddl/tableDdl.ts";
import { tableDdl } from "../../ddl/tableDdls.ts";
import { describe, noOptions, type Column, type Options, type Table } from "../../metaInfo/schemaModel.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import { explorerProviders } from "../../table-explorer/explorerProviders.ts";
import type { ImportColumn, ImportTarget } from "../importTypes.ts";
import { SilentError } from "./answers.ts";

/**
 * Engines that create a table before the transaction. MySQL and Oracle commit it anyway. In SQL Server, nobody else could list the tables until
 * the import ends.
 */
const commitsTables: Record<EngineId, boolean> = { mysql: true, oracle: true, mssql: true, pgsql: false, sqlite: false };

const columnOf = (engine: EngineId, { name, type }: ImportColumn): Column => ({
    name,
    type: engineTypes[engine].fromCanonical(type),
    nullable: true,
    value: { from: "nothing" },
    comment: "",
    options: noOptions,
});

/** What is in the table after an import that didn't finish. */
export interface Remains {
    /** Rows of the import that are in the table. */
    rows: number;
    /** A sentence for the user. */
    what: string;
}

/** The changes that an import makes to the database, committed or undone together. */
export class TableTransaction {
    readonly path: string;
    /** The number of rows written to a table that can't undo changes. */
    lastingRows: number | undefined;
    /** The hidden column that numbers the rows of a new table, if the server requires a primary key. */
    ownKey: string | undefined;
    private readonly name: TableName;
    private readonly engine: EngineId;
    private readonly ask: AskRows;
    /** Whether the import has created the table. */
    private isMade = false;
    /**
     * Whether the server may have created the table without confirming it. The table isn't dropped then, since it may belong to someone
     * else.
     */
    private mayBeMade = false;
    /** The server's identifier for the session, if another session can end it. */
    private session: string | null | undefined;
    /** Whether it is unknown if the server received the commit. */
    private isInDoubt = false;

    constructor({ target, schema, table }: ImportTarget, ask: AskRows) {
        this.engine = target.connection.engine;
        this.ask = ask;
        this.name = { schema, name: table };
        this.path = pathInSql(this.engine, schema, table);
    }

    /** Creates the table if there are columns for a new one. */
    async begin(columns: readonly ImportColumn[] | undefined, options: Options = noOptions, needsKey = false): Promise<void> {
        if (columns && needsKey) {
            const taken = new Set(columns.map(({ name }) => name.toLowerCase()));
            for (this.ownKey = "row_id"; taken.has(this.ownKey); this.ownKey += "_");
        }
        const text = columns && this.newTable(columns, options);
        const make = async (): Promise<void> => {
            if (text) {
                await this.ask({ text }).catch((error: Error) => {
                    this.mayBeMade = commitsTables[this.engine] && !(error instanceof StatementError);
                    throw error;
                });
                this.isMade = true;
            }
        };
        const { begin, lostSession } = explorerProviders[this.engine];
        if (commitsTables[this.engine]) {
            await make();
        }
        if (begin) {
            const [[session] = []] = await this.ask({ text: [begin, lostSession?.name].filter(Boolean).join("; ") });
            this.session = session && String(session);
        }
        if (!commitsTables[this.engine]) {
            await make();
        }
    }

    private newTable(columns: readonly ImportColumn[], options: Options): string {
        const { schema, name } = this.name;
        const { ownKey } = this;
        const key: Pick<Table, "columns" | "indexes"> =
            ownKey === undefined
                ? { columns: [], indexes: [] }
                : {
                      columns: [
                          {
                              name: ownKey,
                              type: "bigint unsigned",
                              nullable: false,
                              value: { from: "identity", always: false, options: noOptions },
                              comment: "",
                              options: { invisible: "" },
                          },
                      ],
                      indexes: [
                          {
                              name: "PRIMARY",
                              named: false,
                              role: "primary key",
                              parts: [{ column: ownKey, isExpression: false, descending: false, options: noOptions }],
                              options: noOptions,
                          },
                      ],
                  };
        return tableDdl[this.engine].createTable({
            ...describe("table", schema, name, { options }),
            columns: [...columns.map((column) => columnOf(this.engine, column)), ...key.columns],
            indexes: key.indexes,
            foreignKeys: [],
            checks: [],
        });
    }

    async commit(): Promise<void> {
        try {
            await this.ask({ text: explorerProviders[this.engine].commit });
        } catch (error) {
            this.isInDoubt = !(error instanceof StatementError);
            throw error;
        }
    }

    /** Whether the table must be dropped, since a rollback doesn't remove it. */
    private get mustDrop(): boolean {
        return this.isMade && commitsTables[this.engine];
    }

    /** Rejects if only another session can undo the changes. */
    async undo(): Promise<Remains> {
        try {
            await this.ask({ text: explorerProviders[this.engine].rollback });
        } catch (error) {
            // If the session is lost, its changes are rolled back anyway. If the server is silent, it may not have noticed yet.
            if (this.mustDrop || error instanceof SilentError) {
                throw error;
            }
        }
        return this.mustDrop ? this.drop(this.ask) : this.remains();
    }

    /** Undoes the changes of a lost session by another one. Rejects if that isn't possible. */
    async undoFrom(ask: AskRows): Promise<Remains> {
        const { lostSession } = explorerProviders[this.engine];
        if (this.mustDrop) {
            return this.drop(ask);
        }
        if (!this.session || !lostSession) {
            throw new SilentError("The server doesn't respond.");
        }
        await ask({ text: lostSession.end(this.session) });
        return this.remains();
    }

    private async drop(ask: AskRows): Promise<Remains> {
        if (this.engine === "mysql") {
            // A server that hasn't noticed the loss of the first session may keep the table locked for hours.
            await ask({ text: "set session lock_wait_timeout = 10" });
        }
        await ask({ text: `DROP TABLE ${this.path}${this.engine === "oracle" ? " PURGE" : ""}` });
        return { rows: 0, what: `The new table ${this.name.name} has been removed again.` };
    }

    /** Describes the table when nothing has been undone. `error` is the reason. */
    remains(error?: Error): Remains {
        const { name } = this.name;
        const { lastingRows: rows = 0 } = this;
        if (this.mayBeMade) {
            return { rows: 0, what: `It isn't known whether the server has created ${name}. If it exists now, it has no rows.` };
        }
        if (this.isInDoubt) {
            return { rows: 0, what: `Check ${name} before you import again: the rows may already be in it.` };
        }
        if (error && !this.mustDrop && rows === 0) {
            const what = `The server doesn't respond. It undoes the import into ${name} when it notices that the connection is gone.`;
            return { rows, what };
        }
        if (error && this.mustDrop) {
            const without = rows === 0 ? ", without rows" : "";
            return { rows, what: `The new table ${name} is still there${without}: ${error.message.replace(/\.?$/, ".")}` };
        }
        if (rows > 0) {
            const stay = rows === 1 ? "1 row of the import is still" : `${rows.toLocaleString("en")} rows of the import are still`;
            return { rows, what: `${stay} in ${name}: a table of this kind can't undo changes.` };
        }
        return { rows, what: this.isMade ? `The new table ${name} has been removed again.` : `${name} is unchanged.` };
    }
}
