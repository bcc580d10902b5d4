import { randomUUID } from "node:crypto";
import type { EngineId } from "../../language/engines.ts";
import type { AssistantAccess } from "../connections/savedConnection.ts";
import type { Activity } from "../mcp-audit/activity.ts";
import type { AuditFileStore } from "../mcp-audit/auditFileStore.ts";
import type { Approvals } from "./approvals.ts";
import type { Approval } from "./requests.ts";
import type { ToolCall } from "./toolTable.ts";

/** The connection, storage account or subscription that a tool works on. */
export interface AssistantPlace {
    id: string;
    name: string;
    assistant?: AssistantAccess;
    engine?: EngineId;
    /** Whether nobody may change anything there. */
    readOnly?: boolean;
    isProduction?: boolean;
    /** Facts for the user: the server or the file, the database, the login. */
    facts?: string[];
    /** The target when the place was read; see `PlaceNow`. */
    target?: string;
    /** Whether the place is only read while something else is changed, which is what the user is asked about. */
    isSource?: boolean;
}

/** A place as it is saved at a given moment. */
export interface PlaceNow {
    assistant?: AssistantAccess;
    /** A text that changes whenever the place leads somewhere else. */
    target: string;
}

/** The user's saved places. An allowed action runs only if its place is still as the question described it. */
export interface Places {
    /** Returns undefined for a place that isn't saved, such as a file. */
    now(id: string): Promise<PlaceNow | undefined>;
    onChange(listener: () => void): () => void;
}

/**
 * For tools that only read from the place but change something elsewhere, such as a file of the user's. The user is always asked. Since no
 * SQL is shown, the result has no engine.
 */
export const readsAndAsks = ({ assistant, ...place }: AssistantPlace): AssistantPlace => ({
    ...place,
    engine: undefined,
    assistant: assistant && "ask",
    readOnly: false,
    isSource: true,
});

