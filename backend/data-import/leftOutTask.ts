import type { FileHandle } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../desktop/safeFiles.ts";
import { explained } from "../files/problems.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { csvText } from "../results-export/delimitedText.ts";
import { readRows } from "./fileReader.ts";
import type { RowTaker } from "./fileRow.ts";
import type { FileForm } from "./importTypes.ts";

export interface LeftOutOrder {
    /** The imported file. */
    source: string;
    form: FileForm;
    /** Why each row was left out, by its line. */
    reasons: Map<number, string>;
    /** The file that gets them. */
    file: string;
}

/** Others may read it as the user's settings say, like any file that a program saves for them. */
const usualMode = 0o666;

const reasonColumn = "left out because";

const { row: csvRow } = csvText({ columns: [], engine: "sqlite", withNames: false });

/** Writes the rows that an import has left out as their file has them, so that they can be corrected and imported. */
async function writeLeftOut({ source, form, reasons }: LeftOutOrder, handle: FileHandle, signal: AbortSignal): Promise<void> {
    let text = "";
    const add = (reason: string, values: (string | null)[]): void => {
        text += csvRow([reason, ...values], 0);
    };
    const width = form.kind === "delimited" ? form.width : undefined;
    let mayHaveNames = form.kind !== "json" && form.hasNames;
    if (form.kind === "json") {
        add(reasonColumn, form.names);
    }
    const take: RowTaker = {
        row(row) {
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
            // Its quotes can't tell where its values end.
            add(reasons.get(line) ?? "", form.kind === "delimited" ? value.split(form.delimiter) : [value]);
        },
    };
    for await (const _ of readRows(source, form, take)) {
        await handle.appendFile(text);
        text = "";
        signal.throwIfAborted();
    }
    await handle.appendFile(text);
}

export default job(async (order: LeftOutOrder, _: unknown, signal): Promise<void> => {
    watchParent();
    await explained(dirname(order.file), () => replaceFile(order.file, (handle) => writeLeftOut(order, handle, signal), usualMode));
});
