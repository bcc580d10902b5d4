import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { engines, type EngineId } from "../../language/engines.ts";

/** What the server can't keep the assistant from while it reads with the user's own login. */
const open = {
    pgsql: "PostgreSQL refuses changes while the assistant reads. What functions of the database reach outside of it stays open: files, programs, other servers.",
    mysql: "MySQL refuses changes while the assistant reads. What loadable functions do outside of the database stays open.",
    sqlite: "SQLite opens the file for reading only, so nothing stays open.",
    mssql: undefined,
    oracle: undefined,
} as const satisfies Record<EngineId, string | undefined>;

/** Says in a sentence what is open to the assistant beyond reading, or what it can't do without a login of its own. */
export function leftOpen({
    engine,
    assistant,
    assistantUser,
    readOnly,
}: Pick<SavedConnection, "engine" | "assistant" | "assistantUser" | "readOnly">): string | undefined {
    if (!assistant) {
        return undefined;
    }
    if (assistantUser && engine !== "sqlite") {
        return `It reads as ${assistantUser}, and may do there what that login may.`;
    }
    const { name } = engines[engine];
    return (
        open[engine]
        ?? (assistant === "ask" && !readOnly
            ? `${name} has no sessions that only read, so you are asked before every query until the assistant has a login of its own.`
            : `${name} has no sessions that only read, so the assistant can't query it until it has a login of its own.`)
    );
}
