import { chmodSync, copyFileSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** A line that the agent writes, or a step that `playedAgent.mjs` explains. */
export type PlayedTurn = (object | string)[];

/** Creates an agent with this name in the folder. `play` sets its next turn. */
export function makePlayedAgent(folder: string): { path: string; play: (turn: PlayedTurn) => void } {
    const path = join(folder, "claude");
    mkdirSync(folder, { recursive: true });
    copyFileSync(join(import.meta.dirname, "playedAgent.mjs"), path);
    chmodSync(path, 0o755);
    // Since the file has no extension, it would otherwise be read as CommonJS.
    writeFileSync(join(folder, "package.json"), '{ "type": "module" }');
    return { path, play: (turn) => writeFileSync(join(folder, "turn.json"), JSON.stringify(turn)) };
}

export const begun = { type: "system", subtype: "init", session_id: "conversation-1", tools: ["mcp__pelquin__run_query"] };

/** A text as the agent streams it: in pieces, then again in full. */
export const streamed = (id: string, ...pieces: string[]): PlayedTurn => [
    { type: "stream_event", event: { type: "message_start", message: { id, role: "assistant", content: [] } } },
    { type: "stream_event", event: { type: "content_block_start", index: 0, content_block: { type: "text", text: "" } } },
    ...pieces.map((text) => ({
        type: "stream_event",
        event: { type: "content_block_delta", index: 0, delta: { type: "text_delta", text } },
    })),
    { type: "assistant", message: { id, role: "assistant", content: [{ type: "text", text: pieces.join("") }] } },
    { type: "stream_event", event: { type: "content_block_stop", index: 0 } },
    { type: "stream_event", event: { type: "message_stop" } },
];

export const finished = { type: "result", subtype: "success", is_error: false, result: "", num_turns: 1 };
