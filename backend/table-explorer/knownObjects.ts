import type { MetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import type { MetaInfoState } from "../metaInfo/requests.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import type { TablePlace } from "./requests.ts";

/** The database's whole structure, as soon as it is known. What an earlier start knew is good enough if it has the table. */
export function knownObjects(
    metaInfo: Pick<MetaInfoStore, "watch" | "objects" | "renew">,
    { connection, database, schema, name }: TablePlace,
    signal: AbortSignal,
): Promise<SchemaObject[]> {
    return new Promise((resolve, reject) => {
        let stop: (() => void) | undefined;
        let names: NonNullable<MetaInfoState["names"]> = [];
        const finish = (): void => {
            signal.removeEventListener("abort", cancel);
            // The first call comes before there is a way to stop.
            queueMicrotask(() => stop?.());
        };
        const cancel = (): void => {
            finish();
            reject(signal.reason as Error);
        };
        signal.addEventListener("abort", cancel);
        // An earlier failure says nothing: watching starts another try.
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
                // Another program has created the table since.
                isRenewed = true;
                queueMicrotask(() => metaInfo.renew(connection, database));
            }
            isTried = true;
        });
    });
}
