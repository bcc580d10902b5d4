import { wasCancelled } from "../../desktop/cancelled.ts";
import { RESULTS_EXPORT_CHANNELS, type ExportForm, type ResultsExportRequests } from "../../backend/results-export/requests.ts";
import { backend } from "../backend/index.ts";
import { writeDownload } from "../files/fileRequests.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { askValues } from "../pieces/questions.tsx";
import { tell, tellWork } from "../pieces/toasts.tsx";
import { resultModel, type ResultEntry } from "./resultModels.ts";
import { counted } from "../pieces/shownTimes.ts";

const requests = backend.client<ResultsExportRequests>(RESULTS_EXPORT_CHANNELS);

/** The table whose rows are exported, for statements that insert them again. */
export interface ExportedTable {
    /** As written in SQL. */
    path: string;
    /** The columns that the database fills itself. It refuses them in statements. */
    computed: readonly number[];
    /** Columns that it only accepts in special statements, because it numbers them. */
    numbered: readonly number[];
}

/** Writes all rows and the visible columns, as filtered and ordered, to a file in the user's downloads folder. */
async function exportResult(entry: ResultEntry, name: string, extension: string, form: ExportForm, table?: ExportedTable): Promise<void> {
    try {
        await writeDownload(name, extension, async (file) => {
            const model = resultModel(entry);
            // The user may just have typed a filter.
            await model.works.ended("arranges");
            const { shownRows, columns } = model;
            const written = columns.order.filter((column) => !table?.computed.includes(column));
            const givesNumbers = table?.numbered.some((column) => written.includes(column));
            const writing = requests.write(
                shownRows.id ?? entry.id,
                file,
                { ...form, ...(givesNumbers && { givesNumbers }) },
                false,
                written,
            );
            const shown = tellWork(`Writing ${file}`, () => writing.cancel());
            try {
                const { rows, notes } = await writing.onPart(({ rows, of }) =>
                    shown.update(`${counted(rows)} of ${counted(of)} in ${file}`, rows / Math.max(1, of)),
                );
                tell(`${counted(rows)} in ${file}`, {
                    action: { label: "Copy the path", run: () => void navigator.clipboard.writeText(file) },
                });
                notes.forEach((note) => tell(note, { failed: true }));
            } finally {
                shown.end();
            }
        });
    } catch (error) {
        if (!wasCancelled(error)) {
            tell((error as Error).message, { failed: true });
        }
    }
}

/** Passes the rows to a function that writes them, and releases them afterwards. */
type WithRows = (write: (entry: ResultEntry) => Promise<void>) => Promise<void>;

async function exportStatements(withRows: WithRows, name: string, own?: ExportedTable): Promise<void> {
    const answers = await askValues({
        title: "Which table do the statements insert into?",
        text: "Its name appears in them exactly as you write it.",
        stay: "Don't export",
        next: "Export",
        fields: [{ name: "table", label: "Table", value: own?.path ?? name }],
    });
    const table = answers?.get("table")?.trim();
    if (table) {
        await exportRows(withRows, name, "sql", { form: "sql", table }, own);
    }
}

/** For users who write 1,5, Excel reads numbers that way, too. */
const decimalComma = (1.5).toLocaleString().includes(",");

async function exportRows(
    withRows: WithRows,
    ...how: [name: string, extension: string, form: ExportForm, table?: ExportedTable]
): Promise<void> {
    try {
        await withRows((entry) => exportResult(entry, ...how));
    } catch (error) {
        if (!wasCancelled(error)) {
            tell((error as Error).message, { failed: true });
        }
    }
}

export const exportEntries = (withRows: WithRows, name: string, table?: ExportedTable): MenuEntries => [
    { label: "CSV", run: () => void exportRows(withRows, name, "csv", { form: "csv", withNames: true }) },
    { label: "CSV for Excel", run: () => void exportRows(withRows, name, "csv", { form: "excelCsv", decimalComma }) },
    { label: "Excel workbook", run: () => void exportRows(withRows, name, "xlsx", { form: "xlsx" }) },
    { label: "JSON", run: () => void exportRows(withRows, name, "json", { form: "json" }) },
    { label: "SQL statements…", run: () => void exportStatements(withRows, name, table) },
];
