import type { EngineId } from "../../../language/engines.ts";
import { pathInSql } from "../../../language/sqlNames.ts";
import type { AskRows } from "../../catalogQuery.ts";
import { engineTypes } from "../../cross-engine/engineTypes.ts";
import type { TableName } from "../../ddl/tableDdl.ts";
import { tableDdl } from "../../ddl/tableDdls.ts";
import { describe, noOptions, type Column, type Options } from "../../metaInfo/schemaModel.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import { explorerProviders } from "../../table-explorer/explorerProviders.ts";
import type { ImportColumn, ImportTarget } from "../importTypes.ts";

/** Engines that commit before and after they create or drop a table. */
const commitsTables: Record<EngineId, boolean> = { mysql: true, oracle: true, mssql: false, pgsql: false, sqlite: false };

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
    /** Whether it is unknown if the server received the commit. */
    private isInDoubt = false;

    constructor({ target, schema, table }: ImportTarget, ask: AskRows) {
        this.engine = target.connection.engine;
        this.ask = ask;
        this.name = { schema, name: table };
        this.path = pathInSql(this.engine, schema, table);
    }

    /** Creates the table if there are columns for a new one. */
    async begin(columns: readonly ImportColumn[] | undefined, options: Options = noOptions): Promise<void> {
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
        const { begin } = explorerProviders[this.engine];
        if (commitsTables[this.engine]) {
            await make();
        }
        if (begin) {
            await this.ask({ text: begin });
        }
        if (!commitsTables[this.engine]) {
            await make();
        }
    }

    private newTable(columns: readonly ImportColumn[], options: Options): string {
        const { schema, name } = this.name;
        return tableDdl[this.engine].createTable({
            ...describe("table", schema, name, { options }),
            columns: columns.map((column) => columnOf(this.engine, column)),
            indexes: [],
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

    /** Rejects if only another session can undo the changes. */
    async undo(ask = this.ask): Promise<Remains> {
        const { rollback } = explorerProviders[this.engine];
        const mustDrop = this.isMade && commitsTables[this.engine];
        // If the session is lost, its changes are rolled back anyway.
        await (mustDrop ? ask({ text: rollback }) : ask({ text: rollback }).catch(() => {}));
        if (mustDrop) {
            if (this.engine === "mysql") {
                // A server that hasn't noticed the loss of the first session may keep the table locked for hours.
                await ask({ text: "set session lock_wait_timeout = 10" });
            }
            await ask({ text: `DROP TABLE ${this.path}${this.engine === "oracle" ? " PURGE" : ""}` });
            return { rows: 0, what: `The new table ${this.name.name} has been removed again.` };
        }
        return this.remains();
    }

    /** Describes the table when nothing has been undone. `error` is the reason. */
    remains(error?: Error): Remains {
        const { name } = this.name;
        const { lastingRows: rows = 0 } = this;
        if (this.mayBeMade) {
            return { rows: 0, what: `The connection was lost while ${name} was being created. It may exist now, without rows.` };
        }
        if (this.isInDoubt) {
            return { rows: 0, what: `Check ${name} before you import again: the rows may already be in it.` };
        }
        if (error) {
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
