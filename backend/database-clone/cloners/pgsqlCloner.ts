/*
 * Clones a PostgreSQL database over two sessions: one reads the original, and the other, which
 * exists once `make` has run, writes the copy. `run` then sends the structure in batches,
 * `copyRows` streams the rows of one table, `finish` handles what has to wait for the rows, such
 * as sequence positions and statistics, and `check` compares both sides. The steps share the
 * copy's current search path, which decides how names without a schema are read, so it is changed
 * through `searchIn`. Problems that needn't stop the clone are gathered as notes, which `finish`
 * returns, while others are thrown.
 */
import { nameInSql, pathInSql } from "../../../language/sqlNames.ts";
import { textInSql } from "../../../language/sqlTexts.ts";
import type { SchemaObject, Table } from "../../metaInfo/schemaModel.ts";
import { compareSides, tryEach, type OpenCloner, type Side } from "./cloner.ts";
import { openSchemaFetcher } from "../schemaFetcher.ts";
import { makePgsqlDatabase } from "../newDatabase.ts";
import { continueNumbers, sequenceOf } from "../../ddl/continueNumbers.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import { unwrittenObjects } from "../../ddl/unwrittenObjects.ts";
import { pgsqlRights } from "./pgsqlRights.ts";
import { copyStream } from "./copyStream.ts";

const text = (value: string): string => textInSql("pgsql", value);
const path = ({ schema, name }: { schema: string; name: string }): string => pathInSql("pgsql", schema, name);

/**
 * The whole row is fetched as JSON because servers don't all have the same columns in
 * `pg_database`. Naming a column that the server lacks would fail, whereas a key that is absent
 * from JSON is simply undefined in `make`.
 */
const databaseFacts = "select to_jsonb(d) from pg_database d where datname = current_database()";

/** Tables whose binary values mean the same in another database. Others contain types or objects, whose ids differ there. */
const tablesOfBytes = `
    select c.relnamespace::regnamespace::text, quote_ident(c.relname)
    from pg_class c join pg_attribute a on a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped
    join pg_type o on o.oid = a.atttypid join pg_type t on t.oid = case o.typtype when 'd' then o.typbasetype else o.oid end
    where c.relkind = 'r' and c.oid >= 16384
    group by c.oid, c.relnamespace, c.relname
    having bool_and(t.typtype = 'e' or (t.oid < 16384 and t.typsend <> 0 and t.typname !~ '^_?reg'))`;

/** Tables of which the login can't read all rows. */
const unreadable = `
    select n.nspname, c.relname from pg_class c join pg_namespace n on n.oid = c.relnamespace
    where c.relkind = 'r' and c.oid >= 16384 and (not has_table_privilege(c.oid, 'select') or row_security_active(c.oid))`;

/**
 * Whether a table was truncated or rewritten after the transaction began. It then seems to be empty, also if it has new rows. The function
 * returns the current file, and the catalog the one at that time.
 */
const emptied = `
    select pg_relation_filenode(c.oid) <> c.relfilenode from pg_class c join pg_namespace n on n.oid = c.relnamespace
    where n.nspname = $1 and c.relname = $2`;
const emptiedMeanwhile = "The original was emptied or rewritten during the clone, so rows may be missing";

/** All sequences, with the means to find each in the copy. The sequence of an identity column may have another name there. */
const sequences = `
    select c.oid::regclass::text, coalesce(d.refobjid::regclass::text, c.oid::regclass::text), a.attname,
        has_sequence_privilege(c.oid, 'select')
    from pg_class c
    left join pg_depend d on d.classid = 'pg_class'::regclass and d.objid = c.oid and d.deptype = 'i' and d.refobjsubid > 0
    left join pg_attribute a on a.attrelid = d.refobjid and a.attnum = d.refobjsubid
    where c.relkind = 'S' and c.relpersistence <> 't' and c.oid >= 16384`;
/**
 * Limits the length of the combined query. It is also the number of sequences that one error can
 * affect: 450 sequences are handled as 200, 200 and 50.
 */
const sequencesAtOnce = 200;

/** Settings that apply to every session of the database. A list is stored as written, and all other values are strings. */
const ownSettings = `
    select format('alter database %s set %s to %s', $1::text, split_part(s, '=', 1), case
        when split_part(s, '=', 1) in ('search_path', 'temp_tablespaces', 'session_preload_libraries', 'local_preload_libraries')
        then coalesce(nullif(substr(s, strpos(s, '=') + 1), ''), quote_literal('')) else quote_literal(substr(s, strpos(s, '=') + 1)) end)
    from pg_db_role_setting, unnest(setconfig) s
    where setrole = 0 and setdatabase = (select oid from pg_database where datname = current_database())
    union all select format('comment on database %s is %L', $1::text, shobj_description(oid, 'pg_database')) from pg_database
    where datname = current_database() and shobj_description(oid, 'pg_database') is not null`;

