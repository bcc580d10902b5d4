/*
 * Produces the SQLite text of a blueprint. Upserts come from the PostgreSQL emitter, so a change
 * there also changes SQLite files, while values are read as finished SQL literals.
 */
import { nameInSql } from "../../../language/sqlNames.ts";
import { rowNumber } from "../../database-clone/rowNumber.ts";
import { schemaDdl } from "../../ddl/schemaDdl.ts";
import { qualifiedBlueprintName } from "../dataUpsert.ts";
import type { BlueprintEmitter } from "./blueprintEmitter.ts";
import { pgsqlBlueprintEmitter } from "./pgsqlBlueprintEmitter.ts";

/** SQLite supports PostgreSQL's syntax for upserts. */
export const sqliteBlueprintEmitter: BlueprintEmitter = {
    statements: (objects) => objects.map((object) => schemaDdl("sqlite", [object]).statements),
    upsert: pgsqlBlueprintEmitter.upsert,
    rowNumber,
    // The driver and `quote` end texts at a zero character.
    exactColumn(column) {
        const name = nameInSql("sqlite", column);
        // For a text of "a", a zero character and "b", hex gives 610062 and the result is
        // CAST(x'610062' AS text). Other values go through quote.
        const withZero = `typeof(${name}) = 'text' AND instr(${name}, char(0)) > 0`;
        return `CASE WHEN ${withZero} THEN 'CAST(x''' || hex(${name}) || ''' AS text)' ELSE quote(${name}) END`;
    },
    givesLiterals: true,
    empty: ({ name }) => `DELETE FROM ${qualifiedBlueprintName(undefined, name)}`,
};
