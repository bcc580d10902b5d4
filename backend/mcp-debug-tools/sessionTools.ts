import { randomUUID } from "node:crypto";
import { z } from "zod";
import { placeInput } from "../ai-workspace/schemaTools.ts";
import { connectionBy } from "../mcp-server/connectionTools.ts";
import { createAreaClient, type Areas } from "../areaClient.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import { asName, type AssistantGate, type AssistantPlace } from "../mcp-server/assistantGate.ts";
import { placeOf } from "../mcp-server/assistantQueries.ts";
import { dataNotice, type ToolAnswer, type ToolCall, type ToolTable } from "../mcp-server/toolTable.ts";
import type { DebugEnd, OracleDebuggerRequests } from "../oracle-debugger/ipcTypes.ts";
import type { DebugProgress, Step } from "../oracle-debugger/ipcTypesRuntime.ts";
import { ORACLE_DEBUGGER_CHANNELS } from "../oracle-debugger/requests.ts";
import { routineCall } from "../oracle-debugger/routineCall.ts";

interface Surroundings {
    connections: Pick<ConnectionStore, "state">;
    gate: AssistantGate;
    areas: Areas;
}

interface Debugged {
    place: AssistantPlace;
    /** Only this caller may continue the session. */
    caller: string;
    stop: AbortController;
    progress?: DebugProgress;
    end?: DebugEnd | { failure: string };
    wake: () => void;
    idle?: NodeJS.Timeout;
}

/** An abandoned program keeps its locks, so it is ended after this time (in milliseconds). */
const idleTime = 5 * 60_000;

const callerOf = ({ client, session }: ToolCall): string => JSON.stringify([client, session]);

function endText(end: NonNullable<Debugged["end"]>): string {
    if ("failure" in end) {
        return `It couldn't continue: ${end.failure}`;
    }
    if ("lacks" in end) {
        const missing = end.lacks.requirements.filter(({ state }) => state === "missing");
        return [
            "The database doesn't let this login debug yet. An administrator can change that:",
            ...missing.map(({ text, mend }) => (mend ? `${text}\n${mend}` : text)),
        ].join("\n");
    }
    return [
        "The program has ended. Its uncommitted changes have been rolled back.",
        ...end.messages.map(({ type, content }) => `${type}: ${content}`),
    ].join("\n");
}

function standing(id: string, { progress, end }: Debugged): ToolAnswer {
    if (end) {
        return { text: endText(end), data: { session: id, state: "ended", end } };
    }
    const { callStack = [], variables = [], problem } = progress ?? {};
    const calls = callStack.map(({ frameNumber, programOwner, programName, lineNumber }) => ({
        frameNumber,
        programOwner,
        programName,
        lineNumber,
    }));
    const frames = callStack.map(({ frameNumber, programName, lineNumber }) => `${frameNumber}: ${programName}, line ${lineNumber}`);
    const values = variables.map(({ name, type, value }) => `${name} (${type}) = ${value ?? "NULL"}`);
    return {
        text: [`Debug session ${id} has stopped. Calls:`, ...frames, ...(problem ? [problem] : []), "Variables:", ...values].join("\n"),
        data: { session: id, state: "stopped", frames: calls, variables: values },
    };
}

