import { createReadStream } from "node:fs";
import { mkdtemp, open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { Call } from "../../../desktop/requests.ts";
import { discard, replaceFile } from "../../../desktop/safeFiles.ts";
import { explained } from "../../files/problems.ts";
import { wholePath } from "../../files/folders.ts";
import { csvLine } from "../../results-export/delimitedText.ts";
import { createPatience } from "../transfers/patience.ts";
import { cellOf, type EntityType } from "./entityValues.ts";
import { headingOf } from "./import/entityFile.ts";
import type { ExportProgress } from "./requests.ts";
import type { Entity, TablePort } from "./tablePort.ts";

const pageEntities = 1000;
/** The user's umask decides who may read the file, as for any file that a program saves. */
const usualMode = 0o666;

/** Converts each entity to a line. Columns are in the order in which they first appear, so earlier lines are only missing the last ones. */
function createLines(): { line: (entity: Entity) => string; heading: () => string } {
    const columns = new Map<string, EntityType>();
    return {
        line({ partition, row, values }) {
            for (const [name, { type }] of Object.entries(values)) {
                if (!columns.has(name)) {
                    columns.set(name, type);
                }
            }
            const keys = [partition, row].map((text) => cellOf({ type: "String", text }, "String"));
            const cells = [...columns].map(([name, type]) => (Object.hasOwn(values, name) ? cellOf(values[name]!, type) : null));
            return csvLine([...keys, ...cells]);
        },
        heading: () => csvLine(["PartitionKey", "RowKey", ...[...columns].map(([name, type]) => headingOf(name, type))]),
    };
}

/** Exports all entities that match a filter to a CSV file, which is only created when it is complete. Returns their number. */
export async function exportEntities(
    tables: TablePort,
    table: string,
    filter: string,
    path: string,
    { signal, send }: Call<ExportProgress>,
): Promise<number> {
    const file = wholePath(path);
    // The first line needs the columns of all entities, which are only known at the end.
    const folder = await mkdtemp(join(tmpdir(), "pelquin-export-"));
    const lines = createLines();
    let count = 0;
    const patience = createPatience(signal, () => void send({ done: count, why: patience.why() }));
    try {
        const body = join(folder, "entities");
        const written = await open(body, "wx", 0o600);
        try {
            for (let next: string | undefined, isFirst = true; isFirst || next !== undefined; isFirst = false) {
                const page = await patience.repeat(() => tables.page(table, filter, next, pageEntities, signal));
                await written.appendFile(page.entities.map(lines.line).join(""));
                count += page.entities.length;
                ({ next } = page);
                await send({ done: count });
                signal.throwIfAborted();
            }
        } finally {
            await written.close();
        }
        const write = async (whole: Awaited<ReturnType<typeof open>>): Promise<void> => {
            await whole.appendFile(lines.heading());
            for await (const piece of createReadStream(body, { signal }) as AsyncIterable<Buffer>) {
                await whole.appendFile(piece);
            }
        };
        await explained(dirname(file), () => replaceFile(file, write, usualMode));
        return count;
    } finally {
        await discard(folder);
    }
}
