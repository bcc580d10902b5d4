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

/** These commit before and after they make or drop a table. */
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
    /** Rows of the import that are in it. */
    rows: number;
    /** As a sentence. */
    what: string;
}

/** What an import has done to the database, kept or taken back as one. */
export class TableTransaction {
    readonly path: string;
    /** Counts the rows in a table that can't take any back. */
    lastingRows: number | undefined;
    private readonly name: TableName;
    private readonly engine: EngineId;
    private readonly ask: AskRows;
    /** Whether the import has made the table. */
    private isMade = false;
    /** Whether nobody knows if the server has made it. It isn't dropped then: it may be somebody else's. */
    private mayBeMade = false;
    /** Whether nobody knows if the server has heard the commit. */
    private isInDoubt = false;

    constructor({ target, schema, table }: ImportTarget, ask: AskRows) {
        this.engine = target.connection.engine;
        this.ask = ask;
        this.name = { schema, name: table };
        this.path = pathInSql(this.engine, schema, table);
    }

    /** Makes the table if there are columns for a new one. */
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

    /** Rejects where only another session can do it. */
    async undo(ask = this.ask): Promise<Remains> {
        const { rollback } = explorerProviders[this.engine];
        const mustDrop = this.isMade && commitsTables[this.engine];
        // A session that is lost takes its changes along.
        await (mustDrop ? ask({ text: rollback }) : ask({ text: rollback }).catch(() => {}));
        if (mustDrop) {
            if (this.engine === "mysql") {
                // A server that hasn't noticed that the first session is lost may keep the table locked for hours.
                await ask({ text: "set session lock_wait_timeout = 10" });
            }
            await ask({ text: `DROP TABLE ${this.path}${this.engine === "oracle" ? " PURGE" : ""}` });
            return { rows: 0, what: `The new table ${this.name.name} has been removed again.` };
        }
        return this.remains();
    }

    /** Without having taken anything back. `error` says why. */
    remains(error?: Error): Remains {
        const { name } = this.name;
        const { lastingRows: rows = 0 } = this;
        if (this.mayBeMade) {
            return { rows: 0, what: `The connection broke while ${name} was made: it may be there now, without rows.` };
        }
        if (this.isInDoubt) {
            return { rows: 0, what: `Check ${name} before you import again: the rows may be there.` };
        }
        if (error) {
            const without = rows === 0 ? ", without rows" : "";
            return { rows, what: `The new table ${name} is still there${without}: ${error.message.replace(/\.?$/, ".")}` };
        }
        if (rows > 0) {
            const stay = rows === 1 ? "1 row of the import stays" : `${rows.toLocaleString("en")} rows of the import stay`;
            return { rows, what: `${stay} in ${name}: a table of this kind can't take rows back.` };
        }
        return { rows, what: this.isMade ? `The new table ${name} has been removed again.` : `${name} is as it was.` };
    }
}
