import { nameInSql } from "../../../language/sqlNames.ts";
import { quotedText } from "../../../language/sqlTexts.ts";
import { continueNumbers } from "../../ddl/continueNumbers.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import { openEngineSession } from "../../sessions/openEngineSession.ts";
import { isRowsFault, refusalOf } from "./pgsqlRefusals.ts";
import { CopyBatch, copiedRows, isPlain } from "./copyBatch.ts";
import { openWriter } from "./openWriter.ts";
import { deletedByTrigger, writeAroundRefusals, type ForeignKey, type OpenRowWriter, type Refusal, type RefusedRow } from "./rowWriter.ts";

/**
 * Which columns the database computes, the sequences of the others, and the checks on a single column. A sequence doesn't always belong to
 * its column, and may count within texts such as ORD-17, which don't say how far it is.
 */
const columnFacts = `
    select a.attname, a.attgenerated <> '', s.name,
        (select json_agg(c.conname) from pg_constraint c where c.conrelid = a.attrelid and c.contype = 'c' and c.conkey = array[a.attnum])
    from pg_attribute a left join lateral (select coalesce(pg_get_serial_sequence($1, a.attname), (
        select c.oid::regclass::text from pg_attrdef v join pg_depend d on d.classid = 'pg_attrdef'::regclass and d.objid = v.oid
            join pg_class c on d.refclassid = 'pg_class'::regclass and c.oid = d.refobjid and c.relkind = 'S'
        where v.adrelid = a.attrelid and v.adnum = a.attnum limit 1)) as name
        where exists (select from pg_type where oid = a.atttypid and typcategory = 'N')) s on true
    where a.attrelid = $1::regclass and a.attnum > 0 and not a.attisdropped`;

/**
 * Whether the table refers to itself, whether it has rules for new rows, whether its row security applies to the user, and whether it has
 * triggers. COPY fires triggers but ignores rules, and the server refuses it where row security applies.
 */
const tableFacts = `
    select exists (select from pg_constraint where contype = 'f' and conrelid = $1::regclass and confrelid = conrelid),
        exists (select from pg_rewrite where ev_class = $1::regclass and ev_type = '3' and ev_enabled in ('O', 'A')),
        row_security_active($1::regclass), exists (select from pg_trigger where tgrelid = $1::regclass and not tgisinternal)`;

/**
 * The foreign keys to other tables. Where row security hides rows of the other table, a query can't tell whether they exist.
 */
const foreignKeysOf = `
    select c.conname, c.confrelid::regclass::text,
        json_agg(json_build_array(a.attname, b.attname, format_type(b.atttypid, b.atttypmod)) order by k.at)
    from pg_constraint c, unnest(c.conkey, c.confkey) with ordinality k(own, other, at), pg_attribute a, pg_attribute b
    where c.conrelid = $1::regclass and c.contype = 'f' and c.confrelid <> c.conrelid and not row_security_active(c.confrelid)
        and a.attrelid = c.conrelid and a.attnum = k.own and b.attrelid = c.confrelid and b.attnum = k.other
    group by c.conname, c.confrelid`;

/** Takes the rows first if they can't be copied into the table itself. */
const staged = "pelquin_rows";
/** The error code for a row that the table's row security refuses. */
const noPrivilege = "42501";
/** The error codes for statements that the table or the user's privileges don't allow. */
const notPossible = /^(?:0A|42|55)/;

