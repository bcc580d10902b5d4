import type { EngineId } from "../../../language/engines.ts";
import type { Statement } from "../../sessions/engineSession.ts";

/** Returns the statement that lists, one per row, the statements that grant a login or role its current rights. */
export type RightsQuery = (name: string) => Statement;

export type RightsQueries = Partial<Record<EngineId, RightsQuery>>;
