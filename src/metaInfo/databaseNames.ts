import { startDatabase, type SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { Column, ObjectName, SchemaObject, Table, View } from "../../backend/metaInfo/schemaModel.ts";
import type { Completion, Offer } from "../../language/parseClient.ts";
import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import { quotedText } from "../../language/sqlTexts.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { usualSchema, type DatabasePlace } from "../connections/databasePlace.ts";
import { sessionOf } from "../sessions/sessionStore.ts";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import { databaseOf, followDatabase, listDatabases, loadObjects, metaInfoRequests, useMetaInfoStore } from "./metaInfoStore.ts";

/** In milliseconds. How long completion waits for the back end. The editor asks again with the next letter. */
const patience = 50;
/** In milliseconds. How long an explanation waits: nothing asks for it again while the mouse rests. */
const patienceOfMouse = 5000;
/** Longer lists aren't useful. Typing another letter narrows them down. */
const mostNames = 200;

type WithColumns = Table | View;

/** Where a script's names lead. */
interface ScriptPlace extends DatabasePlace {
    isConnected: boolean;
}

/** Whether the connection's sessions can start in any of several databases, or schemas in Oracle. A SQLite file is only one. */
export const namesDatabase = ({ engine }: SavedConnection): boolean => engine !== "sqlite";

/** How many names come before a table if the first one is its database. In PostgreSQL, other databases can't be named. */
const namesOfDatabase: Partial<Record<EngineId, number>> = { mysql: 1, oracle: 1, mssql: 2 };

/** Returns undefined for a script without a connection. Starts to watch the database, which is only read if the tab is connected. */
function placeOf(tabId: string): ScriptPlace | undefined {
    const state = useWorkspaceStore.getState().getTab(tabId)?.state as { connection?: string; database?: string } | undefined;
    const connection = connectionOf(state?.connection);
    if (!connection) {
        return undefined;
    }
    const session = sessionOf(tabId).state;
    // The latest session may belong to a connection or database that is no longer the chosen one.
    const isOwn = session.connection === connection.id;
    const isConnected = isOwn && (session.phase === "idle" || session.phase === "running");
    const last = isOwn ? session.database : undefined;
    const next = state?.database ?? startDatabase(connection);
    const database = namesDatabase(connection) ? (isConnected ? (last ?? next) : (next ?? last)) : undefined;
    followDatabase(connection.id, database, isConnected);
    return { connection, database, isConnected };
}

/** Loads the names before the user types them. */
export function learnDatabase(tabId: string): void {
    placeOf(tabId);
}

/** Reads the structure of the tab's database again. */
export function refreshDatabase(tabId: string): void {
    const place = placeOf(tabId);
    if (place) {
        metaInfoRequests.renew(place.connection.id, place.database);
    }
}

const isSame = (one: string, other: string): boolean => one.toUpperCase() === other.toUpperCase();

/** Better matches have lower numbers. Infinity means no match. */
function distance(name: string, typed: string): number {
    const at = name.toUpperCase().indexOf(typed.toUpperCase());
    return at < 0 ? Infinity : (at === 0 ? 0 : /[_\s]/.test(name.charAt(at - 1)) ? 1 : 2) + name.length / 1000;
}

const soon = <Value>(promise: Promise<Value>, wait = patience): Promise<Value | undefined> =>
    Promise.race([
        promise.catch(() => undefined),
        new Promise<undefined>((resolve) => {
            setTimeout(resolve, wait);
        }),
    ]);

const hasColumns = (object: SchemaObject): object is WithColumns => "columns" in object;

/** The databases on the server. Empty until they have been read. */
function databasesBeside({ connection, isConnected }: ScriptPlace): readonly string[] {
    const list = useMetaInfoStore.getState().lists.get(connection.id);
    if (list === undefined && isConnected && namesDatabase(connection)) {
        void listDatabases(connection.id);
    }
    return Array.isArray(list) ? list : [];
}

/**
 * Finds what stands before a name's last dot: a schema, or another database as in `hr.staff` in MySQL and `hr.dbo.staff` in SQL Server.
 * Returns undefined if there is no such database.
 */
function placeBehind(place: ScriptPlace, owners: readonly string[]): { place: ScriptPlace; schema?: string } | undefined {
    const { connection } = place;
    const ownersOfDatabase = namesOfDatabase[connection.engine] ?? Infinity;
    const schema = connection.engine === "mysql" ? undefined : owners.at(-1);
    const named = owners.at(-ownersOfDatabase);
    if (owners.length < ownersOfDatabase || named === undefined || isSame(named, place.database ?? "")) {
        return { place, schema };
    }
    const database = databasesBeside(place).find((other) => isSame(other, named));
    if (database === undefined) {
        return undefined;
    }
    followDatabase(connection.id, database, place.isConnected);
    return { place: { ...place, database }, schema };
}

interface FoundTable {
    place: DatabasePlace;
    table: WithColumns;
}

/** Finds a table or view by its name in a statement, with or without a schema. */
async function tableNamed(from: ScriptPlace, path: readonly string[], wait = patience): Promise<FoundTable | undefined> {
    const { place, schema } = placeBehind(from, path.slice(0, -1)) ?? {};
    if (!place) {
        return undefined;
    }
    const { connection, database } = place;
    const named = databaseOf(connection.id, database).names.filter(
        (object) =>
            kindOffered[object.kind] === "table"
            && isSame(object.name, path.at(-1)!)
            && (schema === undefined || isSame(object.schema, schema)),
    );
    const object = named.find((one) => one.schema === usualSchema(place)) ?? named[0];
    const [table] = (object && (await soon(loadObjects(connection.id, database, [object]), wait))) ?? [];
    return table && hasColumns(table) ? { place, table } : undefined;
}

const kindOffered: Partial<Record<ObjectName["kind"], "table" | "function" | "procedure">> = {
    table: "table",
    view: "table",
    "materialized view": "table",
    synonym: "table",
    function: "function",
    aggregate: "function",
    procedure: "procedure",
};

/** People use the same few tables again and again: those whose columns have been loaded, and the ones that their foreign keys lead to. */
function nearTables(objects: Iterable<SchemaObject>): (object: ObjectName) => boolean {
    const near = new Set<string>();
    for (const object of objects) {
        near.add(JSON.stringify([object.schema, object.name]));
        for (const { targetSchema, targetTable } of object.kind === "table" ? object.foreignKeys : []) {
            near.add(JSON.stringify([targetSchema, targetTable]));
        }
    }
    return ({ schema, name }) => near.has(JSON.stringify([schema, name]));
}

function objectOffers(
    { connection, database }: DatabasePlace,
    typed: string,
    score: number,
    fits: (object: ObjectName) => boolean,
    withSchema: boolean,
): Offer[] {
    const { names, objects } = databaseOf(connection.id, database);
    const usual = usualSchema({ connection, database });
    const isNear = nearTables(objects.values());
    // Of two tables with the same name, the one that needs no schema comes first.
    const farther = ({ schema }: ObjectName): number => (usual === undefined || schema === usual ? 0 : 0.1);
    return names
        .filter((object) => kindOffered[object.kind] && fits(object))
        .map((object) => ({ object, far: distance(object.name, typed) }))
        .filter(({ far }) => far < Infinity)
        .map(({ object, far }) => ({ object, far: far + (isNear(object) ? 0 : 0.3) + farther(object) }))
        .toSorted((one, other) => one.far - other.far)
        .slice(0, mostNames)
        .map(({ object: { kind, schema, name }, far }) => ({
            text: name,
            written:
                withSchema && usual !== undefined && schema !== usual
                    ? `${nameInSql(connection.engine, schema)}.${nameInSql(connection.engine, name)}`
                    : nameInSql(connection.engine, name),
            kind: kindOffered[kind] === "table" ? "table" : "function",
            detail: schema,
            score: score - far / 10,
        }));
}

/** The schemas of the database. In MySQL and Oracle, these are what the window calls databases. */
function schemaOffers(place: ScriptPlace, typed: string, score: number): Offer[] {
    const { connection, database } = place;
    const schemas =
        namesOfDatabase[connection.engine] === 1
            ? databasesBeside(place)
            : new Set(databaseOf(connection.id, database).names.flatMap(({ kind, schema }) => (kindOffered[kind] ? schema : [])));
    return [...schemas]
        .map((name) => ({ name, far: distance(name, typed) }))
        .filter(({ name, far }) => name !== "" && far < Infinity)
        .map(({ name, far }) => ({ text: name, written: nameInSql(connection.engine, name), kind: "schema", score: score - far / 10 }));
}

/** The columns of the tables that were used before, for a query that doesn't name its tables yet. */
function usedColumns({ connection, database }: DatabasePlace, typed: string, score: number): Offer[] {
    const found = new Map<string, Offer>();
    for (const object of databaseOf(connection.id, database).objects.values()) {
        for (const { name } of hasColumns(object) ? object.columns : []) {
            const far = distance(name, typed);
            if (far < Infinity) {
                const written = nameInSql(connection.engine, name);
                found.set(name, { text: name, written, kind: "column", detail: object.name, score: score - far / 10 });
            }
        }
    }
    return [...found.values()].toSorted((one, other) => other.score - one.score).slice(0, mostNames);
}

const behindComparison = /([\w$#\u0080-\uFFFF]+)["`\]]?\s*(?:=|<>|!=|\bin\s*\()\s*(?:'[^']*'\s*,\s*)*$/i;

/** The allowed values of a column, for completion after a comparison. */
async function valueOffers(before: string, tables: readonly FoundTable[]): Promise<Offer[]> {
    const [, column] = behindComparison.exec(before) ?? [];
    const found = column === undefined ? undefined : tables.find(({ table }) => table.columns.some(({ name }) => isSame(name, column)));
    if (!found) {
        return [];
    }
    const { table, place } = found;
    const { connection, database } = place;
    const { name } = table.columns.find((other) => isSame(other.name, column!))!;
    const values = await soon(metaInfoRequests.columnValues(connection.id, database, table, name));
    return (values ?? []).map((value, at) => ({
        text: quotedText(connection.engine, value),
        kind: "value",
        detail: name,
        score: 100 - at / 100,
    }));
}

const qualifiers = /(?:(?:[\w$#\u0080-\uFFFF]+|"[^"\n]+"|\[[^\]\n]+\]|`[^`\n]+`)\s*\.\s*)+$/;
const qualifier = /"[^"]+"|\[[^\]]+\]|`[^`]+`|[^\s.]+/g;

/** How much the score of a column rises if the script already uses it. This counts more than the order of the columns in their table. */
const gainOfUse = 0.05;

/** Adds names from the database to the completions of a script. `before` is the text before the word that is being typed. */
export async function withDatabaseNames(tabId: string, completion: Completion, before: string, typed: string): Promise<Completion> {
    const place = placeOf(tabId);
    if (!place) {
        return completion;
    }
    const { names, columnsOf, precedesTables, used = [] } = completion;
    const tables = await Promise.all(columnsOf.map(({ table }) => tableNamed(place, table)));
    const offers = [
        ...completion.offers,
        ...(await valueOffers(
            before,
            tables.filter((found) => found !== undefined),
        )),
    ];
    // The names of a query's results hide the columns.
    const hidden = new Set(completion.offers.filter(({ kind, of }) => kind === "column" && !of).map(({ text }) => text.toUpperCase()));
    for (const [index, { score, of }] of columnsOf.entries()) {
        const columns = tables[index]?.table.columns ?? [];
        offers.push(
            ...columns
                .filter(({ name }) => !hidden.has(name.toUpperCase()))
                .map(({ name, type }, at): Offer => ({
                    text: name,
                    written: nameInSql(place.connection.engine, name),
                    kind: "column",
                    detail: type,
                    score: score - at / 1000 + (used.includes(name.toUpperCase()) ? gainOfUse : 0),
                    of,
                })),
        );
    }
    const [qualified] = qualifiers.exec(before) ?? [];
    const wanted = new Set(names.kinds);
    if (qualified !== undefined) {
        const owners = (qualified.match(qualifier) ?? []).map((name) => name.replace(/^["[`]|["\]`]$/g, ""));
        const found = placeBehind(place, owners);
        const fits = ({ schema }: ObjectName): boolean => found?.schema === undefined || isSame(schema, found.schema);
        // An alias isn't a database.
        const objects = found && tables.length === 0 ? objectOffers(found.place, typed, 0, fits, false) : [];
        offers.push(...objects, ...(precedesTables && objects.length === 0 ? usedColumns(place, typed, 0) : []));
    } else {
        const own = (score: number, kinds: readonly string[]): Offer[] =>
            objectOffers(place, typed, score, ({ kind }) => kinds.includes(kindOffered[kind]!) && wanted.has(kindOffered[kind]!), true);
        // Where a column is possible, functions come after it, since users mostly want a column.
        offers.push(...own(names.score + 1, ["table"]), ...own(names.score + (wanted.has("column") ? -1 : 1), ["function", "procedure"]));
        if (wanted.has("table") || wanted.has("procedure")) {
            offers.push(...schemaOffers(place, typed, names.score + (wanted.has("column") ? -1 : 1)));
        }
        if (precedesTables && typed !== "") {
            // One letter rather begins a function.
            offers.push(...usedColumns(place, typed, names.score + (typed.length > 1 ? 0 : -0.8)));
        }
    }
    // A table that the script creates may already be in the database.
    const seen = new Set<string>();
    const isNew = ({ kind, text, written = text, of }: Offer): boolean =>
        seen.size < seen.add(JSON.stringify([kind, written.toUpperCase(), of?.name])).size;
    return { ...completion, offers: offers.toSorted((one, other) => other.score - one.score).filter(isNew) };
}

const columnText = ({ name, type, nullable, comment }: Column): string =>
    `${name} ${type}${nullable ? "" : " NOT NULL"}${comment ? ` -- ${comment}` : ""}`;

/** Describes a name in a script: a table with its columns, or a column of the statement's tables. */
export async function databaseMeaning(
    tabId: string,
    path: readonly string[],
    statementTables: readonly (readonly string[])[],
): Promise<string | undefined> {
    const place = placeOf(tabId);
    if (!place) {
        return undefined;
    }
    const name = path.at(-1)!;
    const tables = await Promise.all(statementTables.map((table) => tableNamed(place, table, patienceOfMouse)));
    const column = tables.flatMap((found) => found?.table.columns ?? []).find((other) => isSame(other.name, name));
    if (column) {
        return columnText(column);
    }
    const { table } = (await tableNamed(place, path, patienceOfMouse)) ?? {};
    return (
        table
        && `${table.name} (\n${table.columns.map((other) => `    ${columnText(other)}`).join("\n")}\n)${table.comment ? ` -- ${table.comment}` : ""}`
    );
}
