import { expect, test } from "vitest";
import type { BackendSession } from "../sessions/backendSession.ts";
import { watchPrograms } from "./faultyPrograms.ts";

test("programs that only lacked others are fine in the end, and the rest are named", async () => {
    const made = new Set<string>();
    const needs: Record<string, string> = { A: "B", B: "C" };
    const server = {
        async query(text: string) {
            const name = text.at(-1)!;
            made.add(name);
            const isFaulty = name in needs && !made.has(needs[name]!);
            const messages = isFaulty ? [{ severity: "error", text: `PLS-00201: identifier '${needs[name]}' must be declared` }] : [];
            return { results: [], changed: 0, messages };
        },
    } as unknown as BackendSession;
    const { session, faults } = watchPrograms(server);
    for (const name of ["A", "B", "D"]) {
        await session.query(`CREATE OR REPLACE PROCEDURE ${name}`);
    }
    expect(await faults()).toEqual(["B doesn't compile there: PLS-00201: identifier 'C' must be declared."]);
});
