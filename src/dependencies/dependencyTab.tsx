/*
 * Defines the dependency tab: its state, how it is opened and restored, and its commands. The
 * state names objects instead of giving their positions in a graph, so it can be stored and stays
 * valid across refreshes. Moving to an object puts the old centre at the end of the way back, and
 * the back command takes it off there; both also rename the tab's subject. The viewer itself is
 * loaded when a tab is first rendered.
 */
import { lazy } from "react";
import { objectKey, type ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { metaInfoRequests } from "../metaInfo/metaInfoStore.ts";
import { openTab, setTabState, setTabSubject } from "../stores/workspaceStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";

export interface DependencyState {
    connection: string;
    database?: string;
    /** The object in the middle. */
    object: ObjectName;
    /** Objects that were in the middle before, the latest last. */
    before: ObjectName[];
    view: "picture" | "list";
    /** The number of steps that are shown. */
    steps: number;
}

/**
 * Copies just these four fields, so that whatever else a caller's object carries doesn't end up in
 * the tab's state.
 */
const plainName = ({ kind, schema, name, signature }: ObjectName): ObjectName => ({ kind, schema, name, signature });

export function openDependencies({ id }: SavedConnection, database: string | undefined, object: ObjectName): void {
    const state: DependencyState = {
        connection: id,
        ...(database !== undefined && { database }),
        object: plainName(object),
        before: [],
        view: "picture",
        steps: 2,
    };
    setTabSubject(openTab("dependencies", "Dependencies", state), object.name);
}

/** Puts another object in the middle. */
export function moveTo(tab: string, state: DependencyState, object: ObjectName): void {
    // Opening the object that is already in the middle changes nothing. Without this check it
    // would be added to the way back, and going back would seem to do nothing.
    if (objectKey(object) !== objectKey(state.object)) {
        setTabState(tab, { ...state, object: plainName(object), before: [...state.before, state.object] });
        setTabSubject(tab, object.name);
    }
}

/**
 * Empty strings pass, as for an object without a schema, but a missing part doesn't.
 */
const isName = (value: unknown): value is ObjectName =>
    typeof value === "object"
    && value !== null
    && ["kind", "schema", "name", "signature"].every((part) => typeof (value as Record<string, unknown>)[part] === "string");

/**
 * The connection and the object are required, and without them restoring fails. The rest falls
 * back to defaults: 7 steps become 2, and an unknown view becomes the picture.
 */
function restore(stored: unknown): DependencyState {
    const { connection, database, object, before, view, steps } = (stored ?? {}) as Partial<Record<keyof DependencyState, unknown>>;
    if (typeof connection !== "string" || !isName(object)) {
        throw new Error("it doesn't say whose dependencies it shows.");
    }
    return {
        connection,
        ...(typeof database === "string" && { database }),
        object,
        before: Array.isArray(before) ? before.filter(isName) : [],
        view: view === "list" ? "list" : "picture",
        steps: typeof steps === "number" && steps >= 1 && steps <= 4 ? steps : 2,
    };
}

const DependencyViewerTab = lazy(() => import("./DependencyViewerTab.tsx"));

export const dependencyTab: TabKind<DependencyState> = {
    name: "Dependencies",
    icon: "dependencies",
    // The tab is opened from an object in the tree.
    beginnings: [],
    restore,
    useSigns(_, { connection }) {
        const on = useConnection(connection);
        return { engine: on?.engine, place: on?.name ?? "its connection is gone" };
    },
    commands: {
        dependencyBack: {
            label: "Back to the previous object",
            keys: ["Alt+ArrowLeft"],
            // The command relies on this condition, since it takes the last entry without checking
            // that there is one.
            applies: (_, { before }) => before.length > 0,
            run(id, state) {
                const object = state.before.at(-1)!;
                // The state is set directly, because moveTo would add the present centre to the
                // way back instead of shortening it.
                setTabState(id, { ...state, object, before: state.before.slice(0, -1) });
                setTabSubject(id, object.name);
            },
        },
        readDependencies: {
            label: "Refresh the database's structure",
            keys: ["F5"],
            run: (_, { connection, database }) => void metaInfoRequests.renew(connection, database),
        },
    },
    render: (props) => <DependencyViewerTab {...props} />,
};
