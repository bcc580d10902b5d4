/*
 * Translates the lines that Claude Code writes into the chat's events. `createStreamParser` cuts
 * the stream into JSON values, and each value is matched against the schemas here; what matches
 * none of them yields no events. Text normally arrives twice, first in pieces and then in a full
 * message, so the parser remembers which message was streamed and reports its text once. Tool
 * calls and their results are taken from full messages. This memory belongs to one stream, so each
 * run of the agent needs a new parser.
 */
import { z } from "zod";
import { createStreamParser } from "./streamParser.ts";
import type { AgentEvent, StreamParser } from "./types.ts";

/** The name of our tools' server in the agent, and the prefix that the agent adds to the name of each tool. */
export const serverName = "pelquin";
/**
 * Removed from reported names, so that `mcp__pelquin__add` appears as `add`.
 */
const toolPrefix = `mcp__${serverName}__`;

const record = z.record(z.string(), z.unknown());
const text = z.string();
/**
 * A tool's result is either plain text or a list of blocks, in which blocks without text, such as
 * images, are accepted too.
 */
const words = z.union([text, z.array(z.looseObject({ text: text.optional() }))]);

/**
 * The order matters, because the first schema that fits wins. The last one accepts any other type,
 * so a single unknown block doesn't cause the whole message to be rejected. A known type with
 * missing fields also ends there and is ignored.
 */
const blocks = z.array(
    z.union([
        z.object({ type: z.literal("text"), text }),
        z.object({ type: z.literal("tool_use"), id: text, name: text, input: record }),
        z.object({ type: z.literal("tool_result"), tool_use_id: text, content: words.optional(), is_error: z.boolean().optional() }),
        z.object({ type: text.transform(() => "other" as const) }),
    ]),
);

/** The kinds of lines that matter. All others are ignored. */
const lines = z.union([
    z.object({ type: z.literal("system"), subtype: z.literal("init"), session_id: text }),
    z.object({
        type: z.literal("stream_event"),
        event: z.union([
            z.object({ type: z.literal("message_start"), message: z.object({ id: text }) }),
            z.object({ type: z.literal("content_block_start") }),
            z.object({ type: z.literal("content_block_delta"), delta: z.object({ type: z.literal("text_delta"), text }) }),
        ]),
    }),
    // A message with an error repeats the text of the result.
    z.object({ type: z.literal("assistant"), message: z.object({ id: text, content: blocks }), error: text.optional() }),
    z.object({ type: z.literal("user"), message: z.object({ content: blocks }), tool_use_result: z.unknown() }),
    z.object({
        type: z.literal("result"),
        is_error: z.boolean(),
        result: text.optional(),
        errors: z.array(text).optional(),
    }),
]);

/**
 * Missing content becomes empty text. A block without text still takes up a line: “a”, an image
 * and “b” become “a”, an empty line and “b”.
 */
const wordsOf = (content: z.infer<typeof words> = ""): string =>
    typeof content === "string" ? content : content.map((block) => block.text ?? "").join("\n");

const structured = z.object({ structuredContent: record });

/**
 * Chooses the last event by the wording of the failure, since the result has no code that is read
 * here. If Claude Code changes these phrases, the user gets the general message at the end,
 * without the flags.
 */
function endOf(failure: string | undefined): AgentEvent {
    if (failure === undefined) {
        return { kind: "ended" };
    }
    if (/run \/login/i.test(failure)) {
        return {
            kind: "ended",
            failure: "Claude Code isn't signed in. Run “claude” in a terminal, sign in there, and send your message again.",
            needsTerminal: true,
        };
    }
    if (/no conversation found/i.test(failure)) {
        return {
            kind: "ended",
            failure:
                "Claude Code no longer has this conversation. Send your message again to start a new one; it won't know what was said before.",
            isForgotten: true,
        };
    }
    return { kind: "ended", failure: `Claude Code has failed: ${failure}` };
}

export function createClaudeCodeStreamParser(): StreamParser {
    /** The id of the message that is arriving in pieces. Afterwards it is sent again in full. */
    let streamed: string | undefined;
    // Whether the next piece belongs to the same block of text as the previous one.
    let continues = false;

    return createStreamParser((value) => {
        // If no schema fits, `data` is undefined and the switch falls through to its default.
        const { data: line } = lines.safeParse(value);
        switch (line?.type) {
            case "system":
                return [{ kind: "started", conversation: line.session_id }];
            case "stream_event": {
                const { event } = line;
                if (event.type === "content_block_delta") {
                    const piece: AgentEvent = { kind: "text", text: event.delta.text, continues };
                    continues = true;
                    return [piece];
                }
                // A new message or a new block begins, so its first piece must not be added to the
                // text before it.
                continues = false;
                if (event.type === "message_start") {
                    streamed = event.message.id;
                }
                return [];
            }
            case "assistant":
                return line.error === undefined
                    ? line.message.content.flatMap((block): AgentEvent[] => {
                          // The text of the streamed message has already been reported in pieces.
                          // Other messages are reported here, in full.
                          if (block.type === "text") {
                              return line.message.id === streamed ? [] : [{ kind: "text", text: block.text }];
                          }
                          return block.type === "tool_use"
                              ? [{ kind: "toolCall", id: block.id, tool: block.name.replace(toolPrefix, ""), input: block.input }]
                              : [];
                      })
                    : [];
            case "user": {
                // The structured result belongs to the whole line, not to a block, so every result
                // in the line gets the same `data`. If it is missing or has another form, only the
                // text is reported.
                const data = structured.safeParse(line.tool_use_result).data?.structuredContent;
                return line.message.content.flatMap((block): AgentEvent[] =>
                    block.type === "tool_result"
                        ? [
                              {
                                  kind: "toolResult",
                                  id: block.tool_use_id,
                                  text: wordsOf(block.content),
                                  data,
                                  failed: block.is_error === true,
                              },
                          ]
                        : [],
                );
            }
            case "result":
                // `result` is preferred to `errors`. When a conversation can't be found, for
                // example, there may be only `errors`, whose text then leads to `isForgotten`.
                return [endOf(line.is_error ? (line.result ?? line.errors?.join(" ") ?? "it gave no reason") : undefined)];
            default:
                return [];
        }
    });
}
