/*
 * Builds the tree below a saved connection: databases, groups of objects, objects with their
 * columns and indexes, and lists read from the server. Control starts in connectionNode, which
 * goes to contentsOf either directly or through databasesOf and databaseNode. Functions for
 * children only read what the stores hold at that moment and return nodes, a failure, "loading" or
 * undefined, while load and refresh start the requests. The two sides meet only in the stores, so
 * both must use the same key, which for server lists is the ID of the folder.
 */
import { startDatabase, type SavedConnection } from "../../backend/connections/savedConnection.ts";
import {
    objectKey,
    type Column,
    type ObjectKind,
    type ObjectName,
    type SchemaObject,
    type Table,
    type View,
} from "../../backend/metaInfo/schemaModel.ts";
import type { Failure } from "../../desktop/requests.ts";
import { prepareParser } from "../../language/parseClient.ts";
import { databaseWord, type DatabasePlace } from "../connections/databasePlace.ts";
import { namesDatabase } from "../metaInfo/databaseNames.ts";
import {
    databaseOf,
    followDatabase,
    listDatabases,
    loadObjects,
    metaInfoRequests,
    useMetaInfoStore,
    type KnownDatabase,
} from "../metaInfo/metaInfoStore.ts";
import { formatColumnDataType } from "../pieces/formatColumnDataType.ts";
import { Icon, type IconName } from "../pieces/Icon.tsx";
import type { MenuEntries } from "../pieces/menus.tsx";
import { Badge, EngineSign } from "../pieces/Signs.tsx";
import type { Children, TreeNode } from "../pieces/treeRows.ts";
import { nodeIdOf } from "./nodeIds.ts";
import { rightsQueries } from "./rightsScript.ts";
import { readIndexStates, readServerList, useServerLists } from "./serverLists.ts";
import { serverPageNodes } from "./serverPages.tsx";
import { isOfServer, serverQueries, type ServerList } from "./serverQueries.ts";
import { serverStateLists, stateLists } from "./stateLists.ts";

/** What a node of the tree represents. */
export type Meant =
    | { is: "connection"; connection: SavedConnection }
    | { is: "database"; connection: SavedConnection; database: string | undefined }
    | { is: "object"; connection: SavedConnection; database: string | undefined; object: ObjectName }
    | { is: "column"; connection: SavedConnection; database: string | undefined; object: ObjectName; column: Column }
    | { is: "graph"; connection: SavedConnection; graph: Pick<ObjectName, "schema" | "name"> }
    | { is: "tables"; connection: SavedConnection; database: string | undefined }
    | { is: "page"; open: () => void; more?: () => MenuEntries }
    | { is: "login"; connection: SavedConnection; database: string | undefined; name: string }
    | { is: "group" };

export interface DatabaseNode extends TreeNode {
    meant: Meant;
    /** Loads the children of the node. A server is only contacted if the user has opened the node. */
    load?: (mayConnect: boolean) => void;
}

/** In display order. */
const groups: { label: string; icon: IconName; kinds: ObjectKind[] }[] = [
    { label: "Tables", icon: "table", kinds: ["table"] },
    { label: "Views", icon: "view", kinds: ["view", "materialized view"] },
    { label: "Functions", icon: "function", kinds: ["function", "aggregate"] },
    { label: "Procedures", icon: "function", kinds: ["procedure"] },
    { label: "Packages", icon: "function", kinds: ["package"] },
    { label: "Sequences", icon: "sequence", kinds: ["sequence"] },
    { label: "Types", icon: "type", kinds: ["type"] },
    { label: "Synonyms", icon: "relation", kinds: ["synonym"] },
    { label: "Events", icon: "job", kinds: ["event"] },
];

/**
 * Uses English separators whatever the system's language is: 12345 becomes "12,345".
 */
const count = (number: number): string => number.toLocaleString("en");

/** Lists of names can be long, and the same one is needed for each keystroke in the filter. */
const groupNodes = new WeakMap<readonly ObjectName[], { connection: SavedConnection; nodes: DatabaseNode[] }>();

/**
 * Each column that is part of the primary key gets the key icon, so a key over two columns marks
 * both. Indexes with another role don't count.
 */
