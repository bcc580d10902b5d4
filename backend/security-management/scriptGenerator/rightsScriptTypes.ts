import type { EngineId } from "../../../language/engines.ts";
import type { Statement } from "../../sessions/engineSession.ts";

/** Asks for the statements that give a login or role the rights that it has, one in a row. */
export type RightsQuery = (name: string) => Statement;

export type RightsQueries = Partial<Record<EngineId, RightsQuery>>;
