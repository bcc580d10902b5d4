import type { FileHandle } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../desktop/safeFiles.ts";
import { explained } from "../files/problems.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { csvText } from "../results-export/delimitedText.ts";
import { readRows } from "./fileReader.ts";
import { isNoRow } from "./fileLook.ts";
import type { RowTaker } from "./fileRow.ts";
import type { FilePlan } from "./importTypes.ts";
import { mustBeSame } from "./rowSource.ts";

export interface LeftOutOrder {
    /** The plan of the import. */
    plan: FilePlan;
    /** The reason why each row was left out, by its line. */
    reasons: Map<number, string>;
    /** The file to write. */
    file: string;
}

/** The user's umask decides who else may read the file, as for any file that a program saves. */
const usualMode = 0o666;

const reasonColumn = "left out because";

const { row: csvRow } = csvText({ columns: [], engine: "sqlite", withNames: false });

/** Writes the rows that an import left out, as they appear in the original file, so that they can be corrected and imported. */
async function writeLeftOut({ plan, reasons }: LeftOutOrder, handle: FileHandle, signal: AbortSignal): Promise<void> {
    const { form } = plan;
    let text = "";
    const add = (reason: string, values: (string | null)[]): void => {
        text += csvRow([reason, ...values], 0);
    };
    const { width, keepsEmpty } = form.kind === "delimited" ? form : {};
    let mayHaveNames = form.kind !== "json" && form.hasNames;
    if (form.kind === "json") {
        add(reasonColumn, form.names);
    }
    const take: RowTaker = {
        row(row) {
            if (isNoRow(row, width, keepsEmpty)) {
                return;
            }
            const isNames = mayHaveNames && row.count === (width ?? row.count);
            mayHaveNames &&= !isNames;
            const reason = isNames ? reasonColumn : reasons.get(row.line);
            if (reason !== undefined) {
                add(
                    reason,
                    Array.from({ length: row.count }, (_, column) => row.value(column)),
                );
            }
        },
        broken({ line, value }) {
            // Its quotes don't show where its values end.
            add(reasons.get(line) ?? "", form.kind === "delimited" ? value.split(form.delimiter) : [value]);
        },
    };
    const mustBeImported = (): Promise<void> =>
        explained(plan.file, () => mustBeSame(plan, "it was imported, so the rows that were left out can't be found in it any more."));
    await mustBeImported();
    for await (const _ of readRows(plan.file, form, take)) {
        await handle.appendFile(text);
        text = "";
        signal.throwIfAborted();
    }
    await handle.appendFile(text);
    await mustBeImported();
}

export const saveLeftOut = (order: LeftOutOrder, signal: AbortSignal): Promise<void> =>
    explained(dirname(order.file), () => replaceFile(order.file, (handle) => writeLeftOut(order, handle, signal), usualMode));

export default job(async (order: LeftOutOrder, _: unknown, signal): Promise<void> => {
    watchParent();
    await saveLeftOut(order, signal);
});