const columnNodes = (place: DatabasePlace, id: string, object: Table | View): DatabaseNode[] => {
    const keys = new Set(
        object.indexes.filter(({ role }) => role === "primary key").flatMap(({ parts }) => parts.map(({ column }) => column)),
    );
    return object.columns.map((column) => ({
        id: nodeIdOf(id, "column", column.name),
        label: column.name,
        sign: <Icon name={keys.has(column.name) ? "key" : "column"} label={keys.has(column.name) ? "Key" : undefined} />,
        note: formatColumnDataType(place.connection.engine, column.type),
        meant: { is: "column", ...place, object, column },
    }));
};

/**
 * Returns an array with one folder, or an empty one if there are no items, so callers can spread
 * the result and empty folders never appear. An item without a meaning of its own is a plain
 * group.
 */
const leaves = (id: string, label: string, icon: IconName, items: { name: string; note?: string; meant?: Meant }[]): DatabaseNode[] =>
    items.length === 0
        ? []
        : [
              {
                  id: nodeIdOf(id, label),
                  label,
                  sign: <Icon name="folder" />,
                  note: count(items.length),
                  meant: { is: "group" },
                  children: () =>
                      items.map(({ name, note, meant = { is: "group" } }): DatabaseNode => ({
                          id: nodeIdOf(id, label, name),
                          label: name,
                          sign: <Icon name={icon} />,
                          note,
                          meant,
                      })),
              },
          ];

/** Indexes whose sizes and states are read from the server when the user opens them. */
function indexNodes(place: DatabasePlace, id: string, object: Table | View): DatabaseNode[] {
    const { connection, database } = place;
    // This has to be the ID that leaves gives the folder, because load passes node.id to
    // readIndexStates. If the label changed in only one of the two places, the states would no
    // longer be found.
    const states = useServerLists.getState().lists.get(nodeIdOf(id, "Indexes"));
    // Before the states are read, while they load and after a failure this isn't an array. The map
    // is then empty and the indexes are listed without their states.
    const told = new Map(Array.isArray(states) ? (states as [name: string, note: string][]) : []);
    // An index on code with the state "8.0 KB" gets the note "code, 8.0 KB", and a primary key on
    // id without a state gets "primary key, id". The filter drops empty pieces, which would
    // otherwise leave stray commas.
    const items = object.indexes.map(({ name, role, parts }) => ({
        name,
        note: [role === "index" ? "" : role, parts.map(({ column }) => column).join(", "), told.get(name) ?? ""].filter(Boolean).join(", "),
    }));
    // There is at most one folder to extend. Without indexes leaves returns nothing, so nothing is
    // ever loaded either.
    return leaves(id, "Indexes", "index", items).map((node) => ({
        ...node,
        load: (mayConnect) => void (mayConnect && readIndexStates(node.id, connection.id, database, object)),
    }));
}

/**
 * The id is that of the object's own node and starts the IDs of all its parts. An object without
 * columns has no parts here.
 */
function partsOf(place: DatabasePlace, id: string, object: SchemaObject, names: readonly ObjectName[]): DatabaseNode[] {
    if (!("columns" in object)) {
        return [];
    }
    // Triggers come from the database's names, not from the object. A trigger's signature is
    // compared with the table's name, and the schema as well, so that tables of the same name in
    // two schemas don't show each other's triggers.
    const triggers = names.filter(
        ({ kind, schema, signature }) => kind === "trigger" && schema === object.schema && signature === object.name,
    );
    // For a view the empty list makes leaves omit the folder.
    const foreignKeys = object.kind === "table" ? object.foreignKeys : [];
    return [
        ...columnNodes(place, id, object),
        ...indexNodes(place, id, object),
        ...leaves(
            id,
            "Foreign keys",
            "relation",
            foreignKeys.map(({ name, columns, targetTable }) => ({ name, note: `${columns.join(", ")} to ${targetTable}` })),
        ),
        ...leaves(
            id,
            "Triggers",
            "trigger",
            triggers.map((trigger) => ({ name: trigger.name, meant: { is: "object", ...place, object: trigger } })),
        ),
    ];
}

/**
 * Has to agree with partsOf: a kind that is missing here gets neither children nor load, so its
 * node can't be opened.
 */
const hasParts = (kind: ObjectKind): boolean => kind === "table" || kind === "view" || kind === "materialized view";

