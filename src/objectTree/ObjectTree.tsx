/*
 * Shows the saved connections as a tree and decides what its menus, double clicks and keys do.
 * `connectionNode` makes the roots, and a node's `meant` tells what it stands for; `menuOf`,
 * `choose` and `press` branch on `meant.is`. The open nodes are kept in the app store, so opening
 * one goes through `setNodeOpen` and comes back as a new `isOpen`. A node's `load` gets true if
 * the user opens it, and false if the tree needs the contents of a node. What is loaded returns
 * through the stores, whose changes rebuild the roots.
 */
import { useCallback, useMemo, type KeyboardEvent, type ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import { openScriptOn } from "../connections/connectionForms.ts";
import { connectionMenu, openForm, removeConnection } from "../connections/connectionMenu.ts";
import { useConnectionStore } from "../connections/connectionStore.ts";
import { databaseWord } from "../connections/databasePlace.ts";
import { importInto } from "../data-import/openImport.ts";
import { namesDatabase } from "../metaInfo/databaseNames.ts";
import { databaseOf, useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { seenSchemaEntry } from "../ai-workspace/openSeenSchema.ts";
import { blueprintEntry, buildEntry } from "../database-blueprint/openBlueprint.ts";
import { cloneEntry } from "../database-clone/openClone.ts";
import { compareAllRows, compareEntries } from "../data-compare/openCompare.ts";
import { structureEntries } from "../schema-compare/openStructures.ts";
import { hasDebugger, openDebugger } from "../oracle-debugger/debuggerTab.tsx";
import { openDependencies } from "../dependencies/dependencyTab.tsx";
import { IconButton } from "../pieces/buttons.tsx";
import { MenuButton, type MenuEntries, type MenuItem } from "../pieces/menus.tsx";
import { Tree } from "../pieces/Tree.tsx";
import { useSessionStore } from "../sessions/sessionStore.ts";
import { useSideFilter } from "../side/sideFilter.ts";
import { openDesigner, openNewTable } from "../table-designer/openDesigner.ts";
import { openTableTab, scriptEntries } from "../tables/openTableTab.ts";
import { setNodeOpen, useAppStore } from "../stores/appStore.ts";
import { commandEntries } from "../workspace/commandEntries.ts";
import { commandNow } from "../workspace/commands.ts";
import { connectionNode, type DatabaseNode } from "./databaseNodes.tsx";
import { openDefinition } from "./openObject.ts";
import { openPropertyGraphQuery } from "./propertyGraphQueryTemplate.ts";
import { openRights } from "./rightsScript.ts";
import { useServerLists } from "./serverLists.ts";
import "./objectTree.css";

/**
 * Decides the menu as well as the double click: these kinds open in a table tab, all others open
 * their definition. A kind added here changes both.
 */
const hasRows = (kind: string): boolean => kind === "table" || kind === "view" || kind === "materialized view";

/**
 * The kinds that get a "Debug" entry, provided that `hasDebugger` accepts the connection too. A
 * view, for instance, never gets one.
 */
const isProgram = (kind: string): boolean => kind === "package" || kind === "procedure" || kind === "function";

/**
 * With `table`, the file goes into that table; without it, only the connection and database are
 * handed over. A read-only connection still gets the entry, with the reason in `why`.
 */
const importEntry = (connection: SavedConnection, database: string | undefined, table?: ObjectName): MenuItem => ({
    label: table ? "Import a file into it…" : "Import a file…",
    icon: "import",
    ...(connection.readOnly && { why: "read only" }),
    run: () => importInto(connection, database, table),
});

/**
 * Gives false instead of an entry if the connection has no debugger. Menus may contain false, so
 * callers insert the result without checking it.
 */
const debuggerEntry = (connection: SavedConnection, database: string | undefined): MenuItem | false =>
    hasDebugger(connection) && {
        label: "Debug a stored program",
        icon: "debugger",
        // No program is named here, unlike in the "Debug" entry of a single program.
        run: () => openDebugger({ connection, database }),
    };

/**
 * Builds the menu from what the node stands for. An entry marked with Enter runs the same action
 * as `choose` does for that node, so the two have to be changed together.
 */
function menuOf({ meant, refresh }: DatabaseNode): MenuEntries {
    // Connections and databases share this and add their own labels. `as const` keeps `icon` and
    // `keys` from widening to plain strings when the object is spread into an entry.
    const refreshEntry = { icon: "refresh", keys: "F5", run: refresh } as const;
    switch (meant.is) {
        case "connection":
            // The database is passed as undefined in this menu, which stands for the connection's
            // default database.
            return [
                ...connectionMenu(meant.connection),
                null,
                { label: "New table", icon: "design", run: () => openNewTable({ connection: meant.connection, database: undefined }) },
                importEntry(meant.connection, undefined),
                debuggerEntry(meant.connection, undefined),
                ...structureEntries({ connection: meant.connection, database: undefined }),
                // On other engines, each database has the first entries in its own menu.
                ...(namesDatabase(meant.connection)
                    ? [buildEntry(meant.connection), { label: `Refresh its ${databaseWord(meant.connection)}s`, ...refreshEntry }]
                    : [
                          cloneEntry(meant.connection, undefined),
                          blueprintEntry(meant.connection, undefined),
                          seenSchemaEntry(meant.connection, undefined),
                          { label: "Refresh", ...refreshEntry },
                      ]),
            ];
        case "database":
            // `meant` holds both the connection and the database here, so it can be passed on
            // whole as the place to work in.
            return [
                { label: "New script", icon: "script", keys: "Enter", run: () => openScriptOn(meant.connection, meant.database) },
                { label: "New table", icon: "design", run: () => openNewTable(meant) },
                importEntry(meant.connection, meant.database),
                debuggerEntry(meant.connection, meant.database),
                ...structureEntries(meant),
                { label: "Compare the rows of its tables", icon: "comparison", run: () => compareAllRows(meant) },
                cloneEntry(meant.connection, meant.database),
                blueprintEntry(meant.connection, meant.database),
                seenSchemaEntry(meant.connection, meant.database),
                null,
                { label: "Refresh", ...refreshEntry },
            ];
        case "object": {
            // `includes` below compares by identity, so "Design" depends on the node holding the
            // very object that is in the store's `names`. An equal copy would lose the entry.
            const { connection, object } = meant;
            // Contains the schema, unlike the copied name of a column, and is written for the
            // connection's engine.
            const path = pathInSql(connection.engine, object.schema, object.name);
            // System tables aren't for users to change.
            const isOwnTable = object.kind === "table" && databaseOf(connection.id, meant.database).names.includes(object);
            // The kind decides which parts appear. A table gets the row entries with import, but
            // not "Show its text". A view gets the row entries without design and import, and also
            // its text. A package gets no row entries, but its text, and "Debug" if the connection
            // has a debugger.
            return [
                ...(hasRows(object.kind)
                    ? [
                          { label: "Show its rows", icon: "table" as const, keys: "Enter", run: () => openTableTab(meant, object) },
                          {
                              label: "Filter its rows before showing them",
                              icon: "filter" as const,
                              // The last argument is the only difference from "Show its rows".
                              run: () => openTableTab(meant, object, true),
                          },
                          isOwnTable && { label: "Design", icon: "design" as const, run: () => openDesigner(meant, object) },
                          {
                              label: "Write a script",
                              icon: "script" as const,
                              items: scriptEntries(
                                  connection.engine,
                                  { connection: connection.id, database: meant.database, schema: object.schema, name: object.name },
                                  object.kind === "table",
                              ),
                          },
                          object.kind === "table" && importEntry(connection, meant.database, object),
                          ...compareEntries(meant, object),
                          null,
                      ]
                    : []),
                hasDebugger(connection)
                    && isProgram(object.kind) && {
                        label: "Debug",
                        icon: "debugger",
                        // The object's schema is handed over as the `owner`, so that the program
                        // is identified by both parts of its name.
                        run: () => openDebugger(meant, { owner: object.schema, name: object.name }),
                    },
                object.kind !== "table" && { label: "Show its text", icon: "script", run: () => void openDefinition(meant, object) },
                { label: "Dependencies", icon: "dependencies", run: () => openDependencies(connection, meant.database, object) },
                { label: "Copy its name", icon: "copy", run: () => void navigator.clipboard.writeText(path) },
            ];
        }
        case "column":
            return [
                {
                    label: "Copy its name",
                    icon: "copy",
                    // Only the column's own name is copied, without its table or schema. It still
                    // goes through `pathInSql`, as the way a name is written depends on the
                    // engine.
                    run: () => void navigator.clipboard.writeText(pathInSql(meant.connection.engine, meant.column.name)),
                },
            ];
        case "tables":
            // This node stands for the tables of a database together, so the import names no
            // target table, and the comparison is the same as in the database's own menu.
            return [
                { label: "New table", icon: "design", run: () => openNewTable(meant) },
                importEntry(meant.connection, meant.database),
                { label: "Compare their rows", icon: "comparison", run: () => compareAllRows(meant) },
            ];
        case "graph":
            return [
                {
                    label: "Write a query",
                    icon: "script",
                    keys: "Enter",
                    run: () => void openPropertyGraphQuery(meant.connection, meant.graph),
                },
            ];
        case "login":
            return [
                {
                    label: "Write a script with its rights",
                    icon: "script",
                    run: () => void openRights(meant.connection, meant.database, meant.name),
                },
            ];
        case "page":
            // A page brings its own actions. `open` also serves the double click, and `more` is
            // called anew whenever the menu is built, so its entries aren't fixed when the node is
            // made.
            return [{ label: "Open", icon: "open", keys: "Enter", run: meant.open }, ...(meant.more ? [null, ...meant.more()] : [])];
        case "group":
            // A group has nothing to act on; a double click merely opens or closes it.
            return [];
    }
}

/** The action for a double click, which must be cheap. */
function choose({ meant, id }: DatabaseNode, toggle: (id: string) => void): void {
    // Connections and databases open a script rather than unfold. The connection passes no
    // database, while a database node passes its own.
    if (meant.is === "connection") {
        openScriptOn(meant.connection);
    } else if (meant.is === "database") {
        openScriptOn(meant.connection, meant.database);
    } else if (meant.is === "object") {
        // The same test as in the menu: a double click on a view shows its rows, and one on a
        // procedure opens its definition.
        if (hasRows(meant.object.kind)) {
            openTableTab(meant, meant.object);
        } else {
            void openDefinition(meant, meant.object);
        }
    } else if (meant.is === "graph") {
        void openPropertyGraphQuery(meant.connection, meant.graph);
    } else if (meant.is === "page") {
        meant.open();
    } else {
        // Columns, logins, groups and the node for all tables end up here. `toggle` only flips the
        // open state and doesn't call `load` itself, unlike `setOpen`.
        toggle(id);
    }
}

/**
 * Handles the keys that act on a connection and returns whether the key had an action. On other
 * nodes, the result is false for every key.
 */
function press({ meant }: DatabaseNode, { key }: KeyboardEvent): boolean {
    // The key is looked up among the actions: F2 finds the form and Delete the removal, while a
    // key such as F3 finds undefined.
    const act =
        meant.is === "connection"
            ? { F2: () => openForm(meant.connection), Delete: () => void removeConnection(meant.connection) }[key]
            : undefined;
    act?.();
    // True means that the action was started. A removal isn't awaited, so it may still be running.
    return act !== undefined;
}

/** The tree of all connections, with their databases and objects. It never connects to a server by itself. */
export function ObjectTree(): ReactNode {
    const { connections } = useConnectionStore();
    // Taken without a selector, so every change to the store renders the tree again. The value
    // itself only serves as a dependency of `roots`.
    const metaInfo = useMetaInfoStore();
    const serverLists = useServerLists();
    // The ids are joined into one string because a selector that returned a new array would seem
    // changed after every update of the sessions. Connections `a` and `b` give "a b", which is
    // split again below, so an id mustn't contain a space. Two sessions on the same connection
    // repeat its id, which makes no difference to `includes`.
    const connected = useSessionStore(({ sessions }) =>
        [...sessions.values()]
            .filter(({ state }) => state.server !== undefined && state.phase !== "none" && state.phase !== "lost")
            .map(({ state }) => state.connection)
            .join(" "),
    );
    const openNodes = useAppStore((state) => state.openNodes);
    const { filter } = useSideFilter();
    // `connectionNode` receives neither `metaInfo` nor `serverLists`. Without them in the
    // dependencies, names that have just been read wouldn't appear until a connection changed.
    const roots = useMemo(
        () => connections.map((connection) => connectionNode(connection, connected.split(" ").includes(connection.id))),
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- what is known of the databases stands below the roots
        [connections, connected, metaInfo, serverLists],
    );
    // The set is built once per change of `openNodes`, so that checking a node doesn't search the
    // whole list.
    const isOpen = useMemo(() => {
        const open = new Set(openNodes);
        return (id: string) => open.has(id);
    }, [openNodes]);
    // Uses only its arguments and an imported function, so the empty dependency list can't leave
    // it with outdated values.
    const setOpen = useCallback((node: DatabaseNode, open: boolean) => {
        if (open) {
            // Only opening by the user passes true. Closing loads nothing, and nodes without a
            // `load` are simply marked as open.
            node.load?.(true);
        }
        setNodeOpen(node.id, open);
    }, []);
    // Nodes that were open at the last exit show their contents from then.
    const need = useCallback((node: DatabaseNode) => node.load?.(false), []);
    // Without connections, a hint replaces the tree; its import button needs `importConnections`
    // to be an existing command. `choose` is wrapped because it stands outside the component and
    // can't see `isOpen`, whereas `menuOf` and `press` need only the node and the key.
    return (
        <section className="object-tree">
            <header className="tree-head">
                <h2>Connections</h2>
                <MenuButton entries={() => commandEntries(["importConnections", "exportConnections"])} align="end">
                    <IconButton icon="more" label="Import or export connections" />
                </MenuButton>
                <IconButton icon="add" label="New connection" onClick={() => openForm()} />
            </header>
            {connections.length === 0 ? (
                <p className="side-hint">
                    Connections you add appear here.{" "}
                    <button type="button" className="link" onClick={() => openForm()}>
                        Add a connection
                    </button>{" "}
                    <button type="button" className="link" onClick={() => commandNow("importConnections")!.run()}>
                        Import connections
                    </button>
                </p>
            ) : (
                <Tree
                    label="Connections"
                    roots={roots}
                    isOpen={isOpen}
                    setOpen={setOpen}
                    need={need}
                    filter={filter}
                    menuOf={menuOf}
                    choose={(node) => choose(node, (id) => setNodeOpen(id, !isOpen(id)))}
                    press={press}
                />
            )}
        </section>
    );
}
