/*
 * Plays an Oracle server that reports a program as faulty while what it needs hasn't been made.
 * Three programs are created through the watched session, then `faults` compiles the faulty ones
 * again and names those that still fail.
 */
import { expect, test } from "vitest";
import type { BackendSession } from "../sessions/backendSession.ts";
import { watchPrograms } from "./faultyPrograms.ts";

test("programs that only lacked others are fine in the end, and the rest are named", async () => {
    const made = new Set<string>();
    const sent: string[] = [];
    const needs: Record<string, string> = { A: "B", B: "C" };
    const server = {
        async query(text: string) {
            sent.push(text);
            const name = /(?:TRIGGER|BODY|PROCEDURE|PACKAGE) (\w)/.exec(text)![1]!;
            made.add(name);
            // A fails at first because B follows later, and compiles the second time; B needs C,
            // which nobody makes; D needs nothing.
            const isFaulty = name in needs && !made.has(needs[name]!);
            const messages = isFaulty ? [{ severity: "error", text: `PLS-00201: identifier '${needs[name]}' must be declared` }] : [];
            return { results: [], changed: 0, messages };
        },
    } as unknown as BackendSession;
    // The wrapper passes each statement on to this fake server, so `sent` also holds the
    // compilations.
    const { session, faults } = watchPrograms(server);
    for (const program of ["TRIGGER A", "PACKAGE BODY B", "PROCEDURE D"]) {
        await session.query(`CREATE OR REPLACE ${program}`);
    }
    expect(await faults()).toEqual(["B doesn't compile there: PLS-00201: identifier 'C' must be declared."]);
    // A disabled trigger must stay disabled.
    expect(sent.slice(3)).toEqual(["ALTER TRIGGER A COMPILE", "ALTER PACKAGE B COMPILE BODY"]);
});
