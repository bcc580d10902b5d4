import { pathInSql } from "../../language/sqlNames.ts";
import { storedProgram } from "../query-engine-adapters/oracleMessages.ts";
import type { BackendSession } from "../sessions/backendSession.ts";

/** Creating the program again would enable a disabled trigger, and fail for a type that others use. */
function compiling(text: string): string {
    const { owner = "", name, type } = storedProgram(text)!;
    const [kind, body = ""] = type.replace("%", "").split(" ");
    return `ALTER ${kind} ${pathInSql("oracle", owner, name)} COMPILE ${body}`.trimEnd();
}

/**
 * Oracle also stores programs that don't compile, perhaps only because others follow later. `faults` compiles them again and describes
 * those that still don't, as sentences.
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
                // A later step may have dropped the program.
                const answer = await session.query(compiling(text)).catch(() => undefined);
                const error = answer?.messages.find(({ severity }) => severity === "error");
                told.push(...(error ? [`${storedProgram(text)!.name} doesn't compile there: ${error.text.replace(/\.?$/, ".")}`] : []));
            }
            return told;
        },
    };
}
