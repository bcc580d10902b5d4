#!/usr/bin/env node
// Replaces a command-line agent in tests: plays back the recorded lines of a turn in small pieces. The lines are in `turn.json` in the
// same folder. The file can also contain steps:
//     { "$call": "run_query", "id": "1", "given": {...} }   calls Pelquin's own server, and reports call and answer as the agent does
//     { "$wait": 500 }                                      milliseconds
//     { "$until": "/a/file" }                               waits for this file
//     { "$start": "sleep 60" }                              starts a process; "$process" in later lines is its id
//     { "$exit": 3, "says": "..." }                         ends with this text on standard error
// "$prompt" and "$given" in lines are replaced by the prompt and the arguments. Lines that are strings are written unchanged, in one piece.
import { spawn } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

const given = process.argv.slice(2);
const { mcpServers } = JSON.parse(given[given.indexOf("--mcp-config") + 1] ?? "");
let prompt = "";
for await (const part of process.stdin.setEncoding("utf8")) {
    prompt += part;
}
const known = { $prompt: prompt, $given: given.join(" ") };

async function write(line) {
    const bytes = Buffer.from(`${line}\n`);
    for (let at = 0; at < bytes.length; at += 7) {
        process.stdout.write(bytes.subarray(at, at + 7));
        if (at % 350 === 0) {
            await wait(1);
        }
    }
}

let session;
let last = 0;
async function ask(method, params) {
    const { url, headers } = mcpServers.pelquin;
    const answer = await fetch(url, {
        method: "POST",
        headers: {
            "Content-Type": "application/json",
            Accept: "application/json, text/event-stream",
            Authorization: headers.Authorization.replace(/\$\{(\w+)\}/, (_, name) => process.env[name]),
            ...(session && { "Mcp-Session-Id": session }),
        },
        body: JSON.stringify({ jsonrpc: "2.0", id: ++last, method, params }),
    });
    session ??= answer.headers.get("mcp-session-id");
    const text = await answer.text();
    return JSON.parse(/^data: (\{.*)$/m.exec(text)?.[1] ?? text).result;
}

const filled = (_, value) => (typeof value === "string" ? value.replaceAll(/\$[a-z]+/g, (name) => known[name] ?? name) : value);

for (const step of JSON.parse(readFileSync(join(import.meta.dirname, "turn.json"), "utf8"))) {
    if (typeof step === "string") {
        process.stdout.write(`${step}\n`);
    } else if (step.$call) {
        if (!session) {
            await ask("initialize", { protocolVersion: "2025-11-25", capabilities: {}, clientInfo: { name: "played", version: "1" } });
        }
        const call = { type: "tool_use", id: step.id, name: `mcp__pelquin__${step.$call}`, input: step.given };
        await write(JSON.stringify({ type: "assistant", message: { id: step.id, role: "assistant", content: [call] } }));
        const { content, structuredContent, isError = false } = await ask("tools/call", { name: step.$call, arguments: step.given });
        const result = { type: "tool_result", tool_use_id: step.id, content: content[0].text, is_error: isError };
        await write(JSON.stringify({ type: "user", message: { role: "user", content: [result] }, tool_use_result: { structuredContent } }));
    } else if (step.$wait) {
        await wait(step.$wait);
    } else if (step.$until) {
        while (!existsSync(step.$until)) {
            await wait(20);
        }
    } else if (step.$start) {
        known.$process = String(spawn(step.$start, { shell: true, stdio: "ignore" }).pid);
    } else if ("$exit" in step) {
        process.stderr.write(step.says ?? "");
        process.exitCode = step.$exit;
        break;
    } else {
        await write(JSON.stringify(step, filled));
    }
}
