/*
 * Runs the Claude Code adapter against a played agent and checks the events that come out. The
 * agent is started as a process of its own and calls a tool through an MCP endpoint that is opened
 * here, so arguments, parser, process handling and tools are tested together. `run` sets the
 * script of a turn before it starts the adapter. The agent, the endpoint and the temporary folder
 * are shared, so two runs must not overlap. The last test starts nothing and looks only at the
 * arguments.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { z } from "zod";
import { isRunning } from "../../../desktop/processes.ts";
import { begun, finished, makePlayedAgent, streamed, type PlayedTurn } from "../../../tools/playedAgent.ts";
import { onWindows } from "../../../tools/systems.ts";
import { buildMcpServer } from "../../mcp-server/buildMcpServer.ts";
import { openMcpEndpoint, type McpEndpoint } from "../../mcp-server/mcpEndpoint.ts";
import { createToolTable } from "../../mcp-server/toolTable.ts";
import { buildClaudeCodeArguments, createClaudeCodeAdapter } from "./claudeCodeAdapter.ts";
import type { AgentEvent } from "./types.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-agent-"));
const agent = makePlayedAgent(join(folder, "bin"));
let endpoint: McpEndpoint;

beforeEach(({ skip }) => skip(onWindows, "the agent that is played here is a script, which Windows doesn't start"));
beforeAll(async () => {
    const tools = createToolTable();
    // Returns the sum both as text and as data, so that a test can follow both forms to the
    // `toolResult` event.
    tools.add({
        name: "add",
        title: "Add",
        description: "Adds.",
        input: { a: z.number(), b: z.number() },
        reads: true,
        run: async ({ a, b }) => ({ text: String(a + b), data: { sum: a + b } }),
    });
    endpoint = await openMcpEndpoint(0, (caller) => buildMcpServer(tools, caller));
});
afterAll(async () => {
    await endpoint.close();
    rmSync(folder, { recursive: true });
});

/**
 * What a test can change about a run. `silence` is the adapter's limit in milliseconds, and an
 * empty `path` stands for a program that wasn't found.
 */
interface Given {
    signal?: AbortSignal;
    silence?: number;
    path?: string;
    onEvent?: (event: AgentEvent) => void;
}

/**
 * Collects the events of one turn until the stream ends. `onEvent` is called while the agent may
 * still be running, so a test can intervene in the middle of a turn. Errors from the adapter reach
 * the caller.
 */
async function run(turn: PlayedTurn, { signal, silence, path = agent.path, onEvent }: Given = {}): Promise<AgentEvent[]> {
    agent.play(turn);
    const { token, end } = endpoint.admit({ client: "The chat", session: "1" });
    const events: AgentEvent[] = [];
    // The default replaces only a missing `path`. An empty one gets here and becomes `undefined`,
    // for which the adapter reports a missing program without starting anything.
    const adapter = createClaudeCodeAdapter(() => path || undefined, silence);
    // The blank first part has to disappear when the prompt is combined, since the first test
    // expects the agent to repeat exactly “Zähle 😀”.
    const told = {
        prompt: ["", "Zähle 😀"],
        tools: { address: endpoint.address, token },
        folder: join(folder, "work"),
        signal: signal ?? new AbortController().signal,
    };
    for await (const event of adapter.run(told)) {
        events.push(event);
        onEvent?.(event);
    }
    end();
    return events;
}

