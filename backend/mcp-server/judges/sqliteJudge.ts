import { StatementError } from "../../sessions/backendSession.ts";
import type { Judge } from "./judge.ts";

/** The driver refuses to prepare what isn't a mere query in a session for those. An explained statement is prepared, but not run. */
export const judgeSqlite: Judge = async ({ statement }, { session, signal }) => {
    try {
        await session.query(/^explain\b/i.test(statement) ? statement : `explain ${statement}`, { signal });
    } catch (error) {
        if (!(error instanceof StatementError)) {
            throw error;
        }
        // Any other mistake is told again when it runs.
        return /not authorized|prohibited/i.test(error.message) ? ["It does more than read."] : [];
    }
    return [];
};
