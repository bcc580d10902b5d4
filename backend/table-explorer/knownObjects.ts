import type { EngineId } from "../../language/engines.ts";
import { databaseOfTable } from "../connections/savedConnection.ts";
import type { MetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import type { MetaInfoState } from "../metaInfo/requests.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import type { TablePlace } from "./requests.ts";

const systemSchema = /^(?:pg_.*|sys|information_schema|performance_schema|mysql)$/i;

/** Oracle's system views are public synonyms, which have no schema. */
export const isOfSystem = (engine: EngineId, { schema }: TablePlace): boolean =>
    engine === "oracle" ? schema === "" : systemSchema.test(schema);

/**
 * Returns the database's complete structure as soon as it is known. The structure stored by an earlier start is used if it contains the
 * table.
 */
export function knownObjects(
    metaInfo: Pick<MetaInfoStore, "watch" | "objects" | "renew">,
    engine: EngineId,
    place: TablePlace,
    signal: AbortSignal,
): Promise<SchemaObject[]> {
    if (isOfSystem(engine, place)) {
        // The structure doesn't include system tables, so reading a large database again wouldn't find them.
        return Promise.resolve([]);
    }
    const { connection, schema, name } = place;
    const database = databaseOfTable(engine, place);
    return new Promise((resolve, reject) => {
        let stop: (() => void) | undefined;
        let names: NonNullable<MetaInfoState["names"]> = [];
        const finish = (): void => {
            signal.removeEventListener("abort", cancel);
            // The first callback may come before `stop` is assigned.
            queueMicrotask(() => stop?.());
        };
        const cancel = (): void => {
            finish();
            reject(signal.reason as Error);
        };
        signal.addEventListener("abort", cancel);
        // An earlier failure is ignored, since watching starts another attempt.
        let isTried = false;
        let isRenewed = false;
        stop = metaInfo.watch(connection, database, true, ({ provenance, isReading, failure, names: newest }) => {
            names = newest ?? names;
            const hasTable = names.some((object) => object.schema === schema && object.name === name);
            const isWhole = provenance?.source === "catalog" || provenance?.source === "last start";
            const isLast = !isReading && isTried && (failure !== undefined || isRenewed);
            if ((isWhole && hasTable) || isLast) {
                finish();
                resolve(metaInfo.objects(connection, database, names));
            } else if (provenance?.source === "catalog" && !isReading && !isRenewed) {
                // Another program may have created the table since.
                isRenewed = true;
                queueMicrotask(() => metaInfo.renew(connection, database));
            }
            isTried = true;
        });
    });
}
