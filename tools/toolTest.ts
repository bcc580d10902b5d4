/*
 * Sets up the assistant's tools with a simulated user and record. When the approvals change, a
 * listener notes new questions in `asked` and answers them with the current choice, so a tool that
 * waits for approval can go on. The texts that the gate records end up in `recorded`.
 */
import { createApprovals } from "../backend/mcp-server/approvals.ts";
import { createAssistantGate, type AssistantGate } from "../backend/mcp-server/assistantGate.ts";
import type { Approval } from "../backend/mcp-server/requests.ts";
import { createToolTable, type ToolAnswer, type ToolTable } from "../backend/mcp-server/toolTable.ts";

export interface ToolTest {
    tools: ToolTable;
    gate: AssistantGate;
    /** The questions that the user was asked, oldest first. */
    asked: Approval[];
    /** The texts in the record. */
    recorded: (string | undefined)[];
    /** Sets the user's answer from now on. */
    answers: (allowed: boolean) => void;
    call: (tool: string, given?: Record<string, unknown>) => Promise<ToolAnswer>;
}

/** Calls the assistant's tools as a client does. The user answers at once. */
export function startToolTest(): ToolTest {
    const tools = createToolTable();
    const approvals = createApprovals();
    const asked: Approval[] = [];
    const recorded: (string | undefined)[] = [];
    let allowed = true;
    approvals.onChange(async () => {
        for (const question of await approvals.waiting()) {
            // A question can still be waiting when the listener runs again, so its id keeps it
            // from being noted twice.
            if (!asked.some(({ id }) => id === question.id)) {
                asked.push(question);
            }
            approvals.answer(question.id, allowed, question.seal);
        }
    });
    return {
        tools,
        gate: createAssistantGate(approvals, { add: ({ text }) => void recorded.push(text) }),
        asked,
        recorded,
        answers(answer) {
            // The listener reads this when it answers, so set it before the call that asks.
            allowed = answer;
        },
        async call(name, given = {}) {
            const tool = tools.all().find((one) => one.name === name)!;
            const { z } = await import("zod");
            // Arguments that don't fit the tool's schema throw here, before the tool runs.
            // Defaults in the schema are filled in.
            return tool.run(z.object(tool.input).parse(given), {
                client: "Test",
                session: "1",
                tool: name,
                signal: AbortSignal.timeout(30_000),
                progress() {},
            });
        },
    };
}
