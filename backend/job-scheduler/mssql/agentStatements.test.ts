/*
 * Runs the texts of the Agent queries and of one sample call through the MSSQL script parser and
 * expects no errors, so no server is needed.
 */
import { expect, test } from "vitest";
import { scriptMakers } from "../../../language/scripts.ts";
import { callStatement, callText, type AgentCall } from "./agentCalls.ts";
import { agentQueries } from "./agentQueries.ts";
import type { AgentQuestion } from "./agentRows.ts";

test("every statement sent to the Agent is valid SQL, and a value in a shown statement can't end its quotes", async () => {
    const makeScript = await scriptMakers.mssql();
    const call: AgentCall = { does: "change", procedure: "sp_update_job", values: { job_name: "Anna's\n'; DROP TABLE x; --", enabled: 0 } };
    // A question without a procedure adds an empty text, which has to pass the check as well.
    const questions = Object.values<AgentQuestion>(agentQueries).flatMap(({ table, procedure }) => [table, procedure ?? ""]);
    for (const text of [...questions, callText(call), callStatement(call).text]) {
        const script = makeScript(text);
        const reading = script.check();
        let step = reading.next();
        // The check works in steps, and its errors are only in the value of the step that is done.
        while (!step.done) {
            step = reading.next();
        }
        expect(step.value.errors, text).toEqual([]);
    }
    expect(callText(call)).toBe("EXEC msdb.dbo.sp_update_job @job_name = N'Anna''s\n''; DROP TABLE x; --', @enabled = 0;");
});
