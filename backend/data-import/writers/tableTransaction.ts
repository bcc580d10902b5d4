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

/** What an import has done to the database, kept or taken back as one. */
export class TableTransaction {
    readonly path: string;
    private readonly name: TableName;
    private readonly engine: EngineId;
    private readonly ask: AskRows;
    /** Whether a table stands there that nobody wants without its rows. */
    private isHalfMade = false;

    constructor({ target, schema, table }: ImportTarget, ask: AskRows) {
        this.engine = target.connection.engine;
        this.ask = ask;
        this.name = { schema, name: table };
        this.path = pathInSql(this.engine, schema, table);
    }

    /** Makes the table if there are columns for a new one. */
    async begin(columns: readonly ImportColumn[] | undefined, options: Options = noOptions): Promise<void> {
        const text = columns && this.newTable(columns, options);
        if (text && commitsTables[this.engine]) {
            await this.ask({ text });
            this.isHalfMade = true;
        }
        await this.next();
        if (text && !this.isHalfMade) {
            await this.ask({ text });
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

    private async next(): Promise<void> {
        const { begin } = explorerProviders[this.engine];
        if (begin) {
            await this.ask({ text: begin });
        }
    }

    async commit(isLast: boolean): Promise<void> {
        try {
            await this.ask({ text: explorerProviders[this.engine].commit });
        } catch (error) {
            throw error instanceof StatementError
                ? error
                : new Error(`${(error as Error).message} Look into ${this.path} before you import again: the rows may be there.`, {
                      cause: error,
                  });
        }
        this.isHalfMade = false;
        if (!isLast) {
            await this.next();
        }
    }

    /** A session that is lost takes its changes along; only a new table may remain, which another one can drop. */
    async undo(ask = this.ask): Promise<void> {
        try {
            await ask({ text: explorerProviders[this.engine].rollback });
            if (this.isHalfMade) {
                await ask({ text: `DROP TABLE ${this.path}${this.engine === "oracle" ? " PURGE" : ""}` });
            }
        } catch (error) {
            if (this.isHalfMade) {
                throw new Error(`The new table ${this.path} is still there, without rows: ${(error as Error).message}`, { cause: error });
            }
        }
    }
}
