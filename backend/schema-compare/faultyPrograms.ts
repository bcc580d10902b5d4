import { storedProgram } from "../query-engine-adapters/oracleMessages.ts";
import type { BackendSession } from "../sessions/backendSession.ts";

/**
 * Oracle also stores programs that don't compile, perhaps only because others follow later. `faults` runs their statements again and
 * describes those that still don't, as sentences.
 */
export function watchPrograms(session: BackendSession): { session: BackendSession; faults: () => Promise<string[]> } {
    const faulty = new Set<string>();
    return {
        session: {
            ...session,
            async query(statement, options) {
                const answer = await session.query(statement, options);
                if (
                    typeof statement === "string"
                    && storedProgram(statement)
                    && answer.messages.some(({ severity }) => severity === "error")
                ) {
                    faulty.add(statement);
                }
                return answer;
            },
        },
        async faults() {
            const told: string[] = [];
            for (const text of faulty) {
                const { messages } = await session.query(text);
                const error = messages.find(({ severity }) => severity === "error");
                told.push(...(error ? [`${storedProgram(text)!.name} doesn't compile there: ${error.text.replace(/\.?$/, ".")}`] : []));
            }
            return told;
        },
    };
}
