import type { EngineId } from "../../language/engines.ts";
import type { Column, Table } from "../metaInfo/schemaModel.ts";
import { isKey, wholeTable } from "../ddl/tableDdl.ts";
import { tableDdl } from "../ddl/tableDdls.ts";
import type { DesignStep, TableDesign } from "./designTypes.ts";
import { mssqlPlan } from "./mssqlPlan.ts";
import { mysqlPlan } from "./mysqlPlan.ts";
import { oraclePlan } from "./oraclePlan.ts";
import { pgsqlPlan } from "./pgsqlPlan.ts";
import type { PlanServer } from "./planServer.ts";
import { sqlitePlan } from "./sqlitePlan.ts";
import { tableChanges, verify, type TableChanges } from "./tableChanges.ts";

const planners = {
    mssql: mssqlPlan,
    mysql: mysqlPlan,
    oracle: oraclePlan,
    pgsql: pgsqlPlan,
    sqlite: sqlitePlan,
} as const satisfies Record<EngineId, (changes: TableChanges, server: PlanServer) => Promise<DesignStep[]>>;

/** The table without what only the designer knows. */
const tableOf = (design: TableDesign): Table => ({ ...design, columns: design.columns.map(({ was: _was, ...column }) => column) });

/** What servers decide where the user has left it open, and wouldn't all do by themselves. */
function completed(engine: EngineId, design: TableDesign): TableDesign {
    const key = design.indexes.find(({ role }) => role === "primary key")?.parts.map(({ column }) => column) ?? [];
    const isRequired = ({ name, value }: Column): boolean => engine !== "sqlite" && (value.from === "identity" || key.includes(name));
    return {
        ...design,
        columns: design.columns.map((column) => (isRequired(column) ? { ...column, nullable: false } : column)),
        indexes: design.indexes.map((index) => {
            const words = [design.name, ...index.parts.map(({ column, isExpression }) => (isExpression ? "by" : column)), "idx"];
            return index.name === "" && !isKey(index) ? { ...index, name: words.join("_").slice(0, 60), named: true } : index;
        }),
    };
}

function planNewTable(engine: EngineId, design: TableDesign): DesignStep[] {
    verify(design, []);
    const table = tableOf(design);
    return wholeTable(tableDdl[engine], table).map((sql) => ({ sql, does: "add", about: design.name }));
}

/** The statements that make a table what the design wants, in an order that runs. `before` is missing for a new table. */
export async function planDesignerSave(
    engine: EngineId,
    before: TableDesign | undefined,
    after: TableDesign,
    server: PlanServer,
): Promise<DesignStep[]> {
    if (!before) {
        return planNewTable(engine, completed(engine, after));
    }
    return planners[engine](tableChanges(tableOf(before), completed(engine, after)), server);
}
