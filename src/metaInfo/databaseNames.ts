import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { Column, ObjectName, SchemaObject, Table, View } from "../../backend/metaInfo/schemaModel.ts";
import type { Completion, Offer } from "../../language/parseClient.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import { quotedText } from "../../language/sqlTexts.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import type { DatabasePlace } from "../connections/databasePlace.ts";
import { sessionOf } from "../sessions/sessionStore.ts";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import { databaseOf, followDatabase, loadObjects, metaInfoRequests } from "./metaInfoStore.ts";

/** In milliseconds. How long completion waits for the back end. The editor asks again with the next letter. */
const patience = 50;
/** Longer lists aren't useful. Typing another letter narrows them down. */
const mostNames = 200;

type WithColumns = Table | View;

/** Engines whose connections can start in any of several databases. The others have only one. */
export const namesDatabase = ({ engine }: SavedConnection): boolean => engine === "mssql" || engine === "mysql" || engine === "pgsql";

/** Returns undefined for a script without a connection. Starts to watch the database, which is only read if the tab is connected. */
function placeOf(tabId: string): DatabasePlace | undefined {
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
    const next = state?.database ?? connection.database;
    const database = namesDatabase(connection) ? (isConnected ? (last ?? next) : (next ?? last)) : undefined;
    followDatabase(connection.id, database, isConnected);
    return { connection, database };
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

const soon = <Value>(promise: Promise<Value>): Promise<Value | undefined> =>
    Promise.race([
        promise.catch(() => undefined),
        new Promise<undefined>((resolve) => {
            setTimeout(resolve, patience);
        }),
    ]);

const hasColumns = (object: SchemaObject): object is WithColumns => "columns" in object;

/** Finds tables and views by their names in a statement, with or without a schema. */
async function tablesNamed({ connection, database }: DatabasePlace, paths: readonly (readonly string[])[]): Promise<WithColumns[]> {
    const { names } = databaseOf(connection.id, database);
    const named = names.filter(
        ({ kind, schema, name }) =>
            (kind === "table" || kind === "view" || kind === "materialized view")
            && paths.some((path) => isSame(path.at(-1)!, name) && (path.length === 1 || isSame(path.at(-2)!, schema))),
    );
    const objects = named.length > 0 ? await soon(loadObjects(connection.id, database, named)) : [];
    return (objects ?? []).filter(hasColumns);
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

function objectOffers(
    { connection, database }: DatabasePlace,
    typed: string,
    score: number,
    fits: (object: ObjectName) => boolean,
    withSchema: boolean,
): Offer[] {
    const { names } = databaseOf(connection.id, database);
    const usual = { mssql: "dbo", pgsql: "public" }[connection.engine as string];
    return names
        .filter((object) => kindOffered[object.kind] && fits(object))
        .map((object) => ({ object, far: distance(object.name, typed) }))
        .filter(({ far }) => far < Infinity)
        .toSorted((one, other) => one.far - other.far)
        .slice(0, mostNames)
        .map(({ object: { kind, schema, name }, far }) => ({
            text: name,
            written:
                withSchema && schema !== "" && schema !== usual && namesDatabase(connection) && connection.engine !== "mysql"
                    ? `${nameInSql(connection.engine, schema)}.${nameInSql(connection.engine, name)}`
                    : nameInSql(connection.engine, name),
            kind: kindOffered[kind] === "table" ? "table" : "function",
            detail: schema,
            score: score - far / 10,
        }));
}

const behindComparison = /([\w$#\u0080-\uFFFF]+)["`\]]?\s*(?:=|<>|!=|\bin\s*\()\s*(?:'[^']*'\s*,\s*)*$/i;

/** The allowed values of a column, for completion after a comparison. */
async function valueOffers({ connection, database }: DatabasePlace, before: string, tables: readonly WithColumns[]): Promise<Offer[]> {
    const [, column] = behindComparison.exec(before) ?? [];
    const table = column === undefined ? undefined : tables.find(({ columns }) => columns.some(({ name }) => isSame(name, column)));
    if (!table) {
        return [];
    }
    const { name } = table.columns.find((other) => isSame(other.name, column!))!;
    const values = await soon(metaInfoRequests.columnValues(connection.id, database, table, name));
    return (values ?? []).map((value, at) => ({
        text: quotedText(connection.engine, value),
        kind: "value",
        detail: name,
        score: 100 - at / 100,
    }));
}

const owner = /([\w$#\u0080-\uFFFF]+|"[^"\n]+"|\[[^\]\n]+\]|`[^`\n]+`)\s*\.\s*$/;

/** Adds names from the database to the completions of a script. `before` is the text before the word that is being typed. */
export async function withDatabaseNames(tabId: string, completion: Completion, before: string, typed: string): Promise<Completion> {
    const place = placeOf(tabId);
    if (!place) {
        return completion;
    }
    const { names, columnsOf } = completion;
    const tables = await tablesNamed(
        place,
        columnsOf.map(({ table }) => table),
    );
    const offers = [...completion.offers, ...(await valueOffers(place, before, tables))];
    for (const { table, score, of } of columnsOf) {
        const known = tables.find(({ name }) => isSame(name, table.at(-1)!));
        offers.push(
            ...(known?.columns ?? []).map(({ name, type }, at): Offer => ({
                text: name,
                written: nameInSql(place.connection.engine, name),
                kind: "column",
                detail: type,
                score: score - at / 1000,
                of,
            })),
        );
    }
    const [, quoted] = owner.exec(before) ?? [];
    if (quoted !== undefined) {
        const schema = quoted.replace(/^["[`]|["\]`]$/g, "");
        offers.push(...objectOffers(place, typed, 0, (object) => isSame(object.schema, schema), false));
    } else {
        const wanted = new Set(names.kinds);
        const own = (score: number, kinds: readonly string[]): Offer[] =>
            objectOffers(place, typed, score, ({ kind }) => kinds.includes(kindOffered[kind]!) && wanted.has(kindOffered[kind]!), true);
        // Where a column is possible, functions come after it, since users mostly want a column.
        offers.push(...own(names.score + 1, ["table"]), ...own(names.score + (wanted.has("column") ? -1 : 1), ["function", "procedure"]));
    }
    return { ...completion, offers: offers.toSorted((one, other) => other.score - one.score) };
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
    const tables = await tablesNamed(place, statementTables);
    const column = tables.flatMap(({ columns }) => columns).find((other) => isSame(other.name, name));
    if (column) {
        return columnText(column);
    }
    const [table] = await tablesNamed(place, [path]);
    return (
        table
        && `${table.name} (\n${table.columns.map((other) => `    ${columnText(other)}`).join("\n")}\n)${table.comment ? ` -- ${table.comment}` : ""}`
    );
}
