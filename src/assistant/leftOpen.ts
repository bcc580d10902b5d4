import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { engines, type EngineId } from "../../language/engines.ts";

/** Describes which queries run without asking. */
const unasked = {
    pgsql: "Queries run without asking if PostgreSQL confirms that they only read.",
    mysql: "Queries run without asking if all functions in them are known to only read.",
    sqlite: "Queries run without asking, since the file is opened read-only.",
    mssql: undefined,
    oracle: undefined,
} as const satisfies Record<EngineId, string | undefined>;

/** Returns a sentence or two about what the assistant does on a connection without asking, and what it can't do without its own login. */
export function leftOpen({
    engine,
    assistant,
    assistantUser,
    readOnly,
}: Pick<SavedConnection, "engine" | "assistant" | "assistantUser" | "readOnly">): string | undefined {
    if (!assistant) {
        return undefined;
    }
    const { name } = engines[engine];
    const asks = assistant === "ask" && !readOnly;
    const rest = asks ? "You are asked about everything else." : "Everything else is refused.";
    const login = assistantUser && engine !== "sqlite" ? `It reads as ${assistantUser}. ` : "";
    if (unasked[engine] !== undefined) {
        return `${login}${unasked[engine]} ${rest}`;
    }
    if (login) {
        return `${login}Queries run without asking if that login can do nothing but read. ${rest}`;
    }
    return asks
        ? `${name} has no read-only sessions, so you are asked before every query until the assistant has a login of its own.`
        : `${name} has no read-only sessions, so the assistant can't query it until it has a login of its own.`;
}
