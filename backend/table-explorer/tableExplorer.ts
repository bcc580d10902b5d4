/*
 * Answers the requests with which a window reads, edits and scripts the rows of a table in a tab.
 * Most handlers first look the table up in one shared `TabTables`: `find` returns what is known
 * about it, and `within` runs a reading callback under a name such as "rows" or "details". Saving
 * takes another way, with a session of its own and notes under an id, from which `outcome` can
 * later work out what was saved until `forgetSave` drops them. Relations that are added here are
 * kept as annotations of the connection and database.
 */
import { nameInSql } from "../../language/sqlNames.ts";
import type { Handlers } from "../../desktop/requests.ts";
import { valueInParts } from "../binary-value/binaryParts.ts";
import type { FileProcess } from "../files/fileProcess.ts";
import { wholePath } from "../files/folders.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import type { Relation } from "../schema-overview/schemaAnnotationTypes.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import { changedTable, keyCondition } from "./changeGenerator/changeUtils.ts";
import { writtenEdits } from "./changeGenerator/index.ts";
import { declaredSrids, hasDeclaredSrids } from "./declaredSrids.ts";
import { explorerProviders } from "./explorerProviders.ts";
import { knownObjects } from "./knownObjects.ts";
import { findOutcome } from "./lostSave.ts";
import { TableQueries } from "./pageQuery.ts";
import { readPage } from "./readPage.ts";
import { choicesOf, countRelated, labelsOf } from "./relatedRows.ts";
import type { TableExplorerRequests } from "./requests.ts";
import { ChangeRun } from "./saveChanges.ts";
import type { SaveNotes } from "./saveNotes.ts";
import { tableScript } from "./tableScripts.ts";
import { TabTables, type TabTablesSurroundings } from "./tabTables.ts";
import { wholeValues } from "./wholeValues.ts";

interface Surroundings extends TabTablesSurroundings {
    saves: SaveNotes;
    processes: Processes;
    files: FileProcess;
}

/**
 * The column lists are arrays, which `===` would compare by identity, so the parts are compared as
 * JSON. The order of the columns counts: a relation from (a, b) isn't the same as one from (b, a).
 */
const isSameRelation = (one: Relation, other: Relation): boolean =>
    (["schema", "table", "columns", "targetSchema", "targetTable", "targetColumns"] as const).every(
        (part) => JSON.stringify(one[part]) === JSON.stringify(other[part]),
    );

