import { StatementError } from "../../sessions/backendSession.ts";
import type { Judge } from "./judge.ts";

/** In such a session, the driver refuses to prepare anything but a plain query. EXPLAIN prepares a statement without running it. */
export const judgeSqlite: Judge = async ({ statement }, { session, signal }) => {
    try {
        await session.query(/^explain\b/i.test(statement) ? statement : `explain ${statement}`, { signal });
    } catch (error) {
        if (!(error instanceof StatementError)) {
            throw error;
        }
        // Any other mistake will be reported when the query runs.
        return /not authorized|prohibited/i.test(error.message) ? ["It does more than read."] : [];
    }
    return [];
};