/** Adds the tools for debugging Oracle's stored programs. */
export function registerDebugSessionTools(tools: ToolTable, { connections, gate, areas }: Surroundings): void {
    const requests = createAreaClient<OracleDebuggerRequests>(areas, ORACLE_DEBUGGER_CHANNELS);
    const sessions = new Map<string, Debugged>();

    function sessionOf(id: string, call: ToolCall): Debugged {
        const debugged = sessions.get(id);
        if (!debugged || debugged.caller !== callerOf(call)) {
            throw new Error(`There is no debug session ${id} any more. debug_program starts one.`);
        }
        return debugged;
    }

    /** Returns the current settings, since the user may have closed the connection to the assistant in the meantime. */
    const placeNow = async ({ place }: Debugged): Promise<AssistantPlace> =>
        placeOf({ connection: await connectionBy(connections, place.id) });

    /** Settles when the program has stopped again or has ended. */
    async function untilStopped(id: string, debugged: Debugged, stopsBefore: number, signal: AbortSignal): Promise<ToolAnswer> {
        clearTimeout(debugged.idle);
        const giveUp = (): void => debugged.wake();
        signal.addEventListener("abort", giveUp);
        try {
            while (!debugged.end && !(debugged.progress?.debugState === "stopped" && debugged.progress.stops > stopsBefore)) {
                if (signal.aborted) {
                    debugged.stop.abort(new Error("The assistant has cancelled it."));
                    throw signal.reason as Error;
                }
                await new Promise<void>((resolve) => {
                    debugged.wake = resolve;
                });
            }
        } finally {
            signal.removeEventListener("abort", giveUp);
        }
        if (debugged.end) {
            sessions.delete(id);
        } else {
            debugged.idle = setTimeout(() => debugged.stop.abort(new Error("Nobody continued it.")), idleTime).unref();
        }
        return standing(id, debugged);
    }

    async function follow(id: string, debugged: Debugged, start: Parameters<typeof requests.debug>[2]): Promise<void> {
        const send = (progress: DebugProgress): void => {
            debugged.progress = progress;
            debugged.wake();
        };
        try {
            debugged.end = await requests.debug({ signal: debugged.stop.signal, send }, id, start);
        } catch (error) {
            debugged.end = { failure: (error as Error).message };
        }
        debugged.wake();
    }

    tools.add({
        name: "debug_program",
        title: "Debug a stored program",
        description: `Calls a routine of an Oracle package or a stored program in the debugger, once the user has allowed it. Its changes are rolled back.
Returns where it first stops, with its variables, and the session for debug_step. ${dataNotice}`,
        input: {
            connection: placeInput.connection,
            owner: z.string().min(1),
            program: z.string().min(1).describe("The package, procedure or function"),
            routine: z.string().default("").describe("The routine in the package; leave it out for a standalone program"),
            values: z.record(z.string(), z.string()).default({}).describe("The arguments by their names, as plain text"),
            lines: z
                .array(z.number().int().min(1))
                .max(50)
                .default([])
                .describe("Lines of the body to stop at; without any it stops at the first"),
        },
        reads: false,
        destroys: true,
        async run({ connection: id, owner, program, routine, values, lines }, call) {
            const connection = await connectionBy(connections, id);
            if (connection.engine !== "oracle") {
                throw new Error(`${connection.name} isn't an Oracle database. Only their programs can be debugged.`);
            }
            const place = placeOf({ connection });
            const unit = { owner, name: program };
            const { routines } = await gate.read(place, call, { text: `Read ${owner}.${program}` }, async () => ({
                answer: await requests.source(call, id, unit),
            }));
            const called = routines.find(({ name }) => name.toUpperCase() === routine.toUpperCase());
            if (!called) {
                const names = routines.map(({ name }) => name).join(", ");
                throw new Error(`${owner}.${program} has no routine "${routine}" that can be called. ${names ? `It has: ${names}.` : ""}`);
            }
            const block = routineCall(unit, called, values);
            const change = {
                title: `Let the assistant debug ${asName(program)} on ${connection.name}?`,
                where: "Its changes are rolled back, except those that it commits itself. This block will run:",
                button: "Debug it",
                shown: block,
            };
            return gate.change(place, call, { ...change, text: block }, async () => {
                const session = randomUUID();
                const debugged: Debugged = { place, caller: callerOf(call), stop: new AbortController(), wake: () => {} };
                sessions.set(session, debugged);
                const breakpoints = lines.map((line, at) => ({ id: at + 1, unit, line, enabled: true }));
                void follow(session, debugged, {
                    connection: id,
                    unit,
                    routine: called.name,
                    call: block,
                    breakpoints,
                    keepsChanges: false,
                    callers: [],
                });
                return { answer: await untilStopped(session, debugged, 0, call.signal) };
            });
        },
    });

    const sessionInput = { session: z.string().min(1).describe("From debug_program") };

    tools.add({
        name: "debug_step",
        title: "Continue in the debugger",
        description: `Continues a stopped program: to the next breakpoint, over a line, into a call or out of it.
Returns where it stops next with its variables, or how it has ended. ${dataNotice}`,
        input: { ...sessionInput, step: z.enum(["on", "over", "into", "out"]) },
        reads: true,
        async run({ session, step }, call) {
            const debugged = sessionOf(session, call);
            const stops = debugged.progress?.stops ?? 0;
            return gate.read(await placeNow(debugged), call, { text: `Step ${step}` }, async () => {
                await requests.go(call, session, step satisfies Step);
                return { answer: await untilStopped(session, debugged, stops, call.signal) };
            });
        },
    });

    tools.add({
        name: "debug_variables",
        title: "Read variables in the debugger",
        description: `Reads the variables of one of the calls that a stopped program is in.
Returns their names, types and values. ${dataNotice}`,
        input: { ...sessionInput, frame: z.number().int().min(0).default(0).describe("The call's number, 0 for where it stands") },
        reads: true,
        async run({ session, frame }, call) {
            const debugged = sessionOf(session, call);
            return gate.read(await placeNow(debugged), call, { text: `Read variables` }, async () => {
                const read = await requests.variables(call, session, debugged.progress?.stops ?? 0, frame);
                const variables = read.map(({ name, type, value }) => ({ name, type, value }));
                const text = variables.map(({ name, type, value }) => `${name} (${type}) = ${value ?? "NULL"}`).join("\n") || "None.";
                return { answer: { text, data: { variables } } };
            });
        },
    });

    tools.add({
        name: "debug_stop",
        title: "End a debug session",
        description: `Ends a program that is being debugged. Its changes are rolled back.
Returns its output so far.`,
        input: sessionInput,
        reads: true,
        async run({ session }, call) {
            const debugged = sessionOf(session, call);
            return gate.read(debugged.place, call, { text: "End the program" }, async () => {
                debugged.stop.abort(new Error("The assistant has ended it."));
                return { answer: await untilStopped(session, debugged, Infinity, call.signal) };
            });
        },
    });
}