/** Quotes a name that the assistant has given, so that it can't be mistaken for a sentence from Pelquin. */
export const asName = (given: string): string => (/^[\p{L}\p{N}_$#@/.-]*$/u.test(given) ? given : JSON.stringify(given));

/** Puts a text on one line. Each line tells the user something different, so the text mustn't start a new one. */
export const asLine = (text: string): string => text.replaceAll(/[\p{Cc}\u2028\u2029]+/gu, " ⏎ ");

interface Reading {
    /** What runs. The record omits the values in SQL; any other text must not contain any. */
    text?: string;
    database?: string;
}

interface Change extends Reading, Pick<Approval, "title" | "button" | "destroys"> {
    /** What the user must know in addition to the text, as sentences. */
    where: string;
    /** Why the user must be asked about something that may only read. The caller learns this, too. */
    why?: string;
    /** Whether the place is only read. The user is asked anyway. */
    isQuery?: boolean;
    /** Another place that is read from. It must still be open to the assistant when the user has answered. */
    source?: AssistantPlace;
    /** The exact text that will run, as the user sees it; for several statements, one text for each. */
    shown: string | string[];
}

/** The only way for a tool to access anything. The gate asks the user where necessary, and records what happened. */
export interface AssistantGate {
    /** For actions that can't change anything. `rows` is the number of rows read. */
    read<Answer>(
        place: AssistantPlace,
        call: ToolCall,
        reading: Reading,
        work: () => Promise<{ answer: Answer; rows?: number }>,
    ): Promise<Answer>;
    /** For everything else. The user sees the action first and decides. */
    change<Answer>(
        place: AssistantPlace,
        call: ToolCall,
        change: Change,
        work: () => Promise<{ answer: Answer; rows?: number }>,
    ): Promise<Answer>;
}

type Recorded = Pick<Activity, "text" | "database" | "allowed" | "asked" | "isQuery" | "error">;

/** A refusal with a message that tells the model what to do instead. */
class Refusal extends Error {}

/** How often a caller is told that the user is still deciding, in milliseconds. Many callers give up after a minute without a message. */
const wordEvery = 10_000;

const notOpen = ({ name }: AssistantPlace): string =>
    `The user hasn't opened ${name} to the assistant. It can be opened in Pelquin's settings of the assistant.`;

export function createAssistantGate(approvals: Approvals, record: Pick<AuditFileStore, "add">, places?: Places): AssistantGate {
    async function run<Answer>(
        { id, name, engine }: AssistantPlace,
        { client, session, tool, signal }: ToolCall,
        what: Recorded,
        work: () => Promise<{ answer: Answer; rows?: number }>,
    ): Promise<Answer> {
        const entry = { id: randomUUID(), client, session, tool, place: { id, name }, engine, ...what };
        const began = Date.now();
        if (what.allowed !== "reads only") {
            // Recorded first, so that a crash can't hide what may have happened.
            record.add({ ...entry, at: began, outcome: "begun" });
        }
        const finish = (rest: Pick<Activity, "outcome" | "rows" | "error">): void => {
            const at = Date.now();
            try {
                record.add({ ...entry, at, took: at - began, ...rest });
            } catch (error) {
                // The change has been made. If this failure were reported, the caller would make the change again.
                console.error(error);
            }
        };
        try {
            const { answer, rows } = await work();
            finish({ outcome: "done", rows });
            return answer;
        } catch (error) {
            const { code, name: kind } = error as NodeJS.ErrnoException;
            finish({ outcome: signal.aborted ? "cancelled" : "failed", error: String(code ?? kind) });
            throw error;
        }
    }

    function refuse(place: AssistantPlace, call: ToolCall, what: Recorded, why: string): never {
        const { client, session, tool } = call;
        record.add({
            id: randomUUID(),
            at: Date.now(),
            client,
            session,
            tool,
            place: { id: place.id, name: place.name },
            engine: place.engine,
            ...what,
            outcome: call.signal.aborted ? "cancelled" : "failed",
        });
        throw new Refusal(why);
    }

    /** Settles when the user answers. Rejects if one of the places is no longer as the question described it. */
    async function ask(asked: readonly AssistantPlace[], call: ToolCall, question: Parameters<Approvals["ask"]>[0]): Promise<boolean> {
        const targets = await Promise.all(asked.map(async ({ id, target }) => target ?? (await places?.now(id))?.target));
        const changed = new AbortController();
        const check = async (): Promise<void> => {
            for (const [at, { id, name, isSource }] of asked.entries()) {
                const now = await places?.now(id);
                const isOpen = isSource ? now?.assistant !== undefined : now?.assistant === "ask";
                if (places && (now ? now.target !== targets[at] || !isOpen : targets[at] !== undefined)) {
                    changed.abort(new Refusal(`The user has changed ${name} or what may be done there. Nothing was run.`));
                }
            }
        };
        const stop = places?.onChange(() => void check());
        const word = setInterval(() => call.progress(0, undefined, "The user hasn't answered yet."), wordEvery);
        try {
            await check();
            const isAllowed = await approvals.ask(question, AbortSignal.any([call.signal, changed.signal]));
            await check();
            changed.signal.throwIfAborted();
            return isAllowed;
        } finally {
            stop?.();
            clearInterval(word);
        }
    }

    return {
        async read(place, call, { text, database }, work) {
            if (!place.assistant) {
                refuse(place, call, { text, database, allowed: "refused", error: "not open" }, notOpen(place));
            }
            return run(place, call, { text, database, allowed: "reads only" }, async () => {
                const read = await work();
                // The user may have closed the place to the assistant in the meantime.
                const now = await places?.now(place.id);
                if (now && !now.assistant) {
                    throw new Refusal(notOpen(place));
                }
                return read;
            });
        },
        async change(place, call, { text, shown, title, where, why, button, destroys, database, isQuery, source }, work) {
            const what = { text, database, isQuery };
            if (place.assistant !== "ask" || place.readOnly) {
                refuse(
                    place,
                    call,
                    { ...what, allowed: "refused", error: place.assistant ? "read only" : "not open" },
                    place.assistant
                        ? `The user allows the assistant only to read from ${place.name}. Nothing was run.${why ? ` ${why}` : ""}`
                        : notOpen(place),
                );
            }
            const asked = Date.now();
            const { client, isOutside, session } = call;
            const question = {
                client,
                isOutside,
                session,
                title,
                place: { name: place.name, isProduction: place.isProduction, facts: place.facts ?? [] },
                notes: [why, where].filter(Boolean).join(" "),
                button,
                destroys,
                statements: typeof shown === "string" ? [shown] : shown,
                engine: place.engine,
                connection: place.engine && place.id,
                database,
            };
            let isAllowed: boolean;
            try {
                isAllowed = await ask(source ? [place, { ...source, isSource: true }] : [place], call, question);
            } catch (error) {
                const why = error instanceof Refusal ? error.message : "This was cancelled before the user had answered. Nothing was run.";
                refuse(place, call, { ...what, asked, allowed: "refused" }, why);
            }
            if (!isAllowed) {
                refuse(
                    place,
                    call,
                    { ...what, asked, allowed: "refused by the user" },
                    "The user has refused this. Nothing was run. Ask what they want instead.",
                );
            }
            return run(place, call, { ...what, asked, allowed: "by the user" }, work);
        },
    };
}
