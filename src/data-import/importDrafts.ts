import { create } from "zustand";
import type { FilePlan } from "../../backend/data-import/importTypes.ts";
import type { Checked, FileSeen, GuessedColumn, OfferedType, PreviewCell } from "../../backend/data-import/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { fileRequests } from "../files/fileRequests.ts";
import { databaseOf, loadObjects } from "../metaInfo/metaInfoStore.ts";
import { onTabClosed } from "../stores/workspaceStore.ts";
import {
    baseType,
    checkedPlan,
    isOwnType,
    plannedColumns,
    tableColumn,
    typesTogether,
    type PlannedColumn,
    type TableColumn,
} from "./importPlan.ts";
import { importRequests } from "./importRequests.ts";
import type { ImportState } from "./importState.ts";

/** What is known about a file before its import. */
export interface ImportDraft {
    /** The latest guesses. After a change, they are based on the beginning of the file at first. */
    seen?: FileSeen;
    /** Whether these guesses are based on the complete file. */
    isWhole: boolean;
    /** The share of the file read so far (0 to 1). */
    share: number;
    /** How long reading the file took, in milliseconds. */
    ms?: number;
    /** Why the file, or the table that receives its rows, can't be read. */
    failure?: string;
    /** The columns of the existing table. */
    table?: readonly TableColumn[];
    columns: readonly PlannedColumn[];
    /** The user's settings that these columns are based on. */
    plannedFor?: string;
    /** The preview, with a list of cells for each imported column. */
    preview: readonly (readonly PreviewCell[])[];
    checked?: Checked;
    /** Whether `checked` covers the complete file with the current columns. */
    isChecked: boolean;
}

const nothing: ImportDraft = { isWhole: false, share: 0, columns: [], preview: [], isChecked: false };

const useDrafts = create<{ drafts: ReadonlyMap<string, ImportDraft> }>(() => ({ drafts: new Map() }));

export const draftOf = (tab: string): ImportDraft => useDrafts.getState().drafts.get(tab) ?? nothing;

export const useImportDraft = (tab: string): ImportDraft => useDrafts(({ drafts }) => drafts.get(tab) ?? nothing);

/** Everything that the columns depend on, as a text. */
const saidOfColumns = ({ file, connection, database, schema, table, known, dayFirst, columns }: ImportState): string =>
    JSON.stringify([file, connection, database, schema, table, known, dayFirst, columns]);

/** Whether the columns are based on the user's current settings and not on earlier ones. */
export const isPlanned = ({ plannedFor }: ImportDraft, state: ImportState): boolean => plannedFor === saidOfColumns(state);

const change = (tab: string, changes: Partial<ImportDraft>): void =>
    useDrafts.setState(({ drafts }) => ({ drafts: new Map(drafts).set(tab, { ...(drafts.get(tab) ?? nothing), ...changes }) }));

/** A check that takes less time than this (in milliseconds) shows no progress. */
const quickCheck = 600;

/** The work in progress for a tab, so that it can be cancelled when the user changes something. */
interface Work {
    state: ImportState;
    file?: string;
    /** The latest requests as texts, to recognise repeated ones. */
    looked?: string;
    table?: { for: string; columns: TableColumn[] };
    checked?: string;
    /** The latest guesses. They are shown once everything that depends on them is known. */
    seen?: FileSeen;
    isWhole?: boolean;
    /** Identifies the latest reading of the file. */
    look?: symbol;
    looking?: { cancel(): void };
    checking?: { cancel(): void };
}

const works = new Map<string, Work>();

/** Responds to a change by the user: everything that depends on it is determined again, the quick parts first. */
export function followImport(tab: string, state: ImportState): void {
    const work = works.get(tab) ?? { state };
    works.set(tab, work);
    work.state = state;
    const looked = JSON.stringify([state.file, state.known]);
    if (state.file !== "" && work.looked !== looked) {
        work.looked = looked;
        void look(tab, work);
    } else {
        void plan(tab, work);
    }
}

/** Reads the file again after it has changed or couldn't be read. */
export function readAgain(tab: string): void {
    const work = works.get(tab);
    if (work) {
        work.file = undefined;
        work.table = undefined;
        void look(tab, work);
    }
}

/** Reads the file again if another program has changed it. */
export async function readIfChanged(tab: string): Promise<void> {
    const { seen, state } = works.get(tab) ?? {};
    if (seen?.modified === undefined) {
        return;
    }
    const now = await fileRequests.look(state!.file).catch(() => undefined);
    const isOther = now === null || (now !== undefined && (now.size !== seen.size || now.modified !== seen.modified));
    if (isOther && works.get(tab)?.seen === seen) {
        readAgain(tab);
    }
}