/** Matches statements that create or describe an extension. */
const ofExtension = /^(?:create|comment on) extension (?:if not exists )?("(?:[^"]|"")+"|\S+)/i;

/**
 * Tables in which an extension stores what users set up, with the condition for those rows. The copy has no scheduled jobs, so that they don't
 * run twice. TimescaleDB's rows describe parts of tables, which the copy has as ordinary tables.
 */
const extensionSettings = `
    select format('%I.%I', n.nspname, c.relname), u.condition, (select string_agg(quote_ident(a.attname), ', ' order by a.attnum)
        from pg_attribute a where a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped and a.attgenerated = '')
    from pg_extension e, unnest(e.extconfig, e.extcondition) with ordinality u(id, condition, place)
    join pg_class c on c.oid = u.id join pg_namespace n on n.oid = c.relnamespace
    where c.relkind = 'r' and e.extname = (parse_ident($1))[1] and e.extname not in ('pg_cron', 'timescaledb') order by u.place`;

/** The server's codes for tables, functions, types and schemas that it can't find. */
const isUnknownName = /^(?:42P01|42883|42704|3F000)$/;

/** Sending statements one by one would need a round trip for each. */
const statementsAtOnce = 200;

/**
 * COPY refuses computed columns in its column list, so `copyRows` leaves them out and the copy
 * computes them again. `check` includes them, so that a result that came out differently changes
 * the checksum. The text is empty if no column remains.
 */
const columnsOf = ({ columns }: Table, withComputed: boolean): string =>
    columns
        .filter(({ value }) => withComputed || value.from !== "expression")
        .map(({ name }) => nameInSql("pgsql", name))
        .join(", ");

