import { randomUUID } from "node:crypto";
import type { EngineId } from "../../language/engines.ts";
import type { AssistantAccess } from "../connections/savedConnection.ts";
import type { Activity } from "../mcp-audit/activity.ts";
import type { AuditFileStore } from "../mcp-audit/auditFileStore.ts";
import type { Approvals } from "./approvals.ts";
import type { Approval } from "./requests.ts";
import type { ToolCall } from "./toolTable.ts";

/** What is worked on: a connection, a storage account, a subscription. */
export interface AssistantPlace {
    id: string;
    name: string;
    assistant?: AssistantAccess;
    engine?: EngineId;
    /** Nobody may change anything there. */
    readOnly?: boolean;
    isProduction?: boolean;
    /** For the user: the server or the file, the database, the login. */
    facts?: string[];
    /** What it led to when this was read; see `PlaceNow`. */
    target?: string;
    /** It is only read from, and the user is asked about something else. */
    isSource?: boolean;
}

/** How a place is saved at a moment. */
export interface PlaceNow {
    assistant?: AssistantAccess;
    /** Stands for all that leads there. */
    target: string;
}

/** The places that users have saved. Whatever was allowed runs only while they are as the question said. */
export interface Places {
    /** Nothing for what isn't saved, as a file. */
    now(id: string): Promise<PlaceNow | undefined>;
    onChange(listener: () => void): () => void;
}

/**
 * For what changes something elsewhere, as a file of the user's, and only reads from the place: the user is asked all the same. What
 * they see is no SQL, so no engine belongs to it.
 */
export const readsAndAsks = ({ assistant, ...place }: AssistantPlace): AssistantPlace => ({
    ...place,
    engine: undefined,
    assistant: assistant && "ask",
    readOnly: false,
    isSource: true,
});

/** What the assistant has given as a name can't be read as a sentence of ours. */
export const asName = (given: string): string => (/^[\p{L}\p{N}_$#@/.-]*$/u.test(given) ? given : JSON.stringify(given));

/** Nor can it begin a line of its own, where each line says something else to the user. */
export const asLine = (text: string): string => text.replaceAll(/[\p{Cc}\u2028\u2029]+/gu, " ⏎ ");

interface Reading {
    /** What runs. Of SQL the record leaves out the values; any other text may have none. */
    text?: string;
    database?: string;
}

interface Change extends Reading, Pick<Approval, "title" | "button" | "destroys"> {
    /** What must be known beyond the text, as sentences. */
    where: string;
    /** It only reads from the place, and the user is asked all the same. */
    isQuery?: boolean;
    /** Another place that is read from. It must still be open when the user has answered. */
    source?: AssistantPlace;
    /** The very text that will run, for the user; of several statements each one. */
    shown: string | string[];
}

/** The only way by which a tool gets at anything: it asks, where that is wanted, and writes down what happened. */
export interface AssistantGate {
    /** For what can't change anything. `rows` counts what was read. */
    read<Answer>(
        place: AssistantPlace,
        call: ToolCall,
        reading: Reading,
        work: () => Promise<{ answer: Answer; rows?: number }>,
    ): Promise<Answer>;
    /** For everything else: the user sees it first and decides. */
    change<Answer>(
        place: AssistantPlace,
        call: ToolCall,
        change: Change,
        work: () => Promise<{ answer: Answer; rows?: number }>,
    ): Promise<Answer>;
}

type Recorded = Pick<Activity, "text" | "database" | "allowed" | "asked" | "isQuery" | "error">;

/** A refusal whose text tells the model what it can do instead. */
class Refusal extends Error {}

/** How often a caller is told that the user is still thinking (ms). Many give up after a minute without a word. */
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
            // A crash must not hide what may have happened.
            record.add({ ...entry, at: began, outcome: "begun" });
        }
        const finish = (rest: Pick<Activity, "outcome" | "rows" | "error">): void => {
            const at = Date.now();
            try {
                record.add({ ...entry, at, took: at - began, ...rest });
            } catch (error) {
                // It is done all the same. Told of a failure, the caller would do it again.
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

    /** Settles as the user answers, and rejects when one of the places isn't what the question says any more. */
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
            return run(place, call, { text, database, allowed: "reads only" }, work);
        },
        async change(place, call, { text, shown, title, where, button, destroys, database, isQuery, source }, work) {
            const what = { text, database, isQuery };
            if (place.assistant !== "ask" || place.readOnly) {
                const reason = isQuery && where ? ` ${where}` : "";
                refuse(
                    place,
                    call,
                    { ...what, allowed: "refused", error: place.assistant ? "read only" : "not open" },
                    place.assistant
                        ? `The user lets the assistant only read from ${place.name}. Nothing was run.${reason}`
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
                notes: where,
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
                const why = error instanceof Refusal ? error.message : "This was given up before the user had answered. Nothing was run.";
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
