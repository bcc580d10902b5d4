import type { EngineId } from "../../language/engines.ts";
import type { Table } from "../metaInfo/schemaModel.ts";
import { tableDdl } from "../ddl/tableDdls.ts";
import type { DesignStep, TableDesign } from "./designTypes.ts";
import { mysqlPlan } from "./mysqlPlan.ts";
import { pgsqlPlan } from "./pgsqlPlan.ts";
import type { PlanServer } from "./planServer.ts";
import { sqlitePlan } from "./sqlitePlan.ts";
import { tableChanges, verify, withIndexNames, type TableChanges } from "./tableChanges.ts";

const planners: Partial<Record<EngineId, (changes: TableChanges, server: PlanServer) => Promise<DesignStep[]>>> = {
    mysql: mysqlPlan,
    pgsql: pgsqlPlan,
    sqlite: sqlitePlan,
};

/** The table without what only the designer knows. */
const tableOf = (design: TableDesign): Table => ({ ...design, columns: design.columns.map(({ was: _was, ...column }) => column) });

function planNewTable(engine: EngineId, design: TableDesign): DesignStep[] {
    verify(design, []);
    const table = tableOf(withIndexNames(design));
    const ddl = tableDdl[engine];
    return [ddl.createTable(table), ...ddl.afterTable(table)].map((sql) => ({ sql, does: "add", about: design.name }));
}

/** The statements that make a table what the design wants, in an order that runs. `before` is missing for a new table. */
export async function planDesignerSave(
    engine: EngineId,
    before: TableDesign | undefined,
    after: TableDesign,
    server: PlanServer,
): Promise<DesignStep[]> {
    if (!before) {
        return planNewTable(engine, after);
    }
    const planner = planners[engine];
    if (!planner) {
        throw new Error("Tables of this engine can't be changed here yet.");
    }
    return planner(tableChanges(tableOf(before), after), server);
}
