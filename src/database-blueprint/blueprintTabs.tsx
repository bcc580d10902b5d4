/*
 * Describes two kinds of tabs, one that writes a database as a blueprint and one that creates a
 * database from a blueprint. Each restores its stored state, derives its signs from the connection
 * and the running work, and offers commands that apply only while they make sense. The work itself
 * is kept outside the pages under the tab's id, so signs and commands can follow it without a page
 * being rendered.
 */
import { lazy } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import { cloneRequests } from "../database-clone/cloneRequests.ts";
import { cloneOf, isUnderWay, useClone } from "../database-clone/cloneRuns.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { restoreBlueprint, restoreBuild, type BlueprintState, type BuildState } from "./blueprintState.ts";
import { useWriting, writeBlueprint, writingOf } from "./writings.ts";

/**
 * The pages are loaded when they are first rendered, so describing the tabs doesn't load them.
 */
const BlueprintPage = lazy(() => import("./BlueprintPage.tsx"));
const BuildPage = lazy(() => import("./BuildPage.tsx"));

export const blueprintTab: TabKind<BlueprintState> = {
    name: "Blueprint",
    icon: "blueprint",
    // The tab is opened from a database in the tree.
    beginnings: [],
    restore: restoreBlueprint,
    // A share exists only during writing, so it is tested first; a failure shows once the share is
    // gone.
    useSigns(id, { source }) {
        const connection = useConnection(source?.connection);
        const { share, failure } = useWriting(id);
        return {
            ...(connection && { engine: connection.engine }),
            place: connection?.name ?? "no database yet",
            mark: share !== undefined ? "running" : failure !== undefined ? "failed" : undefined,
        };
    },
    commands: {
        writeBlueprint: {
            label: "Write the blueprint",
            keys: ["Ctrl+Enter"],
            // Guarantees the source and path that writeBlueprint asserts, and prevents a second
            // write from the same tab while one is running.
            applies: (id, { source, path }) => source !== undefined && path !== undefined && writingOf(id).share === undefined,
            run: (id, state) => void writeBlueprint(id, state),
        },
        cancelBlueprint: {
            label: "Stop writing the blueprint",
            keys: ["Alt+Break"],
            applies: (id) => writingOf(id).cancel !== undefined,
            run: (id) => writingOf(id).cancel?.(),
        },
    },
    render: (props) => <BlueprintPage {...props} />,
};

export const buildTab: TabKind<BuildState> = {
    name: "Blueprint",
    icon: "blueprint",
    beginnings: [],
    restore: restoreBuild,
    useSigns(id, { server }) {
        const connection = useConnection(server);
        const shown = useClone(id);
        // Notes about differences in the copy mark the tab as failed even when the run succeeded,
        // so that the user looks at them.
        const hasFailed = shown && (shown.run.status === "failed" || shown.run.notes.length > 0);
        return {
            ...(connection && { engine: connection.engine }),
            place: connection?.name ?? "a new database",
            mark: shown && (isUnderWay(shown.run) ? "running" : hasFailed ? "failed" : undefined),
        };
    },
    commands: {
        cancelBuild: {
            label: "Cancel, and remove the incomplete database",
            keys: ["Alt+Break"],
            // A run that is already being cancelled has another status, so the command can't send
            // a second request.
            applies: (id) => cloneOf(id)?.run.status === "running",
            // False means that the incomplete database isn't kept, as with the button on the
            // progress page that removes it.
            run: (id) => void cloneRequests.cancel(id, false),
        },
    },
    render: (props) => <BuildPage {...props} />,
};
