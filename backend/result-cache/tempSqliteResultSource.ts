import { existsSync } from "node:fs";
import type { ResultSource } from "./resultSource.ts";
import { createTempSqliteReadPath } from "./tempSqliteCore.ts";

export const noLongerKept = "These rows are no longer available. Run the statement again.";

function open(path: string, order: string | undefined): ResultSource {
    try {
        return createTempSqliteReadPath(path, order);
    } catch (error) {
        // Other programs may delete files in the cache folder.
        throw existsSync(path) ? error : new Error(noLongerKept, { cause: error });
    }
}

/** Reads the rows of a result from its file, which is opened on first use. */
export function createTempSqliteResultSource(path: string, order?: string): ResultSource {
    let opened: ResultSource | undefined;
    const source = (): ResultSource => (opened ??= open(path, order));
    return {
        window: (...given) => source().window(...given),
        value: (...given) => source().value(...given),
        rows: (...given) => source().rows(...given),
        close() {
            opened?.close();
            opened = undefined;
        },
    };
}
