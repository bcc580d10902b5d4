import type { AskRows } from "../catalogQuery.ts";
import { routineGrants } from "../database-clone/cloners/mysqlRights.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";

/** Returns the statements that restore the rights on routines that are dropped and recreated. MySQL can't replace them, unlike MariaDB. */
export async function mysqlGrants(ask: AskRows, objects: readonly SchemaObject[]): Promise<string[]> {
    const routines = objects.filter(({ kind }) => kind === "function" || kind === "procedure");
    const grants = routines.length === 0 ? [] : await routineGrants(ask);
    return grants
        .filter(({ kind, routine }) => routines.some((own) => own.kind === kind && own.name.toLowerCase() === routine.toLowerCase()))
        .map(({ sql }) => sql);
}