function objectNode(place: DatabasePlace, id: string, icon: IconName, object: ObjectName, label: string): DatabaseNode {
    const { connection, database } = place;
    // The signature belongs to the ID because overloaded functions share their schema and name.
    const own = nodeIdOf(id, object.schema, object.name, object.signature);
    return {
        id: own,
        label,
        sign: <Icon name={icon} />,
        meant: { is: "object", ...place, object },
        ...(hasParts(object.kind) && {
            children: (): Children => {
                const { objects, names, provenance, isReading, failure } = databaseOf(connection.id, database);
                // The names can be known before the complete objects are, so this lookup may find
                // nothing yet.
                const whole = objects.get(objectKey(object));
                if (whole) {
                    return partsOf(place, own, whole, names);
                }
                // The reading stopped after the names.
                return provenance?.source === "names" && !isReading && failure ? { failure: failure.message } : "loading";
            },
            // The rejection is dropped, as nobody awaits it here. What the user sees of a failure
            // comes from databaseOf in children.
            load: () => void loadObjects(connection.id, database, [object]).catch(() => {}),
        }),
    };
}

/**
 * Builds the folders once for each array of names and returns the same nodes until that array or
 * the connection object is replaced. Names must therefore never be changed in place, or the tree
 * would keep showing the old ones.
 */
function groupsOf(place: DatabasePlace, id: string, { names }: KnownDatabase): DatabaseNode[] {
    const known = groupNodes.get(names);
    // The connection may have been edited to allow less, or more.
    if (known?.connection === place.connection) {
        return known.nodes;
    }
    // If all objects are in the same schema, its name is left out.
    const schemas = new Set(names.filter(({ kind }) => kind === "table" || kind === "view").map(({ schema }) => schema));
    // With tables in both hr and sales, a function total with the signature "integer" becomes
    // "sales.total(integer)". With tables in only one schema it is "total(integer)".
    const labelOf = ({ schema, name, signature }: ObjectName): string =>
        `${schemas.size > 1 && schema !== "" ? `${schema}.` : ""}${name}${signature === "" ? "" : `(${signature})`}`;
    const nodes = groups.flatMap(({ label, icon, kinds }): DatabaseNode[] => {
        const own = names.filter(({ kind }) => kinds.includes(kind));
        if (own.length === 0) {
            return [];
        }
        // The label is part of the ID, so rewording a group also changes the IDs of everything
        // below it.
        const groupId = nodeIdOf(id, label);
        // Filled when the group is first opened and then kept as long as the folder itself, so a
        // long list is mapped and sorted only once.
        let children: DatabaseNode[] | undefined;
        return [
            {
                id: groupId,
                label,
                sign: <Icon name="folder" />,
                note: count(own.length),
                meant: kinds.includes("table") ? { is: "tables", ...place } : { is: "group" },
                // The order ignores case and follows the label, so where schemas are shown, they
                // decide before the names do.
                children: () =>
                    (children ??= own
                        .map((object) => objectNode(place, groupId, icon, object, labelOf(object)))
                        .toSorted((one, other) => (one.label.toLowerCase() < other.label.toLowerCase() ? -1 : 1))),
            },
        ];
    });
    // The nodes carry the connection in their meanings, so they are only valid together with it.
    groupNodes.set(names, { connection: place.connection, nodes });
    return nodes;
}

/**
 * The order of the keys is the display order, because serverListNodes walks through them. The
 * labels also become part of the node IDs.
 */
const listLabels = {
    users: "Users",
    "property graphs": "Property graphs",
    "system objects": "System objects",
} satisfies Record<ServerList, string>;

const listIcons = { users: "user", "property graphs": "dependencies", "system objects": "view" } satisfies Record<ServerList, IconName>;

/**
 * The first three columns of a row, in the order in which serverListNodes takes them: kind,
 * schema, name. A missing column becomes "".
 */
interface ServerItem {
    /** The kind of object, in the server's words. */
    kind: string;
    schema: string;
    name: string;
}

