import { join } from "node:path";
import type { Handlers } from "../../../../desktop/requests.ts";
import { explained } from "../../../files/problems.ts";
import { createSavedItems } from "../../../savedItems.ts";
import { watchState } from "../../../watchState.ts";
import { serviceError } from "../../serviceErrors.ts";
import type { TableImport, TableRequests } from "../requests.ts";
import type { TablePort } from "../tablePort.ts";
import { tablesIo } from "./importFile.ts";
import { runImportAttempt } from "./job/importRun.ts";

type ImportRequests = Pick<TableRequests, "startImport" | "stopImport" | "goOnWithImport" | "forgetImport" | "watchImports">;

/** Imports go on whether a window shows them or not. How far they are lies on the disk, so that they can go on after any end. */
export function createTableImports(tablesOf: (account: string) => TablePort, folder: string): Handlers<ImportRequests> {
    const saved = createSavedItems<TableImport>(join(folder, "tableImports.json"), "imports into tables");
    const running = new Map<string, AbortController>();
    const listeners = new Set<() => void>();
    const tell = (): void => listeners.forEach((listener) => listener());

    async function save(one: TableImport): Promise<void> {
        await saved.save(one);
        tell();
    }

    async function run(begun: TableImport): Promise<void> {
        const { id, account, file } = begun;
        const stopped = new AbortController();
        running.set(id, stopped);
        const { why: _, ...inputs } = begun;
        let now: TableImport = { ...inputs, state: "running" };
        try {
            await save(now);
            await explained(file, () =>
                runImportAttempt(now, tablesIo(tablesOf(account)), stopped.signal, async (progress) => {
                    now = { ...now, ...progress };
                    await save(now);
                }),
            );
            now = { ...now, state: "done" };
        } catch (error) {
            now = {
                ...now,
                kept: undefined,
                state: "stopped",
                ...(!stopped.signal.aborted && { why: (serviceError(error) as Error).message }),
            };
        }
        running.delete(id);
        await save(now).catch(tell);
    }

    return {
        startImport: (inputs) => void run({ ...inputs, id: crypto.randomUUID(), state: "running" }),
        stopImport: (id) => running.get(id)?.abort(),
        async goOnWithImport(id) {
            const one = (await saved.list()).find((other) => other.id === id);
            if (one && !running.has(id)) {
                void run(one);
            }
        },
        async forgetImport(id) {
            if (!running.has(id)) {
                await saved.remove(id);
                tell();
            }
        },
        watchImports: watchState(
            async () => {
                const all = await saved.list();
                // What ran when the program ended doesn't run any more.
                return all.map((one) => (one.state === "running" && !running.has(one.id) ? { ...one, state: "stopped" } : one));
            },
            (listener) => {
                listeners.add(listener);
                return () => listeners.delete(listener);
            },
        ),
    };
}
