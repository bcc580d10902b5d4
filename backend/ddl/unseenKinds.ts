import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { ObjectKind } from "../metaInfo/schemaModel.ts";
import { hasDatabaseRight } from "../mssqlStateRights.ts";
import { mysqlUnseenKinds } from "./mysqlUnseen.ts";

const relations: readonly ObjectKind[] = ["table", "view", "materialized view"];
const programs: readonly ObjectKind[] = [
    "function",
    "procedure",
    "aggregate",
    "package",
    "trigger",
    "type",
    "sequence",
    "synonym",
    "other",
];

async function mssqlUnseenKinds(ask: AskRows): Promise<readonly ObjectKind[]> {
    // A login that may alter all schemas also sees their objects.
    const rights = ["VIEW DEFINITION", "ALTER ANY SCHEMA", "SELECT"].map(hasDatabaseRight);
    const [[definitions, schemas, rows] = []] = await ask({ text: `SELECT ${rights.join(", ")}` });
    return definitions !== "0" || schemas === "1" ? [] : rows === "1" ? programs : [...relations, ...programs];
}

/** Without these rights, a user sees only some of the objects in another user's schema. */
const oracleRights: readonly (readonly [right: string, kinds: readonly ObjectKind[]])[] = [
    ["SELECT ANY TABLE", relations],
    ["SELECT ANY SEQUENCE", ["sequence"]],
    ["EXECUTE ANY PROCEDURE", ["function", "procedure"]],
    // Those who may only run a package can't read its body.
    ["DEBUG ANY PROCEDURE", ["package"]],
    ["EXECUTE ANY TYPE", ["type"]],
    ["CREATE ANY TRIGGER", ["trigger"]],
    // Others only see the synonyms of objects that they may use.
    ["DROP ANY SYNONYM", ["synonym"]],
];

async function oracleUnseenKinds(ask: AskRows): Promise<readonly ObjectKind[]> {
    const isOther = "sys_context('userenv', 'current_schema') <> sys_context('userenv', 'session_user')";
    const rows = await ask({ text: `select 'other' from dual where ${isOther} union all select privilege from session_privs` });
    const known = new Set(rows.map(([word]) => word));
    return known.has("other") ? oracleRights.flatMap(([right, kinds]) => (known.has(right) ? [] : kinds)) : [];
}

const finders: Partial<Record<EngineId, (ask: AskRows) => Promise<readonly ObjectKind[]>>> = {
    mssql: mssqlUnseenKinds,
    mysql: mysqlUnseenKinds,
    oracle: oracleUnseenKinds,
};

/** The kinds of objects of which the login sees only some, or none, in the current database. The catalog seems to have no others. */
export const unseenKinds = async (engine: EngineId, ask: AskRows): Promise<readonly ObjectKind[]> => (await finders[engine]?.(ask)) ?? [];
