type TSqlModule = typeof import("./tsql/index.ts");

/** Gives every caller the same module. After a failure the next call loads again. */
export function createLoader<Module>(load: () => Promise<Module>): () => Promise<Module> {
    let slot: Promise<Module> | undefined;
    return () =>
        (slot ??= load().catch((error: unknown) => {
            slot = undefined;
            throw error;
        }));
}

/**
 * The T-SQL parser, some megabytes of code. A thread remembers a module that failed while it ran, and refuses its address
 * from then on. Only another thread really loads anew, so the parse worker ends with such a failure and is replaced.
 */
export const loadTSqlParser: () => Promise<TSqlModule> = createLoader(() => import("./tsql/index.ts"));
