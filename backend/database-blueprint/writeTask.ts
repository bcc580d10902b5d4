import type { Target } from "../connections/savedConnection.ts";
import type { TableName } from "../database-clone/cloneTypes.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { buildBundle } from "./buildBundle.ts";
import type { BlueprintFile, WrittenBlueprint } from "./databaseBlueprintTypes.ts";
import { openSchemaFetcher } from "./schemaFetcher.ts";
import { writeBundle } from "./writeBundle.ts";

export interface BlueprintOrder {
    source: Target;
    /** Tables whose rows come along. */
    withRows: TableName[];
    /** An archive, or the manifest in a folder. */
    path: string;
}

/** The user is told no more often (ms). */
const tellEvery = 100;

export default job(
    async ({ source, withRows, path }: BlueprintOrder, send: (share: number) => Promise<void>, signal): Promise<WrittenBlueprint> => {
        watchParent();
        const fetcher = await openSchemaFetcher(source);
        signal.addEventListener("abort", () => fetcher.session.cancel());
        const chosen = new Set(withRows.map(({ schema, name }) => JSON.stringify([schema, name])));
        const { files, count, missing } = buildBundle(fetcher, ({ schema, name }) => chosen.has(JSON.stringify([schema, name])));
        async function* told(): AsyncGenerator<BlueprintFile> {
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
        const written = await writeBundle(told(), path);
        await fetcher.session.close();
        return { ...written, missing };
    },
);