function meaningOf(place: DatabasePlace, list: ServerList, { schema, name }: ServerItem): Meant {
    switch (list) {
        case "users":
            // Only an engine with an entry in rightsQueries gets logins. For others the user is a
            // plain row.
            return rightsQueries[place.connection.engine] ? { is: "login", ...place, name } : { is: "group" };
        case "property graphs":
            return { is: "graph", connection: place.connection, graph: { schema, name } };
        case "system objects":
            // Treated as tables, which have no text to show, since the server doesn't reveal the text of its own views.
            return { is: "object", ...place, object: { kind: "table", schema, name, signature: "" } };
    }
}

/**
 * A schema of "" is left out of the label, while "information_schema" and "TABLES" give
 * "information_schema.TABLES". The kind picks the icon only if it is "table", and is shown as a
 * note only for users.
 */
const serverItemNode = (place: DatabasePlace, id: string, list: ServerList, item: ServerItem): DatabaseNode => ({
    id: nodeIdOf(id, item.schema, item.name),
    label: item.schema === "" ? item.name : `${item.schema}.${item.name}`,
    sign: <Icon name={item.kind === "table" ? "table" : listIcons[list]} />,
    note: list === "users" ? item.kind : undefined,
    meant: meaningOf(place, list, item),
});

/** A folder whose rows are read when it is opened. */
const listNode = (
    id: string,
    label: string,
    queries: readonly string[],
    nodeOf: (row: readonly string[], id: string) => DatabaseNode,
): DatabaseNode => {
    // Both sides use this key: load hands it to readServerList, and children looks for the rows
    // under it.
    const own = nodeIdOf(id, label);
    return {
        id: own,
        label,
        sign: <Icon name="folder" />,
        meant: { is: "group" },
        children() {
            // Undefined, "loading" and a failure are passed on as they are, and only rows are
            // turned into nodes.
            const known = useServerLists.getState().lists.get(own);
            return known === undefined || known === "loading" || "failure" in known ? known : known.map((row) => nodeOf(row, own));
        },
        // Without mayConnect nothing is read, so a folder that is merely open again after a
        // restart stays unread until the user opens it.
        load: (mayConnect) => void (mayConnect && readServerList(own, queries)),
    };
};

/** The nodes after a database's own objects, or after the databases of a server. */
const serverListNodes = (place: DatabasePlace, id: string, isServer: boolean): DatabaseNode[] =>
    (Object.keys(listLabels) as ServerList[]).flatMap((list) => {
        // May be one query or several, which is why it is flattened below. A list without a query
        // for the engine is left out, and isOfServer assigns each list to one level, so it doesn't
        // appear both below the server and below its databases.
        const query = serverQueries[list][place.connection.engine];
        return query !== undefined && isOfServer(place.connection.engine, list) === isServer
            ? [
                  listNode(id, listLabels[list], [query].flat(), ([kind = "", schema = "", name = ""], own) =>
                      serverItemNode(place, own, list, { kind, schema, name }),
                  ),
              ]
            : [];
    });

/**
 * Works like serverListNodes, but label, icon and queries come from the engine's entries, and show
 * turns each row into a label and a note. An engine without entries adds nothing.
 */
const stateListNodes = ({ engine }: SavedConnection, id: string, isServer: boolean): DatabaseNode[] =>
    ((isServer ? serverStateLists : stateLists)[engine] ?? []).map(({ label, icon, queries, show }) =>
        listNode(id, label, queries, (row, own) => {
            const { label: name, note } = show(row);
            // The ID needs the kind, because a package and its body have the same name. Columns that change between readings come later and
            // aren't part of it.
            return { id: nodeIdOf(own, ...row.slice(0, 3)), label: name, note, sign: <Icon name={icon} />, meant: { is: "group" } };
        }),
    );

function contentsOf(place: DatabasePlace, id: string): Children | undefined {
    const known = databaseOf(place.connection.id, place.database);
    // Checked before failure and isReading, so that objects already known stay visible while they
    // are read again or after that has failed.
    if (known.provenance) {
        return [...groupsOf(place, id, known), ...serverListNodes(place, id, false), ...stateListNodes(place.connection, id, false)];
    }
    // Undefined is left for the case that nothing has been read, is being read or has failed.
    return known.failure ? { failure: known.failure.message } : known.isReading ? "loading" : undefined;
}

/**
 * The ID of the database postgres in the connection ledger is "ledger/postgres", and
 * getDatabaseFromNodeId relies on the database being the second step.
 */
