/*
 * Settles the schema and the name of a new table. What the user has set goes before what can be
 * derived from the connection, the known tables or the file.
 */
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import type { EngineId } from "../../language/engines.ts";
import { usualSchema } from "../connections/databasePlace.ts";
import { nameOfPath } from "../files/paths.ts";
import { proposedName } from "./importPlan.ts";
import type { ImportState } from "./importState.ts";

/** Returns the schema for a new table: the default one, or the one with the other tables. */
export function schemaOf({ schema, database }: ImportState, connection: SavedConnection, names: readonly ObjectName[]): string {
    return schema ?? usualSchema({ connection, database }) ?? names.find(({ kind }) => kind === "table")?.schema ?? "";
}

/**
 * Cuts off the last ending only: "sales.2024.csv" becomes "sales.2024".
 */
const withoutEnding = (file: string): string => nameOfPath(file).replace(/\.[^.]+$/, "");

/**
 * An emptied name is "" and not missing, so it isn't replaced by the proposal, and importProblem
 * asks for one.
 */
export const newTableName = ({ newName, file }: ImportState, engine: EngineId | undefined): string =>
    newName ?? proposedName(engine, withoutEnding(file), "new_table");
