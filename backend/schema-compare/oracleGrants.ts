import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { askCatalog, catalogQuery, type AskRows } from "../catalogQuery.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";

/** A login only sees the rights on its own objects, and those that it has or has given. */
const rightsHere = catalogQuery(
    "name privilege grantee isGrantable",
    `select p.table_name, p.privilege, p.grantee, p.grantable from all_tab_privs p where p.table_schema = sys_context('USERENV', 'CURRENT_SCHEMA')
    order by p.table_name, p.grantee, p.privilege`,
);

/** Whether the objects belong to another login. */
export const oracleHidesRights = async (ask: AskRows): Promise<boolean> =>
    (await ask({ text: "select 1 from dual where sys_context('USERENV', 'CURRENT_SCHEMA') <> sys_context('USERENV', 'SESSION_USER')" }))
        .length > 0;

/** Returns the statements that restore the rights on materialized views, which are dropped and recreated. */
export async function oracleGrants(ask: AskRows, objects: readonly SchemaObject[]): Promise<string[]> {
    const views = objects.filter(({ kind }) => kind === "materialized view");
    const rights = views.length === 0 ? [] : await askCatalog(ask, rightsHere);
    return rights.flatMap(({ name, privilege, grantee, isGrantable }) => {
        const view = views.find((other) => other.name === name);
        const to = grantee === "PUBLIC" ? grantee : nameInSql("oracle", grantee);
        const ending = isGrantable === "YES" ? " WITH GRANT OPTION" : "";
        return view ? [`GRANT ${privilege} ON ${pathInSql("oracle", view.schema, name)} TO ${to}${ending}`] : [];
    });
}
