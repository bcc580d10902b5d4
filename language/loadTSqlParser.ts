type TSqlModule = typeof import("./tsql/index.ts");

/** Returns the same module to all callers. After a failure, the next call loads it again. */
export function createLoader<Module>(load: () => Promise<Module>): () => Promise<Module> {
    let slot: Promise<Module> | undefined;
    return () =>
        (slot ??= load().catch((error: unknown) => {
            slot = undefined;
            throw error;
        }));
}

/**
 * The T-SQL parser, several megabytes of code. If a module fails while it is starting, its thread refuses to load it again. Only another
 * thread can, so the parse worker ends after such a failure and is replaced.
 */
export const loadTSqlParser: () => Promise<TSqlModule> = createLoader(() => import("./tsql/index.ts"));
