/*
 * Gives the blueprint emitter for an engine by its id. The record is partial, so looking up any
 * other engine gives undefined and callers must handle that.
 */
import type { EngineId } from "../../../language/engines.ts";
import type { BlueprintEmitter } from "./blueprintEmitter.ts";
import { mysqlBlueprintEmitter } from "./mysqlBlueprintEmitter.ts";
import { pgsqlBlueprintEmitter } from "./pgsqlBlueprintEmitter.ts";
import { sqliteBlueprintEmitter } from "./sqliteBlueprintEmitter.ts";

export const blueprintEmitters: Partial<Record<EngineId, BlueprintEmitter>> = {
    pgsql: pgsqlBlueprintEmitter,
    mysql: mysqlBlueprintEmitter,
    sqlite: sqliteBlueprintEmitter,
};