export const openPgsqlCloner: OpenCloner = async ({ source, copy }) => {
    const original = await openSchemaFetcher(source);
    const { schema, lettingGo } = original;
    let target: Awaited<ReturnType<typeof makePgsqlDatabase>> | undefined;
    // `target` is undefined until `make` has finished, so nothing may call this earlier.
    const inCopy: Side["ask"] = (statement) => target!.ask(statement);
    /**
     * The original's search path. Functions that a check, a computed column or an index calls may name other objects without their schema. The
     * texts of new objects must be read without a path. Otherwise, a function of the user could be taken for a built-in one.
     */
    const [[usualPath] = []] = await original.ask({ text: "select reset_val from pg_settings where name = 'search_path'" });
    // The path last set in the copy's session, which saves a round trip if the same one is wanted
    // again. It starts as undefined, so the first call sends its statement even for the empty
    // path. Changing the path in any way other than `searchIn` would make this value stale.
    let currentPath: unknown;
    const searchIn = async (path: unknown): Promise<void> => {
        if (path !== currentPath) {
            // The argument `false` keeps the path for the whole session. With `true`, it would end
            // with the current transaction, and `currentPath` would be wrong from then on.
            await inCopy({ text: `select set_config('search_path', ${text(String(path))}, false)` });
            currentPath = path;
        }
    };
    /** Extensions that the copy doesn't have, with the reasons. */
    const refused = new Map<string, string>();
    // Filled while `run` creates extensions, and returned by `finish`.
    const settingNotes: string[] = [];

    const [[facts] = []] = await original.ask({ text: databaseFacts });
    // The keys are quoted names, such as `public."Order"`, so `copyRows` has to quote both parts
    // before it looks a table up. A table that isn't found is copied as text, which is slower but
    // also works.
    const ofBytes = new Set((await original.ask({ text: tablesOfBytes })).map(([namespace, name]) => `${namespace}.${name}`));

    /** Moves the copy's sequences past the numbers in its rows, if the login can't read how far the original's are. */
    async function continueAfterRows(unread: readonly string[], objects: readonly SchemaObject[]): Promise<string[]> {
        // Foreign tables are left out, since their rows belong to another server. Columns without
        // a sequence add nothing.
        const moves = objects.flatMap((object) =>
            object.kind === "table" && !("foreign" in object.options)
                ? object.columns.flatMap((column) => {
                      const sequence = sequenceOf("pgsql", path(object), column);
                      return sequence === undefined
                          ? []
                          : continueNumbers("pgsql", sequence, path(object), nameInSql("pgsql", column.name));
                  })
                : [],
        );
        return [
            `Your login may not read ${unread.join(", ")}. In the copy, numbers continue after the highest ones in the rows.`,
            ...(await tryEach(
                moves,
                (move) => inCopy({ text: move }),
                (move) => `A sequence may repeat numbers (${move})`,
            )),
        ];
    }

    // Sets each sequence of the copy to the state of its original. Sequences that the login can't
    // read go to `continueAfterRows` instead, which relies on the rows, so these must have been
    // copied before.
    async function copySequences(objects: readonly SchemaObject[]): Promise<string[]> {
        const all = (await original.ask({ text: sequences })) as [string, string, string | null, string][];
        // Values arrive as text, so the boolean is compared with a string.
        const known = all.filter(([, , , isReadable]) => isReadable === "true");
        const unread = all.filter((one) => !known.includes(one)).map(([name]) => name);
        const notes = unread.length > 0 ? await continueAfterRows(unread, objects) : [];
        for (let at = 0; at < known.length; at += sequencesAtOnce) {
            const some = known.slice(at, at + sequencesAtOnce);
            try {
                // Reads many sequences in one query. Each row carries its index within this batch,
                // because UNION ALL doesn't promise an order: the third sequence yields `select 2,
                // last_value, is_called from …`, and the 2 leads back to its entry in `some`.
                const positions = some.map(([name], number) => `select ${number}, last_value, is_called from ${name}`).join(" union all ");
                const states = await lettingGo(() => original.ask({ text: positions }));
                const texts = states.map(([number, last, isCalled]) => {
                    // `pg_get_serial_sequence` parses its first argument as an identifier but
                    // takes the column literally. That is why `owner` is already quoted by the
                    // catalog, while `column` is the bare name. For a sequence without an identity
                    // column, `owner` is the sequence itself.
                    const [, owner, column] = some[Number(number)]!;
                    const found =
                        column === null
                            ? `to_regclass(${text(owner)})`
                            : `pg_get_serial_sequence(${text(owner)}, ${text(column)})::regclass`;
                    // `is_called` must be carried over, too: with a last value of 5, the next
                    // number is 6 if it is true and 5 if it is false. The condition skips tables
                    // and sequences that were left out of the copy, since `to_regclass` returns
                    // null for an unknown name instead of failing.
                    return `select setval(${found}, ${String(last)}, ${String(isCalled)}) where to_regclass(${text(owner)}) is not null`;
                });
                await inCopy({ text: texts.join(";\n") });
            } catch (error) {
                // The loop goes on, so an error in one batch doesn't keep later sequences from
                // being set.
                notes.push(`Some sequences don't have the same position as in the original: ${(error as Error).message}`);
            }
        }
        return notes;
    }

    // Only tables whose rows are wanted matter here. Row security would otherwise hide rows
    // silently, and the copy would look complete.
    async function checkRights(withRows: readonly Table[]): Promise<void> {
        const closed = (await original.ask({ text: unreadable })) as [string, string][];
        const wanted = closed.filter(([namespace, name]) => withRows.some((table) => table.schema === namespace && table.name === name));
        if (wanted.length > 0) {
            const names = wanted.map((names) => names.join(".")).join(", ");
            throw new Error(`Your login may not read all rows of ${names}. Leave them out, or use another login.`);
        }
    }

    // Copies the rows that users have stored in an extension's own tables. `condition` is empty or
    // a complete WHERE clause, so it can directly follow the table's name. A table that can't be
    // copied results in a note.
    async function copySettings(extension: string): Promise<string[]> {
        const tables = (await original.ask({ text: extensionSettings, parameters: [extension] })) as [string, string, string][];
        return tryEach(
            tables,
            ([table, condition, columns]) =>
                lettingGo(() =>
                    copyStream(
                        original.session,
                        `copy (select ${columns} from ${table} ${condition}) to stdout`,
                        target!.session,
                        `copy ${table} (${columns}) from stdin`,
                        async () => {},
                    ),
                ),
            ([table]) => `The rows of ${table}, which belongs to the extension ${extension}, couldn't be copied`,
        );
    }

    return {
        schema,
        async make(objects, withRows) {
            // This comes first, so that a login without the necessary rights fails before a
            // database is created.
            await checkRights(withRows);
            const { encoding = "UTF8" } = schema.options;
            const { datcollate, datctype, datlocprovider, datlocale, daticulocale } = JSON.parse(String(facts)) as Record<string, string>;
            // Depending on the server, the locale is in one column or the other.
            const locale = { provider: datlocprovider, locale: datlocale ?? daticulocale };
            const extensions = objects.filter(({ kind }) => kind === "extension").map(({ name }) => name);
            target = await makePgsqlDatabase(copy, { encoding, collate: datcollate!, ctype: datctype!, ...locale }, extensions);
        },
        async run(statements) {
            let waiting: string[] = [];
            // Sends the waiting statements as one text. They are first read with an empty path
            // and, only if a name is unknown, once more with the original's path. That helps, for
            // example, if an index calls a function that names a table without its schema.
            const runWaiting = async (): Promise<void> => {
                const text = waiting.join("\n;\n");
                waiting = [];
                await searchIn("");
                await inCopy({ text }).catch(async (error: unknown) => {
                    if (!(error instanceof StatementError && isUnknownName.test(error.code ?? ""))) {
                        throw error;
                    }
                    await searchIn(usualPath);
                    // The whole batch can be repeated because PostgreSQL runs statements sent as
                    // one text in a single transaction, so the failed attempt has left nothing
                    // behind.
                    await inCopy({ text });
                });
            };
            for (const statement of statements) {
                const [, extension] = ofExtension.exec(statement) ?? [];
                if (extension !== undefined) {
                    // What is waiting has to run first to keep the order. The extension's
                    // statement is then sent alone, so its failure can't undo other statements.
                    await runWaiting();
                    // Only an administrator may create some extensions, and many databases don't need theirs.
                    try {
                        await inCopy({ text: statement });
                    } catch (error) {
                        refused.set(extension, (error as Error).message);
                        continue;
                    }
                    settingNotes.push(...(await copySettings(extension)));
                    continue;
                }
                waiting.push(statement);
                // 450 statements are sent as 200 and 200 here, and the last 50 after the loop.
                if (waiting.length === statementsAtOnce) {
                    await runWaiting();
                }
            }
            await runWaiting();
        },
        async copyRows(table, told) {
            // A partitioned table has no rows itself, as they are in its partitions, and those of
            // a foreign table are on another server.
            if ("partition by" in table.options || "foreign" in table.options) {
                return;
            }
            // Inserting rows evaluates checks, computed columns and indexes, whose functions may
            // need this path.
            await searchIn(usualPath);
            const names = columnsOf(table, false);
            // Without any names, the parentheses must go, too, because `()` is a syntax error.
            const columns = names && ` (${names})`;
            const name = `${nameInSql("pgsql", table.schema)}.${nameInSql("pgsql", table.name)}`;
            // Both COPY statements must use the same form, or the copy couldn't read the stream.
            const form = ofBytes.has(name) ? " (format binary)" : "";
            await lettingGo(() =>
                copyStream(
                    original.session,
                    `copy ${path(table)}${columns} to stdout${form}`,
                    target!.session,
                    `copy ${path(table)}${columns} from stdin${form}`,
                    told,
                ),
            );
        },
        async finish(objects) {
            const notes = [...target!.notes, ...settingNotes, ...(await copySequences(objects))];
            notes.push(...[...refused].map(([extension, why]) => `The extension ${extension} couldn't be created: ${why}`));
            // Settings of a database take effect in sessions that start later, so they don't
            // change the path of this one.
            const settings = await original.ask({ text: ownSettings, parameters: [nameInSql("pgsql", copy.name)] });
            notes.push(
                ...(await tryEach(
                    settings.map(([statement]) => String(statement)),
                    (statement) => inCopy({ text: statement }),
                    (statement) => `A setting of the database couldn't be copied (${statement})`,
                )),
            );
            // ANALYZE evaluates the expressions of indexes, so their functions may need the usual
            // path. Without it, the planner would have no statistics about the new rows yet.
            await searchIn(usualPath);
            await inCopy({ text: "analyze" });
            // As in the original's session, so that both write the names in values in the same way.
            await searchIn("");
            return [...notes, ...(await unwrittenObjects("pgsql", original.ask))];
        },
        grant: () => pgsqlRights(original, inCopy),
        async check(table, withRows) {
            // Adding up the hashes makes the order of the rows irrelevant, and duplicate rows
            // still count. The sum of bigint values is numeric, so it can't overflow. Without any
            // rows, it is null.
            const hash = withRows ? `sum(hashtextextended(row(${columnsOf(table, true)})::text, 0))` : "null";
            // `only` leaves out the rows of child tables, as COPY does for a table.
            const question = { text: `select count(*), ${hash} from only ${path(table)}` };
            // Without rows to compare, just the copy is counted, and the original isn't asked.
            if (!withRows) {
                const [[rows] = []] = await inCopy(question);
                return { rows: Number(rows) };
            }
            const check = await compareSides(
                lettingGo(() => original.ask(question)),
                inCopy(question),
            );
            // Agreement is only conclusive if there are rows. A table that was emptied during the
            // clone seems to have 0 rows in the original's transaction and has 0 in the copy, so
            // both sides would match although rows are missing.
            if (check.rows > 0 && check.difference === undefined) {
                return check;
            }
            const [[isEmptied] = []] = await original.ask({ text: emptied, parameters: [table.schema, table.name] });
            return isEmptied === "true" ? { ...check, difference: emptiedMeanwhile } : check;
        },
        cancel() {
            // Either session may be busy. The copy's doesn't exist yet if `make` hasn't finished.
            original.session.cancel();
            target?.session.cancel();
        },
        async close() {
            // Waits for both sessions even if closing one fails, and doesn't reject, so an earlier
            // error isn't replaced by one from closing.
            await Promise.allSettled([original.session.close(), target?.session.close()]);
        },
    };
};