async function look(tab: string, work: Work): Promise<void> {
    const { file } = work.state;
    const known = { ...work.state.known, language: navigator.language };
    // The same file may be read again before the first answer arrives.
    const own = Symbol();
    work.look = own;
    const isNewest = (): boolean => works.get(tab) === work && work.look === own;
    work.looking?.cancel();
    work.checking?.cancel();
    work.checked = undefined;
    if (work.file !== file) {
        work.file = file;
        work.seen = undefined;
        change(tab, { seen: undefined, checked: undefined });
    }
    work.isWhole = false;
    change(tab, { isWhole: false, isChecked: false, share: 0, failure: undefined });

    /** Guesses from the beginning of the file, unless the complete file has already been read. */
    async function guess({ start, size }: { start: Uint8Array; size: number }): Promise<void> {
        const seen = await importRequests.glance(start, size, known);
        if (isNewest() && !work.isWhole) {
            work.seen = seen;
            await plan(tab, work);
        }
    }
    // If something is wrong with the file, reading it completely reports that too.
    const tryGuess = (beginning: { start: Uint8Array; size: number }): Promise<void> => guess(beginning).catch(() => {});

    const { start, size } = work.seen ?? {};
    if (start && size !== undefined) {
        // Reading the complete file would delay this quick answer.
        await tryGuess({ start, size });
        if (!isNewest()) {
            return;
        }
    }
    const looking = importRequests.look(file, known).onPart((part) => {
        if (typeof part !== "number") {
            void (start || tryGuess(part));
        } else if (isNewest()) {
            change(tab, { share: part });
        }
    });
    work.looking = looking;
    try {
        const { ms, ...seen } = await looking;
        if (isNewest()) {
            work.seen = seen;
            work.isWhole = true;
            change(tab, { ms });
            await plan(tab, work);
        }
    } catch (error) {
        if (isNewest()) {
            change(tab, { failure: (error as Error).message });
        }
    }
}

async function tableColumns({ connection, database, schema, table }: ImportState, engine: EngineId): Promise<TableColumn[]> {
    const { names } = databaseOf(connection!, database);
    const found = names.find(
        (object) => object.kind === "table" && object.name === table && (schema === undefined || object.schema === schema),
    );
    const [object] = found ? await loadObjects(connection!, database, [found]) : [];
    const columns = object && "columns" in object ? object.columns : [];
    const ownTypes = names.filter((name) => columns.some(({ type }) => isOwnType(engine, name, type)));
    const known = await loadObjects(connection!, database, ownTypes);
    const types = await importRequests.tableTypes(
        engine,
        columns.map(({ type }) => baseType(engine, type, known)),
    );
    return columns.map((column, at) => tableColumn(engine, column, types[at]!));
}

/** Types that the back end has already offered. Most columns have one of only a few types. */
const offers = new Map<string, OfferedType[]>();

async function offersFor(engine: EngineId, columns: readonly GuessedColumn[]): Promise<OfferedType[][]> {
    const guesses = typesTogether(engine, columns);
    const keys = guesses.map((guess) => JSON.stringify([engine, guess]));
    const missing = guesses.filter((_, at) => !offers.has(keys[at]!));
    if (missing.length > 0) {
        const types = await importRequests.offeredTypes(engine, missing);
        missing.forEach((guess, at) => offers.set(JSON.stringify([engine, guess]), types[at]!));
    }
    return keys.map((key) => offers.get(key)!);
}

/** Determines what becomes of the columns, then how the first rows will look, and then which rows don't fit. */
async function plan(tab: string, work: Work): Promise<void> {
    const { state, seen, isWhole } = work;
    const engine = connectionOf(state.connection)?.engine;
    if (!seen) {
        return;
    }
    const isNewest = (): boolean => works.get(tab) === work && work.state === state && work.seen === seen;
    try {
        const offered = engine ? await offersFor(engine, seen.columns) : [];
        const { stamp } = databaseOf(state.connection ?? "", state.database).provenance ?? {};
        const target = JSON.stringify([state.connection, state.database, state.schema, state.table, stamp]);
        if (engine && state.table !== undefined && work.table?.for !== target) {
            const columns = await tableColumns(state, engine);
            // If there are no columns, they may just not be loaded yet.
            work.table = columns.length > 0 ? { for: target, columns } : undefined;
        }
        if (!isNewest()) {
            return;
        }
        const table = state.table === undefined ? undefined : (work.table?.columns ?? []);
        const columns = plannedColumns(state, seen, engine, offered, table);
        const imported = columns.flatMap(({ column }) => column ?? []);
        const preview = await importRequests.preview(imported, seen.decimalComma, seen.shown);
        if (isNewest()) {
            change(tab, { seen, isWhole, columns, plannedFor: saidOfColumns(state), table, preview, failure: undefined });
            if (isWhole) {
                await check(tab, work, checkedPlan(state.file, seen, columns));
            }
        }
    } catch (error) {
        if (isNewest()) {
            change(tab, { failure: (error as Error).message });
        }
    }
}

/** Finds the rows that don't fit. The previous result stays visible in the meantime. */
async function check(tab: string, work: Work, plan: FilePlan): Promise<void> {
    const asked = JSON.stringify(plan);
    if (work.checked === asked) {
        return;
    }
    work.checked = asked;
    work.checking?.cancel();
    change(tab, { isChecked: false });
    if (plan.columns.length === 0) {
        return;
    }
    const isNewest = (): boolean => works.get(tab) === work && work.checked === asked;
    const began = performance.now();
    const checking = importRequests
        .check(plan)
        .onPart((checked) => isNewest() && performance.now() - began > quickCheck && change(tab, { checked }));
    work.checking = checking;
    try {
        const checked = await checking;
        if (isNewest()) {
            change(tab, { checked, isChecked: true });
        }
    } catch (error) {
        if (isNewest()) {
            work.checked = undefined;
            throw error;
        }
    }
}

/** Cancels the work in progress for a tab. */
function forget(tab: string): void {
    const work = works.get(tab);
    work?.looking?.cancel();
    work?.checking?.cancel();
    works.delete(tab);
    useDrafts.setState(({ drafts }) => ({ drafts: new Map([...drafts].filter(([other]) => other !== tab)) }));
}

onTabClosed(({ id, kind }) => {
    if (kind === "import") {
        forget(id);
    }
});