export const openPgsqlWriter: OpenRowWriter = (target, columns, signal) =>
    openWriter(target, signal, openEngineSession, async ({ ask, transaction, changedRows }) => {
        const { path } = transaction;
        await transaction.begin(target.isNew ? columns : undefined);
        const facts = (await ask({ text: columnFacts, parameters: [path] })) as [string, ...(string | null)[]][];
        const columnOfCheck = new Map(
            facts.flatMap(([name, , , checks]) => (JSON.parse(checks ?? "[]") as string[]).map((check): [string, string] => [check, name])),
        );
        const references = (await ask({ text: foreignKeysOf, parameters: [path] })) as [string, string, string][];
        const foreignKeys = new Map(
            references.map(([name, table, pairs]) => [name, { table, columns: JSON.parse(pairs) as ForeignKey["columns"] }]),
        );
        const computed = new Set(facts.filter(([, isComputed]) => isComputed === "true").map(([name]) => name));
        const given = columns.flatMap(({ name, type }, at) =>
            computed.has(name) ? [] : { name, at, isBytes: type.kind === "binary", isPlain: isPlain(type) },
        );
        const placeOf = (column: string | undefined): number => given.findIndex(({ name }) => name === column);
        const names = given.map(({ name }) => nameInSql("pgsql", name)).join(", ");

        /** The rows of the next batch in the format of COPY. Separate strings would keep the garbage collector busy. */
        let waiting: Buffer[] = [];
        let waitingRows = 0;

        /** Deferred constraints are checked immediately, so that the refused row is known. */
        await ask({ text: "set constraints all immediate; savepoint part" });
        const [[refersToItself, hasRules, isSecured, hasTriggers] = []] = await ask({ text: tableFacts, parameters: [path] });
        const isStaged = isSecured === "true";
        const insert = `insert into ${path} (${names}) overriding system value select * from pg_temp.${staged}`;
        if (isStaged) {
            await ask({ text: `create temporary table ${staged} on commit drop as select ${names} from ${path} with no data` });
            // Without any rows, this only fails if the user may not add rows at all.
            await ask({ text: insert });
        }
        let passedOver = 0;
        let added = 0;
        /** Whether a refused row has made the transaction unusable since the savepoint. */
        let isFailed = false;

        /** Returns the beginning of the next message, which saves a round trip for each refused row. */
        function goBack(): string {
            const text = isFailed ? "rollback to savepoint part; " : "";
            isFailed = false;
            return text;
        }

        async function send(rows: readonly Buffer[]): Promise<void> {
            // Sent together, these cost one round trip.
            const text = `${goBack()}release savepoint part; savepoint part; copy ${isStaged ? `pg_temp.${staged}` : path} (${names}) from stdin`;
            let before = changedRows();
            await ask({ text, rows });
            if (isStaged) {
                before = changedRows();
                await ask({ text: `${insert}; truncate pg_temp.${staged}` });
            }
            added += changedRows() - before;
        }

        async function copy(batch: CopyBatch, from: number, to: number): Promise<Refusal | undefined> {
            try {
                await send(batch.rows(from, to));
                return undefined;
            } catch (error) {
                if (!(error instanceof StatementError) || !(isRowsFault(error) || (isStaged && error.code === noPrivilege))) {
                    throw error;
                }
                isFailed = true;
                return refusalOf(error, from, {
                    table: isStaged ? staged : target.table,
                    columnOfCheck,
                    foreignKeys,
                    rowWith: (column, value) => batch.rowWith(placeOf(column), value, from),
                });
            }
        }

        /**
         * Adds the rows of a batch except for those whose key is taken, and returns the numbers of these. Otherwise each of them would cost
         * a round trip. Returns undefined if that isn't possible, for example because the server refuses a row for another reason.
         */
        async function addNew(batch: CopyBatch, key: readonly string[]): Promise<number[] | undefined> {
            if (isStaged || hasRules === "true" || hasTriggers === "true" || key.some((name) => placeOf(name) < 0)) {
                return undefined;
            }
            const columns = key.map((name) => nameInSql("pgsql", name));
            const [list, areGiven, areSame] = [
                columns.join(", "),
                columns.map((name) => `s.${name} is not null`).join(" and "),
                columns.map((name) => `a.${name} = s.${name}`).join(" and "),
            ];
            const rows = `pg_temp.${staged}`;
            try {
                await ask({
                    text: `${goBack()}release savepoint part; savepoint part; create temporary table ${staged} on commit drop as select ${names} from ${path} with no data;
                        alter table ${rows} add pelquin_row int generated always as identity; copy ${rows} (${names}) from stdin`,
                    rows: batch.rows(0, batch.count),
                });
                const [[count, taken] = []] = await ask({
                    text: `with added as (insert into ${path} (${names}) overriding system value select ${names} from ${rows} order by pelquin_row
                            on conflict (${list}) do nothing returning ${list})
                        select (select count(*) from added), coalesce(json_agg(pelquin_row - 1 order by pelquin_row), '[]')
                        from (select *, row_number() over (partition by ${list} order by pelquin_row) as nth from ${rows}) s
                        where ${areGiven} and (nth > 1 or not exists (select from added a where ${areSame})); drop table ${rows}`,
                });
                const numbers = JSON.parse(String(taken)) as number[];
                if (Number(count) + numbers.length === batch.count) {
                    added += Number(count);
                    return numbers;
                }
            } catch (error) {
                if (!(error instanceof StatementError) || !(isRowsFault(error) || notPossible.test(error.code ?? ""))) {
                    throw error;
                }
            }
            isFailed = true;
            return undefined;
        }

        /** Returns the numbers of the rows that refer to missing rows of another table, as far as a single query can tell. */
        async function rowsWithout(batch: CopyBatch, { table, columns: pairs }: ForeignKey): Promise<number[]> {
            const places = pairs.map(([own]) => placeOf(own));
            if (isStaged || hasTriggers === "true" || places.includes(-1)) {
                return [];
            }
            const rowsOf = new Map<string, number[]>();
            for (let row = 0; row < batch.count; row++) {
                const values = places.map((at) => batch.value(row, at));
                if (!values.includes(null)) {
                    const key = JSON.stringify(values);
                    const rows = rowsOf.get(key) ?? [];
                    rows.push(row);
                    rowsOf.set(key, rows);
                }
            }
            const keys = [...rowsOf.keys()];
            const same = pairs.map(([, other, type], at) => `p.${nameInSql("pgsql", other)} = (v ->> ${at})::${type}`);
            const text = `select n - 1 from json_array_elements($1::json) with ordinality r(v, n) where not exists (select from ${table} p where ${same.join(" and ")})`;
            try {
                await ask({ text: goBack() });
                const missing = await ask({ text, parameters: [`[${keys.join()}]`] });
                return missing.flatMap(([number]) => rowsOf.get(keys[Number(number)]!)!);
            } catch (error) {
                if (!(error instanceof StatementError) || !(isRowsFault(error) || notPossible.test(error.code ?? ""))) {
                    throw error;
                }
                isFailed = true;
                return [];
            }
        }

        /** Writes the rows of a batch except for some that the server refuses for the same reason. */
        async function writeOthers(batch: CopyBatch, { column, why }: Refusal, alike: readonly number[]): Promise<RefusedRow[]> {
            const left = new Set(alike);
            const others = Array.from({ length: batch.count }, (_, row) => row).filter((row) => !left.has(row));
            const rest = new CopyBatch(
                others.flatMap((row) => batch.rows(row, row + 1)),
                others.length,
            );
            const refused = others.length > 0 ? await write(rest) : [];
            return [
                ...alike.map((row) => ({ row, column: column!, why })),
                ...refused.map((refusal) => ({ ...refusal, row: others[refusal.row]! })),
            ].toSorted((one, other) => one.row - other.row);
        }

        async function write(batch: CopyBatch): Promise<RefusedRow[]> {
            const first = await copy(batch, 0, batch.count);
            if (!first) {
                return [];
            }
            const alike = first.missing ? await rowsWithout(batch, first.missing) : [];
            if (alike.length > 0) {
                return writeOthers(batch, first, alike);
            }
            const taken = first.takenKey && (await addNew(batch, first.takenKey));
            const refused = taken
                ? taken.map((row) => ({ row, column: first.column!, why: first.why }))
                : await writeAroundRefusals(batch.count, (from, to) => copy(batch, from, to));
            if (isFailed) {
                await ask({ text: goBack() });
            }
            return refused;
        }

        /** Advances the sequences. Otherwise the next row that takes its number from the database would collide with an imported one. */
        async function countOn(): Promise<string[]> {
            const notes = hasRules === "true" && !isStaged ? [`The rules of ${target.table} weren't applied to the rows.`] : [];
            if (hasTriggers === "true") {
                const deleted = "select pg_stat_get_xact_tuples_deleted($1::regclass)";
                const [[count] = []] = await ask({ text: deleted, parameters: [path] });
                notes.push(...(Number(count) > 0 ? [deletedByTrigger(target.table)] : []));
            }
            for (const [name, , sequence] of facts) {
                if (sequence && given.some((column) => column.name === name)) {
                    const [count] = continueNumbers("pgsql", quotedText("pgsql", sequence), path, nameInSql("pgsql", name));
                    await ask({ text: `savepoint count; ${count}` }).catch(async (error: Error) => {
                        await ask({ text: "rollback to savepoint count" });
                        notes.push(`${name} doesn't continue from the imported rows: ${error.message}.`);
                    });
                }
            }
            return notes;
        }

        return {
            refersToItself: refersToItself === "true",
            passedOver: () => passedOver,
            finish: countOn,
            add(rows) {
                waiting.push(copiedRows(rows, given));
                waitingRows += rows.length;
            },
            take() {
                const batch = new CopyBatch(waiting, waitingRows);
                [waiting, waitingRows] = [[], 0];
                return async () => {
                    const before = added;
                    const refused = await write(batch);
                    passedOver += batch.count - refused.length - (added - before);
                    return refused.map((refusal) => {
                        const at = placeOf(refusal.column);
                        return at < 0 ? refusal : { ...refusal, value: batch.value(refusal.row, at) };
                    });
                };
            },
        };
    });
