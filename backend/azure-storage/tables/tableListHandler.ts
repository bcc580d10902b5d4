import type { TablePort } from "./tablePort.ts";

/** Returns the names of an account's tables, a page at a time. */
export async function* handleTableList(tables: TablePort, signal: AbortSignal): AsyncGenerator<string[]> {
    let next: string | undefined;
    do {
        const page = await tables.list(next, signal);
        yield page.names;
        ({ next } = page);
    } while (next !== undefined);
}
