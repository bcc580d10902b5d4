/*
 * Tells the workspace how to restore an import tab, which signs it bears and when its commands
 * apply. The commands depend on the run that importRuns holds for the tab: without one, the import
 * can be started or the database's structure read again, and while one is running, it can be
 * cancelled. The page itself is loaded when such a tab is first rendered.
 */
import { lazy } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import { metaInfoRequests } from "../metaInfo/metaInfoStore.ts";
import type { TabKind, TabSigns } from "../tabs/tabKind.ts";
import { importRequests } from "./importRequests.ts";
import { isUnderWay, runOf, startImport, useImportRun, whyNotNow } from "./importRuns.ts";
import { restoreImport, type ImportState } from "./importState.ts";

const ImportPage = lazy(() => import("./ImportPage.tsx"));

/**
 * Narrower than isUnderWay, so an import that is already being cancelled can't be cancelled a
 * second time.
 */
const isRunning = (id: string): boolean => runOf(id)?.run.state === "running";

function useImportSigns(id: string, { connection }: ImportState): TabSigns {
    const on = useConnection(connection);
    const shown = useImportRun(id);
    // A run that ended without failing leaves no mark.
    const mark = shown && (isUnderWay(shown) ? "running" : shown.run.state === "failed" ? "failed" : undefined);
    return on ? { engine: on.engine, place: on.name, mark } : { place: "no connection yet" };
}

export const importTab: TabKind<ImportState> = {
    name: "Import",
    icon: "import",
    // An import tab is never opened without a file.
    beginnings: [],
    restore: restoreImport,
    useSigns: useImportSigns,
    commands: {
        startImport: {
            label: "Import the rows that fit",
            keys: ["Ctrl+Enter"],
            // An ended run blocks the command, too, until forgetRun has removed it.
            applies: (id, state) => runOf(id) === undefined && whyNotNow(id, state) === undefined,
            run: (id, state) => void startImport(id, state),
        },
        // Another program may have created or dropped a table since the database was read.
        readTables: {
            label: "Refresh the database's structure",
            keys: ["F5"],
            applies: (id, { connection }) => runOf(id) === undefined && connection !== undefined,
            run: (_, { connection, database }) => metaInfoRequests.renew(connection!, database),
        },
        cancelImport: {
            label: "Cancel the import and remove its rows",
            keys: ["Alt+Break"],
            applies: isRunning,
            run: (id) => void importRequests.cancel(id),
        },
    },
    render: (props) => <ImportPage {...props} />,
};
