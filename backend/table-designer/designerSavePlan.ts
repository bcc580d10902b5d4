/*
 * Turns a saved table design into the steps that carry it out. Both paths first pass the design
 * through completedDesign. A new table is then verified and written as whole DDL, while an
 * existing one is compared with its earlier state, and the engine's planner orders the differences
 * and may question the server.
 */
import type { EngineId } from "../../language/engines.ts";
import type { Table } from "../metaInfo/schemaModel.ts";
import { wholeTable } from "../ddl/tableDdl.ts";
import { tableDdl } from "../ddl/tableDdls.ts";
import { completedDesign } from "./completedDesign.ts";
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

/** Returns the table without the properties that only the designer uses. */
const tableOf = (design: TableDesign): Table => ({ ...design, columns: design.columns.map(({ was: _was, ...column }) => column) });

/**
 * Verifies before any statement is built. These steps carry no warnings, and the server isn't
 * asked, since a new table has no rows to lose.
 */
function planNewTable(engine: EngineId, design: TableDesign): DesignStep[] {
    verify(engine, design);
    const table = tableOf(design);
    return wholeTable(tableDdl[engine], table).map((sql) => ({ sql, does: "add", about: design.name }));
}

/** Returns the statements that turn a table into its design, in an order that works. `before` is missing for a new table. */
export async function planDesignerSave(
    engine: EngineId,
    before: TableDesign | undefined,
    after: TableDesign,
    server: PlanServer,
): Promise<DesignStep[]> {
    if (!before) {
        return planNewTable(engine, completedDesign(engine, before, after));
    }
    // Only the earlier design loses `was` here. The later one is passed on as completed, since
    // `was` is what distinguishes a renamed column from a dropped and an added one.
    return planners[engine](tableChanges(engine, tableOf(before), completedDesign(engine, before, after)), server);
}
