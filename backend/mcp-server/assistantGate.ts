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
});

/** What the assistant has given as a name can't be read as a sentence of ours. */
export const asName = (given: string): string => (/^[\p{L}\p{N}_$#@/.-]*$/u.test(given) ? given : JSON.stringify(given));

interface Reading {
    /** What runs. Of SQL the record leaves out the values; any other text may have none. */
    text?: string;
    database?: string;
}

interface Change extends Reading, Pick<Approval, "title" | "where" | "button" | "destroys"> {
    /** It only reads from the place, and the user is asked all the same. */
    isQuery?: boolean;
    /** The very text that will run, for the user. */
    shown: string;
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

const notOpen = ({ name }: AssistantPlace): string =>
    `The user hasn't opened ${name} to the assistant. It can be opened in Pelquin's settings of the assistant.`;

export function createAssistantGate(approvals: Approvals, record: Pick<AuditFileStore, "add">): AssistantGate {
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
            record.add({ ...entry, at, took: at - began, ...rest });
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

    return {
        async read(place, call, { text, database }, work) {
            if (!place.assistant) {
                refuse(place, call, { text, database, allowed: "refused", error: "not open" }, notOpen(place));
            }
            return run(place, call, { text, database, allowed: "reads only" }, work);
        },
        async change(place, call, { text, shown, title, where, button, destroys, database, isQuery }, work) {
            const what = { text, database, isQuery };
            if (place.assistant !== "ask" || place.readOnly) {
                refuse(
                    place,
                    call,
                    { ...what, allowed: "refused", error: place.assistant ? "read only" : "not open" },
                    place.assistant ? `The user lets the assistant only read from ${place.name}. Nothing was run.` : notOpen(place),
                );
            }
            const asked = Date.now();
            let allowed: boolean;
            try {
                allowed = await approvals.ask(
                    {
                        client: call.client,
                        isOutside: call.isOutside,
                        session: call.session,
                        title,
                        where,
                        button,
                        destroys,
                        text: shown,
                        connection: place.engine && place.id,
                        database,
                    },
                    call.signal,
                );
            } catch {
                refuse(
                    place,
                    call,
                    { ...what, asked, allowed: "refused" },
                    "This was given up before the user had answered. Nothing was run.",
                );
            }
            if (!allowed) {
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
