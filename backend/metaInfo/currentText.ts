import type { EngineId } from "../../language/engines.ts";
import { pathInSql, quotedName } from "../../language/sqlNames.ts";
import type { Cell, Statement } from "../sessions/engineSession.ts";
import { mssqlAltering, mssqlModuleText } from "./mssqlModuleText.ts";
import { showCreate, textColumns } from "./mysqlSchemaReader.ts";
import { readOracleText } from "./oracleSchemaReader.ts";
import type { ObjectName } from "./schemaModel.ts";

interface TextQuestion {
    statement: Statement;
    /** The column of the result that contains the text, counted from 0. */
    column?: number;
}

/** If a routine isn't overloaded, its parameters don't matter. They may not be known yet. */
const pgsqlRoutine = `select pg_get_functiondef(p.oid) from pg_proc p join pg_namespace n on n.oid = p.pronamespace
    where n.nspname = $1 and p.proname = $2 and p.prokind <> 'a' and (pg_get_function_identity_arguments(p.oid) = $3
        or not exists (select from pg_proc o where o.pronamespace = p.pronamespace and o.proname = p.proname and o.oid <> p.oid))`;

const questions: Partial<Record<EngineId, (object: ObjectName) => TextQuestion | undefined>> = {
    mssql: ({ schema, name }) => ({
        statement: {
            text: `SELECT m.definition, m.uses_ansi_nulls, m.uses_quoted_identifier, OBJECTPROPERTY(m.object_id, 'IsIndexed'),
                    (SELECT OBJECT_NAME(t.parent_id) FROM sys.triggers AS t WHERE t.object_id = m.object_id AND t.is_disabled = 1)
                FROM sys.sql_modules AS m WHERE m.object_id = OBJECT_ID(@p1)`,
            parameters: [`${quotedName("mssql", schema)}.${quotedName("mssql", name)}`],
        },
    }),
    mysql: ({ kind, name }) =>
        kind in textColumns
            ? { statement: { text: showCreate(kind, name) }, column: textColumns[kind as keyof typeof textColumns] }
            : undefined,
    pgsql: ({ kind, schema, name, signature }) =>
        kind === "function" || kind === "procedure"
            ? { statement: { text: pgsqlRoutine, parameters: [schema, name, signature], readsCatalog: true } }
            : undefined,
};

/** An object of SQL Server keeps the settings with which it was created. Without them, its text may mean something else when it runs again. */
function withSettings(text: string, { schema, name }: ObjectName, [, nulls, quotes, , disabledOn]: readonly Cell[]): string {
    const off = [...(nulls === "0" ? ["ANSI_NULLS"] : []), ...(quotes === "0" ? ["QUOTED_IDENTIFIER"] : [])];
    const after = off.map((setting) => `SET ${setting} ON`);
    if (typeof disabledOn === "string") {
        // ALTER TRIGGER enables it.
        after.push(`DISABLE TRIGGER ${pathInSql("mssql", schema, name)} ON ${pathInSql("mssql", schema, disabledOn)}`);
    }
    return after.length === 0 ? text : [...off.map((setting) => `SET ${setting} OFF`), text.trim(), ...after, ""].join("\nGO\n");
}

/** The definer stays, since the object runs with its rights. Only MariaDB can replace programs. */
function mysqlAgain(text: string, { kind, name }: ObjectName, server: string): string {
    if (kind === "event") {
        return text.replace(/^CREATE/, "ALTER");
    }
    if (kind === "view" || server.startsWith("MariaDB")) {
        return text.replace(/^CREATE/, "CREATE OR REPLACE");
    }
    const drop = `DROP ${kind.toUpperCase()} ${quotedName("mysql", name)}`;
    return `-- MySQL can't replace a ${kind}. This removes the old one first, and any rights on it:\n-- ${drop};\n${text}`;
}

/**
 * Asks the server for the text of a view, routine or trigger, in a form that can run again while the object exists, if the engine has one.
 * Returns undefined if the server has no text, or can't return a single one.
 */
export async function readCurrentText(
    engine: EngineId,
    ask: (statement: Statement) => Promise<readonly Cell[][]>,
    object: ObjectName,
    /** The server's name and version. Only needed for MySQL. */
    server = "",
): Promise<string | undefined> {
    if (engine === "oracle") {
        return readOracleText(ask, object);
    }
    const question = questions[engine]?.(object);
    const [row] = question ? await ask(question.statement) : [];
    const text = row?.[question?.column ?? 0];
    if (!row || typeof text !== "string" || text === "") {
        return undefined;
    }
    if (engine === "mssql") {
        const own = withSettings(mssqlAltering(mssqlModuleText(text, object.schema, object.name)), object, row);
        return row[3] === "1" ? `-- Running this drops the indexes of the view. Create them again afterwards.\nGO\n${own}` : own;
    }
    return engine === "mysql" ? mysqlAgain(text, object, server) : text.trim();
}
