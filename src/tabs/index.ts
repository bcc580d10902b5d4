/*
 * Gathers the definitions of all tab kinds in one table, from which a tab's stored kind is turned
 * into the code that restores and shows it. The table is written as an object and exported as a
 * read-only map. A lookup such as `get("plan")` gives `planTab`, and an unknown key gives
 * undefined, even for a name like "constructor" that a plain object would inherit.
 */
import { chatTab } from "../chat/chatTab.tsx";
import { assistantTab } from "../assistant/assistantTab.tsx";
import { recordTab } from "../assistant/recordTab.tsx";
import { seenSchemaTab } from "../ai-workspace/seenSchemaTab.tsx";
import { connectionTab } from "../connections/connectionTab.tsx";
import { compareTab } from "../data-compare/compareTab.tsx";
import { blueprintTab, buildTab } from "../database-blueprint/blueprintTabs.tsx";
import { cloneTab } from "../database-clone/cloneTab.tsx";
import { dashboardTab } from "../dashboards/dashboardTab.tsx";
import { debuggerTab } from "../oracle-debugger/debuggerTab.tsx";
import { dependencyTab } from "../dependencies/dependencyTab.tsx";
import { importTab } from "../data-import/importTab.tsx";
import { jobTab } from "../job-scheduler/jobTab.tsx";
import { jobsTab } from "../job-scheduler/jobsTab.tsx";
import { performanceTab } from "../performance-dashboard/performanceTab.tsx";
import { planTab } from "../plan/planTab.tsx";
import { deadlockTab } from "./deadlock/deadlockTab.tsx";
import { sessionsTab } from "../session-browser/sessionsTab.tsx";
import { tableTab } from "../tables/tableTab.tsx";
import { disksTab } from "../disks/disksTab.tsx";
import { designerTab } from "../table-designer/designerTab.tsx";
import { scriptTab } from "./script/scriptTab.tsx";
import { fileTab } from "../storage/file/fileTab.tsx";
import { queueTab } from "../storage/queue/queueTab.tsx";
import { terminalTab } from "../terminal/terminalTab.tsx";
import { structureTab } from "../schema-compare/structureTab.tsx";
import { entitiesTab } from "../storage/entities/entitiesTab.tsx";
import { folderTab } from "../storage/folder/folderTab.tsx";
import { accountTab } from "../storage/accountTab.tsx";
import type { TabKind } from "./tabKind.ts";

/**
 * The order of these lines is the order of the exported map, because `Object.entries` keeps the
 * order in which string keys were written. A key that looks like a whole number would break that,
 * since such keys come first. Renaming a key makes tabs saved under the old one unknown. Each kind
 * has its own type of state, which is `unknown` here, so the compiler does not check that a state
 * belongs to its kind.
 */
const kinds: Record<string, TabKind<unknown>> = {
    script: scriptTab,
    deadlock: deadlockTab,
    plan: planTab,
    connection: connectionTab,
    chat: chatTab,
    storageAccount: accountTab,
    table: tableTab,
    dependencies: dependencyTab,
    dataCompare: compareTab,
    schemaCompare: structureTab,
    design: designerTab,
    dashboard: dashboardTab,
    performance: performanceTab,
    import: importTab,
    jobs: jobsTab,
    sessions: sessionsTab,
    job: jobTab,
    queue: queueTab,
    terminal: terminalTab,
    debugger: debuggerTab,
    clone: cloneTab,
    blueprint: blueprintTab,
    build: buildTab,
    folder: folderTab,
    entities: entitiesTab,
    file: fileTab,
    assistant: assistantTab,
    assistantRecord: recordTab,
    seenSchema: seenSchemaTab,
    disks: disksTab,
};

/** All kinds of tabs, in the order of the menu for new tabs. The keys are stored with the tabs. */
export const tabKinds: ReadonlyMap<string, TabKind<unknown>> = new Map(Object.entries(kinds));
