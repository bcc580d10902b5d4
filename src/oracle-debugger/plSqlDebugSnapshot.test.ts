/*
 * Checks that a snapshot keeps the position, variables, breakpoints and program output but drops
 * internal fields, and that there is none without a running session.
 */
import { expect, test } from "vitest";
import type { DebugVariable } from "../../backend/oracle-debugger/ipcTypesRuntime.ts";
import { plSqlDebugSnapshot, type DebuggerMoment } from "./plSqlDebugSnapshot.ts";

test("a snapshot has the program's position and output; an idle debugger has no snapshot", () => {
    const unit = { owner: "LEDGER", name: "BOOKING" };
    // Kept without `unit` so that the same object serves as input, with the unit added, and as the
    // expected frame. The variable and its `place` work the same way.
    const frame = { frameNumber: 0, programName: "BOOKING.POST", programOwner: "LEDGER", lineNumber: 5 };
    const variable = { name: "L_TOTAL", value: null, type: "NUMBER", scope: "local" } as const;
    const moment: DebuggerMoment = {
        debugState: "stopped",
        callStack: [{ ...frame, unit }],
        variables: [{ ...variable, place: { in: "frame", slot: 1, tag: "L" } } satisfies DebugVariable],
        messages: [
            { type: "output", content: "one" },
            { type: "info", content: "compiled with warnings" },
            { type: "output", content: "two" },
        ],
    };
    // The breakpoint's id and unit must be gone, and so must the "info" message between the two
    // outputs.
    expect(plSqlDebugSnapshot(moment, [{ id: 7, unit, line: 5, enabled: false, condition: "a = 1" }])).toEqual({
        debugState: "stopped",
        currentLine: 5,
        callStack: [frame],
        variables: [variable],
        breakpoints: [{ line: 5, enabled: false, condition: "a = 1" }],
        messages: ["one", "two"],
    });
    // The call stack and variables are still filled here, so the idle state alone must suppress
    // the snapshot.
    expect(plSqlDebugSnapshot({ ...moment, debugState: "idle" }, [])).toBeUndefined();
    expect(plSqlDebugSnapshot(undefined, [])).toBeUndefined();
});
