import type { AskRows } from "../catalogQuery.ts";
import { routineGrants } from "../database-clone/cloners/mysqlRights.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import type { ChangeStep } from "./compareTypes.ts";

/** Returns the statements that restore the rights on routines that are dropped and recreated. MySQL can't replace them, unlike MariaDB. */
export async function mysqlGrants(ask: AskRows, objects: readonly SchemaObject[]): Promise<string[]> {
    const routines = objects.filter(({ kind }) => kind === "function" || kind === "procedure");
    const grants = routines.length === 0 ? [] : await routineGrants(ask);
    return grants
        .filter(({ kind, routine }) => routines.some((own) => own.kind === kind && own.name.toLowerCase() === routine.toLowerCase()))
        .map(({ sql }) => sql);
}

/** Puts the rights on each routine directly behind it, so that they aren't missing if a later statement fails. */
export function withGrants(steps: readonly ChangeStep[], grants: readonly string[], have: ReadonlyMap<string, SchemaObject>): ChangeStep[] {
    return steps.flatMap((step) => {
        const routine = /^create\b/i.test(step.sql) ? have.get(step.key) : undefined;
        const where = routine && ` on ${routine.kind} ${nameInSql("mysql", routine.name)} to `.toLowerCase();
        const own = where === undefined ? [] : grants.filter((grant) => grant.toLowerCase().includes(where));
        return [step, ...own.map((sql): ChangeStep => ({ sql, does: "change", about: step.about, key: step.key }))];
    });
}
