// Views, triggers and routines whose texts name a column that will no longer exist. Their servers notice it only when they are used.
import type { EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";
import { usesIn } from "../dependencies/usesIn.ts";
import { comparable } from "../mysqlQueries.ts";
import type { Statement } from "../sessions/engineSession.ts";
import { mentions } from "./columnsInSql.ts";
import type { TableDesign } from "./designTypes.ts";
import type { PlanServer } from "./planServer.ts";

type Named = Pick<TableDesign, "schema" | "name">;

const mssqlUsers =
    (isUser: string) =>
    ({ schema, name }: Named): Statement => ({
        text: `SELECT CASE o.type WHEN 'V' THEN 'view' WHEN 'TR' THEN 'trigger' WHEN 'P' THEN 'procedure' ELSE 'function' END, o.name, m.definition,
            CASE WHEN o.parent_object_id = OBJECT_ID(@p1) THEN '1' ELSE '0' END
            FROM sys.objects AS o JOIN sys.sql_modules AS m ON m.object_id = o.object_id WHERE o.parent_object_id = OBJECT_ID(@p1) OR ${isUser}
            UNION ALL SELECT 'synonym', s.name, ('CREATE SYNONYM s FOR ' + s.base_object_name) COLLATE DATABASE_DEFAULT, '0' FROM sys.synonyms AS s
            WHERE OBJECT_ID(s.base_object_name) = OBJECT_ID(@p1)`,
        parameters: [`${quotedName("mssql", schema)}.${quotedName("mssql", name)}`, name],
    });
/** Only the owner of a database may query dependencies. Others get everything that contains the table's name. */
const mssqlNaming = mssqlUsers("CHARINDEX(@p2, m.definition) > 0");

/** Returns the kind, name and text of everything that may name the table's columns, and "1" for the table's own triggers. */
const questions: Partial<Record<EngineId, (table: Named) => Statement>> = {
    mysql: ({ name }) => ({
        text: `select 'view', ${comparable("table_name")}, view_definition, '0' from information_schema.views where table_schema = database()
            union all select 'trigger', ${comparable("trigger_name")}, action_statement, event_object_table = ? from information_schema.triggers
                where event_object_schema = database()
            union all select lower(routine_type), ${comparable("routine_name")}, routine_definition, '0' from information_schema.routines
                where routine_schema = database()
            union all select 'event', ${comparable("event_name")}, event_definition, '0' from information_schema.events where event_schema = database()`,
        parameters: [name],
    }),
    // The server renames columns in views itself, and refuses to drop columns that views use.
    pgsql: ({ schema, name }) => ({
        text: `select coalesce('trigger ' || t.tgname, 'function ' || p.proname), '', p.prosrc, (t.oid is not null)::int
            from pg_proc p left join pg_trigger t on t.tgfoid = p.oid and not t.tgisinternal
                and t.tgrelid = (select c.oid from pg_class c join pg_namespace n on n.oid = c.relnamespace where n.nspname = $1 and c.relname = $2)
            join pg_namespace o on o.oid = p.pronamespace
            where p.prosrc <> '' and o.nspname not in ('pg_catalog', 'information_schema') and (t.oid is not null or strpos(p.prosrc, $2) > 0)`,
        parameters: [schema, name],
    }),
    mssql: mssqlUsers(
        "EXISTS (SELECT 1 FROM sys.sql_expression_dependencies AS d WHERE d.referencing_id = o.object_id AND d.referenced_id = OBJECT_ID(@p1))",
    ),
    // The text of a program is stored line by line.
    oracle: ({ schema, name }) => ({
        text: `with t as (select :1 as owner, :2 as name from dual),
                users as (select d.owner, d.name, d.type from all_dependencies d join t on t.owner = d.referenced_owner and t.name = d.referenced_name)
            select lower(u.type), u.name, s.text, case u.type when 'TRIGGER' then '1' else '0' end
                from users u join all_source s on s.owner = u.owner and s.name = u.name and s.type = u.type
            union all select 'view', u.name, v.text_vc, '0' from users u join all_views v on v.owner = u.owner and v.view_name = u.name
                where u.type = 'VIEW'`,
        parameters: [schema, name],
    }),
};

const escaped = (text: string): string => text.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`);

/** MySQL puts the table's name or alias before each column in the text of a view. */
function isInView(text: string, table: string, column: string): boolean {
    const [from, what] = [table, column].map((name) => escaped(quotedName("mysql", name)));
    return [...text.matchAll(new RegExp(String.raw`${from}(?: (${"`(?:[^`]|``)+`"}))?(?=[ ,)]|$)`, "g"))].some(
        ([, alias = quotedName("mysql", table)]) => new RegExp(String.raw`${escaped(alias)}\.${what}`).test(text),
    );
}

interface User {
    called: string;
    isView: boolean;
    isOwnTrigger: boolean;
    text: string;
}

const usesTable = (engine: EngineId, { text }: User, table: string): boolean =>
    usesIn(text, engine).some(({ path }) => path.at(-1)!.toLowerCase() === table.toLowerCase());

const usesColumn = (engine: EngineId, user: User, table: string, column: string): boolean =>
    engine === "mysql" && user.isView
        ? isInView(user.text, table, column)
        : mentions(engine, user.text, column) && (user.isOwnTrigger || usesTable(engine, user, table));

/**
 * SQL Server reads the * of a view as the current columns, but gives them the names from when the view was created. Returns a sentence if
 * that matters. Subqueries of EXISTS don't.
 */
export const outdatedView = (name: string, text: string): string | undefined =>
    /(?:(?<!\bexists\s*\(\s*)\bselect(?:\s+distinct)?(?:\s+top\s*\(?\d+\)?)?|[.,])\s*\*/i.test(text)
        ? `The view ${name} selects all columns (*), but keeps their old names. Run sp_refreshview for it afterwards, or it may show values under the wrong names.`
        : undefined;

const hasKey = ({ indexes }: TableDesign): boolean => indexes.some(({ role }) => role === "primary key");

/** PostgreSQL's publications that find a table's changed rows by its primary key. */
const publications = ({ schema, name }: Named): Statement => ({
    text: `select distinct t.pubname from pg_publication_tables t join pg_publication p on p.pubname = t.pubname and (p.pubupdate or p.pubdelete)
        join pg_class c on c.oid = format('%I.%I', t.schemaname, t.tablename)::regclass and c.relreplident = 'd'
        where c.oid = $1::regclass or c.oid in (select relid from pg_partition_tree($1::regclass)) order by 1`,
    parameters: [`${quotedName("pgsql", schema)}.${quotedName("pgsql", name)}`],
});

/** Returns sentences about everything else in the database that these changes would break. */
export async function brokenUsers(
    engine: EngineId,
    before: TableDesign,
    after: TableDesign,
    ask: PlanServer["ask"],
): Promise<string | undefined> {
    const question = questions[engine];
    const kept = new Set(after.columns.flatMap(({ was, name }) => (was === name ? name : [])));
    const gone = before.columns.map(({ name }) => name).filter((name) => !kept.has(name));
    const isRenamed = before.name !== after.name;
    const isKeyLost = engine === "pgsql" && hasKey(before) && !hasKey(after);
    const published = isKeyLost ? await ask(publications(before)).catch(() => []) : [];
    const unidentified = published.map(
        ([publication]) => `The publication ${String(publication)} needs the primary key. Without one, no row can be changed or deleted.`,
    );
    const hasOtherColumns = engine === "mssql" && (gone.length > 0 || after.columns.some(({ was }) => was === undefined));
    if (!question || (gone.length === 0 && !isRenamed && !hasOtherColumns)) {
        return unidentified.join(" ") || undefined;
    }
    // A login that isn't allowed to see these texts gets no warning.
    const rows = await ask(question(before))
        .catch(() => (engine === "mssql" ? ask(mssqlNaming(before)) : []))
        .catch(() => []);
    const users = new Map<string, User>();
    for (const [kind = "", name = "", text = "", isOwn] of rows.map((row) => row.map((value) => String(value ?? "")))) {
        const called = `${kind} ${name}`.trim();
        const before = users.get(called)?.text ?? "";
        users.set(called, { called, isView: kind === "view", isOwnTrigger: isOwn === "1", text: before + text });
    }
    const broken = [...users.values()].flatMap((user) => {
        const columns = gone.filter((column) => usesColumn(engine, user, before.name, column));
        const used = columns.length > 0 ? columns.join(", ") : isRenamed && usesTable(engine, user, before.name) ? before.name : "";
        return used === ""
            ? (hasOtherColumns
                  && user.isView
                  && usesTable(engine, user, before.name)
                  && outdatedView(user.called.replace(/^view /, ""), user.text))
                  || []
            : `The ${user.called} uses ${used}. Change it as well, or it will stop working.`;
    });
    return [...unidentified, ...broken].join(" ") || undefined;
}
