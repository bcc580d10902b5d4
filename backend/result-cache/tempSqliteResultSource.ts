import type { ResultSource } from "./resultSource.ts";
import { createTempSqliteReadPath } from "./tempSqliteCore.ts";

/** The rows of a result from its file, which is opened when the first are asked for. */
export function createTempSqliteResultSource(path: string, order?: string): ResultSource {
    let opened: ResultSource | undefined;
    const source = (): ResultSource => (opened ??= createTempSqliteReadPath(path, order));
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