export function createTableExplorer(surroundings: Surroundings): Handlers<TableExplorerRequests> {
    const { saves, processes, files, open, targetOf, metaInfo, annotations } = surroundings;
    const tables = new TabTables(surroundings);

    // Takes a function rather than a finished list, so that the change starts from the annotations
    // that `annotations.change` hands over. The spread keeps the other annotations, which would
    // otherwise be lost with each changed relation.
    const changeRelations = (
        connection: string,
        database: string | undefined,
        change: (relations: Relation[]) => Relation[],
    ): Promise<void> =>
        annotations.change(connection, database, (before) => ({ ...before, looseRelations: change(before.looseRelations) }));

    return {
        shape: {
            async lasting({ signal }, tab, place, isNew) {
                const { from, shape } = await tables.find(tab, place, signal, isNew);
                return { ...shape, from };
            },
        },
        page: {
            lasting: ({ signal }, tab, place, query, after, count) =>
                tables.within(tab, place, "rows", signal, (table) => readPage(table, query, after, count)),
        },
        count: {
            lasting: ({ signal }, tab, place, query) =>
                tables.within(tab, place, "total", signal, async (table) => {
                    // Takes the first value of the first row. The default keeps the destructuring
                    // from throwing if there is no row.
                    const [[count] = []] = await table.session.rows(new TableQueries(table).count(query), { signal });
                    return Number(count);
                }),
        },
        value: {
            async lasting({ signal }, tab, place, key, column) {
                const [value] = await tables.within(tab, place, "rows", signal, (table) => wholeValues(table, [key], column));
                // Only undefined stands for a missing row. A null passes this check and is
                // returned as the value.
                if (value === undefined) {
                    throw new Error("This row no longer exists. Refresh the table.");
                }
                return value;
            },
        },
        values: {
            async lasting({ signal }, tab, place, keys, column) {
                const values = await tables.within(tab, place, "details", signal, (table) => wholeValues(table, keys, column));
                // Unlike in `value`, a missing row doesn't fail the request. Its place is filled
                // with null, so the other values keep their positions: [x, undefined, y] becomes
                // [x, null, y].
                return values.map((value) => value ?? null);
            },
        },
        srids: {
            async lasting({ signal }, tab, place) {
                const { engine } = await tables.find(tab, place, signal);
                // For engines without declared SRIDs, the answer is an empty list, and `within`
                // isn't called.
                return hasDeclaredSrids(engine) ? tables.within(tab, place, "details", signal, declaredSrids) : [];
            },
        },
        valueToFile: {
            async lasting({ signal, send }, tab, place, key, column, typed) {
                const known = await tables.find(tab, place, signal);
                const { engine, shape } = known;
                const table = changedTable(known);
                // Shared by all calls of `where`, which collect the key's values here while the
                // text is written. The statement must therefore be built before it is sent
                // together with these parameters.
                const values = { parameters: [] };
                // A function, because each use of the condition needs its own parameters. If a
                // statement contains it twice, and the key has one value that is passed as a
                // parameter, two parameters are collected.
                const where = (): string => keyCondition(table, key, (of, value) => explorerProviders[engine].value(of, value, values));
                const text = valueInParts(engine, table.path, nameInSql(engine, shape.columns[column]!.name), where);
                const file = wholePath(typed);
                // Checked before the job starts, so that nothing is read from the database for a
                // path that is already taken.
                if (await files.ask("look", file)) {
                    throw new Error(`${file} already exists.`);
                }
                // The job gets a target with the tab's database instead of one of the tab's
                // sessions, and reports its progress through `send`.
                const target = inDatabase(await targetOf(place.connection), place.database);
                const order = { target, statement: { text, ...values }, file };
                return doJob(processes, "valueFile", order, signal, (written) => void send(written));
            },
        },
        wholeQuery: {
            async lasting({ signal }, tab, place, query) {
                const table = await tables.find(tab, place, signal);
                // With other settings, the same filter may find other rows.
                const { reads } = explorerProviders[table.engine];
                // The settings come first, as they must be in force when the query runs. For
                // engines without `reads`, the list contains only the query.
                return [...(reads ? [{ text: reads }] : []), new TableQueries(table).all(query)];
            },
        },
        labels: {
            // `reference` is a position in `shape.references`, so it is only meaningful for the
            // shape from which the window took it. The same is true for `choices`.
            lasting: ({ signal }, tab, place, reference, values) =>
                tables.within(tab, place, "details", signal, (table) => labelsOf(table, table.shape.references[reference]!, values)),
        },
        choices: {
            lasting: ({ signal }, tab, place, reference, typed) =>
                tables.within(tab, place, "details", signal, (table) => choicesOf(table, table.shape.references[reference]!, typed)),
        },
        related: {
            lasting: ({ signal, send }, tab, place, row) =>
                tables.within(tab, place, "details", signal, (table) => countRelated(table, row, (count) => void send(count))),
        },
        written: {
            // Uses the same `changedTable` as `save`, but opens no session for the changes.
            lasting: async ({ signal }, tab, place, edits) => writtenEdits(changedTable(await tables.find(tab, place, signal)), edits),
        },
        save: {
            lasting: ({ signal, send }, tab, place, edits, id) =>
                saves.during(id, async (note) => {
                    // The table is looked up before the session is opened, so a failure here
                    // leaves nothing to close.
                    const table = changedTable(await tables.find(tab, place, signal));
                    // This session lasts for one save only, so its settings and its transaction
                    // can't carry over to the sessions that read the tab's rows.
                    const session = await open(place.connection, place.database, signal, { takesSeveral: true });
                    try {
                        // The `await` is necessary: without it, `finally` would close the session
                        // while the changes are still being saved.
                        return await new ChangeRun(session, table, files, signal, note).save(edits, (done) => void send(done));
                    } finally {
                        await session.close();
                    }
                }),
        },
        outcome: {
            async lasting({ signal }, tab, place, id) {
                const note = await saves.read(id);
                // Without a note, nothing is known about this save, so no edit is reported as
                // saved or unclear.
                if (!note) {
                    return { saved: [], unclear: [] };
                }
                const table = changedTable(await tables.find(tab, place, signal));
                // Passed as a function, so that no session is opened unless `findOutcome` asks for
                // one.
                return findOutcome(note, table, () => open(place.connection, place.database, signal));
            },
        },
        forgetSave: (id) => saves.forget(id),
        script: {
            lasting: ({ signal }, tab, place, kind) =>
                tables.within(tab, place, "rows", signal, async (table) =>
                    tableScript(kind, table, await knownObjects(metaInfo, table.engine, place, signal)),
                ),
        },
        // An equal relation is removed first, so adding the same one twice leaves a single entry,
        // at the end of the list.
        addRelation: (connection, database, relation) =>
            changeRelations(connection, database, (relations) => [
                ...relations.filter((other) => !isSameRelation(other, relation)),
                relation,
            ]),
        removeRelation: (connection, database, relation) =>
            changeRelations(connection, database, (relations) => relations.filter((other) => !isSameRelation(other, relation))),
        end: (tab) => tables.end(tab),
    };
}
