/*
 * Writes the blueprint of one database as a job that reports progress and can be cancelled.
 * buildBundle turns the fetched schema into a stream of files, and writeBundle draws this stream
 * through told, which counts the files and looks for a cancellation between them. The result lists
 * what is missing from the blueprint and which files are obsolete.
 */
import type { Target } from "../connections/savedConnection.ts";
import { historyColumns } from "../metaInfo/mysqlHistory.ts";
import type { TableName } from "../database-clone/cloneTypes.ts";
import { unwrittenObjects } from "../ddl/unwrittenObjects.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { buildBundle } from "./buildBundle.ts";
import type { BlueprintFile, WrittenBlueprint } from "./databaseBlueprintTypes.ts";
import { openSchemaFetcher } from "../database-clone/schemaFetcher.ts";
import { writeBundle } from "./writeBundle.ts";

export interface BlueprintOrder {
    source: Target;
    /** Tables whose rows are included. */
    withRows: TableName[];
    /** An archive, or the manifest in a folder. */
    path: string;
}

/** In milliseconds. Progress is reported no more often than this. */
const tellEvery = 100;

export default job(
    async ({ source, withRows, path }: BlueprintOrder, send: (share: number) => Promise<void>, signal): Promise<WrittenBlueprint> => {
        watchParent();
        const fetcher = await openSchemaFetcher(source);
        signal.addEventListener("abort", () => fetcher.session.cancel());
        // A Set compares arrays by identity, so the keys are strings. JSON keeps schema and name
        // apart: ["a.b","c"] and ["a","b.c"] differ, while both would be a.b.c if joined by dots.
        const chosen = new Set(withRows.map(({ schema, name }) => JSON.stringify([schema, name])));
        const isChosen = ({ schema, name }: TableName): boolean => chosen.has(JSON.stringify([schema, name]));
        const { files, count, missing, unwritten } = buildBundle(fetcher, isChosen);
        async function* told(): AsyncGenerator<BlueprintFile> {
            // A file counts as done only when the consumer asks for the next one. With toldAt at
            // 0, the first file is reported at once: 0.25 if there are four.
            let [done, toldAt] = [0, 0];
            for await (const file of files) {
                signal.throwIfAborted();
                yield file;
                done++;
                if (Date.now() - toldAt > tellEvery) {
                    toldAt = Date.now();
                    await send(done / count);
                }
            }
        }
        const others = await unwrittenObjects(fetcher.schema.engine, fetcher.ask);
        const written = await writeBundle(told(), path);
        await fetcher.session.close();
        const histories = fetcher.schema.objects.flatMap((object) =>
            object.kind === "table" && isChosen(object) && historyColumns(object)
                ? [`The rows of ${object.name} are written as they are now, without their history.`]
                : [],
        );
        // For the other engines, these are objects that the login can't see. Their files aren't obsolete.
        const seesAll = fetcher.schema.engine === "pgsql" || others.length === 0;
        // A file whose object couldn't be written this time isn't obsolete, since the object still
        // exists.
        const obsolete = seesAll ? written.obsolete.filter((name) => !unwritten.includes(name)) : [];
        return { ...written, obsolete, missing: [...missing, ...histories, ...others] };
    },
);
