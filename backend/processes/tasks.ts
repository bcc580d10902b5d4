// The tasks that run in separate processes. Each process can be killed in the middle of a native call, and none of them delays the window's
// requests.

/** The module of each task. A process loads only its own. */
export const tasks = {
    files: () => import("../files/filesTask.ts"),
    diagnosis: () => import("../connection-diagnostics/diagnosisTask.ts"),
    keyring: () => import("../connections/keyringTask.ts"),
    sampleShop: () => import("../sample-shop/sampleShopTask.ts"),
    arrangement: () => import("../result-cache/arrangement.ts"),
    search: () => import("../result-cache/rowSearch.ts"),
    export: () => import("../results-export/exportTask.ts"),
    import: () => import("../data-import/importTask.ts"),
    databaseClone: () => import("../database-clone/cloneTask.ts"),
    databaseLook: () => import("../database-clone/lookTask.ts"),
    databaseBuild: () => import("../database-blueprint/buildTask.ts"),
    databaseBlueprint: () => import("../database-blueprint/writeTask.ts"),
    databaseBlueprintFiles: () => import("../database-blueprint/filesTask.ts"),
    databaseInside: () => import("../database-clone/insideTask.ts"),
    databaseRemove: () => import("../database-clone/removeTask.ts"),
    importLook: () => import("../data-import/lookTask.ts"),
    importLeftOut: () => import("../data-import/leftOutTask.ts"),
    importCheck: () => import("../data-import/checkTask.ts"),
    dataCompare: () => import("../data-compare/compareTask.ts"),
    dataChanges: () => import("../data-compare/changesTask.ts"),
    schemaCompare: () => import("../schema-compare/compareTask.ts"),
    schemaChanges: () => import("../schema-compare/changesTask.ts"),
    dependencies: () => import("../dependencies/dependenciesTask.ts"),
    metaInfo: () => import("../metaInfo/metaInfoTask.ts"),
    valueFile: () => import("../binary-value/valueFileTask.ts"),
    statementIntent: () => import("../mcp-server/intentTask.ts"),
    session: () => import("../sessions/sessionTask.ts"),
    terminal: () => import("../terminal/terminalTask.ts"),
    storage: () => import("../azure-storage/storageTask.ts"),
    transfers: () => import("../azure-storage/transfers/transfersTask.ts"),
} as const satisfies Record<string, () => Promise<{ default: Task<never, unknown> }>>;

export type TaskName = keyof typeof tasks;

/** Receives a function for reports, whose result settles when the report has been sent, and returns a function that takes orders. */
export type Task<Order, Report> = (report: (report: Report) => Promise<void>) => (order: Order) => void;

type TaskOf<Name extends TaskName> = Awaited<ReturnType<(typeof tasks)[Name]>>["default"];
export type OrderOf<Name extends TaskName> = Parameters<ReturnType<TaskOf<Name>>>[0];
export type ReportOf<Name extends TaskName> = Parameters<Parameters<TaskOf<Name>>[0]>[0];

/** The last message of a process that ends because of an error. */
export interface Fault {
    fault: string;
}