const databaseNode = (connection: SavedConnection, database: string): DatabaseNode => {
    const place = { connection, database };
    const id = nodeIdOf(nodeIdOf(undefined, connection.id), database);
    return {
        id,
        label: database,
        sign: <Icon name="database" />,
        meant: { is: "database", ...place },
        children: () => contentsOf(place, id),
        // Unlike the folders of lists, this also calls on without mayConnect and leaves it to
        // followDatabase what to do then.
        load: (mayConnect) => followDatabase(connection.id, database, mayConnect),
        refresh: () => void metaInfoRequests.renew(connection.id, database),
    };
};

/**
 * The list can be an array of names, "loading", a failure or undefined, and each case gives
 * different rows.
 */
function databasesOf(connection: SavedConnection, id: string): Children | undefined {
    const list = useMetaInfoStore.getState().lists.get(connection.id);
    // The empty step takes the place of the database: "ledger//Users" leads to no database in
    // getDatabaseFromNodeId.
    const lists = [
        ...serverPageNodes(connection, nodeIdOf(id, "")),
        ...serverListNodes({ connection, database: undefined }, nodeIdOf(id, ""), true),
        ...stateListNodes(connection, nodeIdOf(id, ""), true),
    ];
    const start = startDatabase(connection);
    const own = start ? [databaseNode(connection, start)] : [];
    if (Array.isArray(list)) {
        // The connection's own database comes first.
        const others = (list as string[]).filter((name) => name !== start);
        // If the connection starts in postgres and the list is app and postgres, the rows are
        // postgres, app and then the server's lists. Without the filter postgres would appear
        // twice with the same ID.
        return [...own, ...others.map((name) => databaseNode(connection, name)), ...lists];
    }
    // With no database to show, the state of the list is all there is to return, and the server's
    // own lists wait until the databases are known.
    if (own.length === 0) {
        return list === undefined || list === "loading" ? list : { failure: (list as Failure).message };
    }
    // The connection's own database can be opened even if the list is missing or has failed. The
    // node after it reports that state.
    return [...own, otherDatabasesNode(connection, id), ...lists];
}

/** After a restart the tree is open as before, but the server hasn't been asked yet. When this node is opened, the databases replace it. */
const otherDatabasesNode = (connection: SavedConnection, id: string): DatabaseNode => ({
    id: nodeIdOf(id, "", "others"),
    label: `Other ${databaseWord(connection)}s`,
    sign: <Icon name="folder" />,
    meant: { is: "group" },
    // The cast relies on databasesOf, which only adds this node while the list isn't an array.
    children() {
        const list = useMetaInfoStore.getState().lists.get(connection.id);
        return list === undefined || list === "loading" ? list : { failure: (list as Failure).message };
    },
    load: (mayConnect) => void (mayConnect && listDatabases(connection.id)),
});

export function connectionNode(connection: SavedConnection, isConnected: boolean): DatabaseNode {
    const id = nodeIdOf(undefined, connection.id);
    const place = { connection, database: undefined };
    // If true, the objects are directly below the connection and requests get undefined as the
    // database. Otherwise there is a level of databases in between.
    const isWhole = !namesDatabase(connection);
    return {
        id,
        label: connection.name,
        sign: <EngineSign engine={connection.engine} isConnected={isConnected} />,
        marks: (
            <>
                {connection.production && <Badge kind="error">Production</Badge>}
                {connection.readOnly && <Icon name="readOnly" label="Read only" />}
            </>
        ),
        meant: { is: "connection", connection },
        // The empty step keeps the database's place in the ID, as in "shop//Tables".
        children: () => (isWhole ? contentsOf(place, nodeIdOf(id, "")) : databasesOf(connection, id)),
        refresh: () => void (isWhole ? metaInfoRequests.renew(connection.id, undefined) : listDatabases(connection.id, true)),
        // Without mayConnect, a connection with a level of databases asks for nothing here, while
        // the other kind still goes to followDatabase, which is given the flag.
        load(mayConnect) {
            if (mayConnect) {
                prepareParser(connection.engine);
            }
            if (isWhole) {
                followDatabase(connection.id, undefined, mayConnect);
            } else if (mayConnect) {
                void listDatabases(connection.id, true);
            }
        },
    };
}