test("a turn is reported as events, wherever its lines are cut, and its calls reach our tools", async () => {
    const events = await run([
        begun,
        ...streamed("m1", "Ich zä", "hle. 😀"),
        "not JSON",
        { type: "something new", message: 5 },
        { $call: "add", id: "t1", given: { a: 2, b: 3 } },
        { type: "assistant", message: { id: "m2", role: "assistant", content: [{ type: "text", text: "You said: $prompt" }] } },
        finished,
    ]);
    // The line that isn't JSON and the unknown type leave no trace. The pieces of m1 appear once,
    // the second one marked as a continuation, while m2 was never streamed and therefore comes
    // from its full message. The call's name has lost the server's prefix, and 2 + 3 comes back in
    // both forms.
    expect(events).toEqual([
        { kind: "started", conversation: "conversation-1" },
        { kind: "text", text: "Ich zä", continues: false },
        { kind: "text", text: "hle. 😀", continues: true },
        { kind: "toolCall", id: "t1", tool: "add", input: { a: 2, b: 3 } },
        { kind: "toolResult", id: "t1", text: "5", data: { sum: 5 }, failed: false },
        { kind: "text", text: "You said: Zähle 😀" },
        { kind: "ended" },
    ]);
});

const failing = (result: string): PlayedTurn => [begun, { ...finished, is_error: true, result }];

test("an agent that can't answer is reported with the next step", async () => {
    const cases: [turn: PlayedTurn, given: Given, said: string][] = [
        [failing("Not logged in · Please run /login"), {}, "Run “claude” in a terminal, sign in there"],
        [[{ type: "result", is_error: true, errors: ["No conversation found with session ID: 1"] }], {}, "to start a new one"],
        [failing("Overloaded"), {}, "Claude Code has failed: Overloaded"],
        [
            [begun, { $exit: 3, says: "Out of memory" }],
            {},
            "ended in the middle of its answer. Send your message again. Its message: Out of memory",
        ],
        [[begun, { $wait: 60_000 }], { silence: 300 }, "sent nothing"],
        [[], { path: "" }, "which isn't on this computer. Install it"],
        [[], { path: join(folder, "nothing") }, "Claude Code can't be started"],
    ];
    // Only the last event counts, because most of these turns begin normally. For the silent
    // agent, just “sent nothing” is compared: its limit of 300 ms is rounded to 0 minutes in the
    // message.
    for (const [turn, given, said] of cases) {
        const last = (await run(turn, given)).at(-1);
        expect(last).toMatchObject({ kind: "ended", failure: expect.stringContaining(said) });
    }
    // Unlike the failures above, a line that is too long isn't reported as an event: the parser
    // throws, and the error leaves the adapter after the process has been stopped.
    await expect(run(["x".repeat(9 * 1024 * 1024)])).rejects.toThrow("a line of more than 8 MB");
}, 60_000);

test("a stopped agent ends with everything that it has started", async () => {
    const stop = new AbortController();
    let started = 0;
    const onEvent = (event: AgentEvent): void => {
        if (event.kind === "text") {
            started = Number(event.text);
            expect(isRunning(started)).toBe(true);
            stop.abort();
        }
    };
    const said = { type: "assistant", message: { id: "m", content: [{ type: "text", text: "$process" }] } };
    await run([begun, { $start: "exec sleep 60" }, said, { $wait: 60_000 }], { signal: stop.signal, onEvent });
    // Without this, the test would also pass if no text had arrived and the check in `onEvent` had
    // never run.
    expect(started).toBeGreaterThan(0);
    await expect.poll(() => isRunning(started)).toBe(false);
});

// The adapter gives the agent 5 seconds to end by itself after its answer, so this test needs more
// time than Vitest's usual 5 seconds.
test("an agent that keeps running after its answer is ended", async () => {
    expect((await run([begun, finished, { $wait: 60_000 }])).at(-1)).toEqual({ kind: "ended" });
}, 15_000);

test("other users of the computer can't read the token, and the agent has no tools but ours", () => {
    const given = buildClaudeCodeArguments({ conversation: "c1", tools: { address: "http://127.0.0.1:1/mcp", token: "S3cret" } });
    // The configuration contains only a reference to an environment variable, through which the
    // token itself is passed.
    expect(given.join(" ")).not.toContain("S3cret");
    expect(given).toContain("--strict-mcp-config");
    expect(given[given.indexOf("--tools") + 1]).toBe("");
    expect(given.slice(-2)).toEqual(["--resume", "c1"]);
});
