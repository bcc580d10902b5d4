import type { Cell, EngineSession, Message, Sink, Statement } from "../sessions/engineSession.ts";

export type Row = Record<string, Cell>;

const movedBack = (message: Message, length: number): Message => {
    const { place } = message;
    return place && place.to > length
        ? { ...message, place: { from: Math.max(0, place.from - length), to: place.to - length } }
        : { ...message, place: undefined };
};

interface Asking {
    /** The text before the statement. Positions of errors are relative to the statement itself. */
    before?: string;
    /** Whether a message is only about the way the plan was requested. */
    isNoise?: (message: Message) => boolean;
}

/** Runs a statement and returns its rows by column name in lower case; undefined if it failed. */
export async function askRows(
    session: EngineSession,
    { text, parameters }: Statement,
    sink: Sink,
    { before = "", isNoise = () => false }: Asking = {},
): Promise<Row[] | undefined> {
    const rows: Row[] = [];
    const worked = await session.run(
        { text: before + text, parameters },
        {
            result: (columns) => ({
                add(row) {
                    rows.push(Object.fromEntries(columns.map(({ name }, at) => [name.toLowerCase(), row[at]!])));
                    return undefined;
                },
                end() {},
            }),
            message: (message) => isNoise(message) || sink.message(movedBack(message, before.length)),
            changed() {},
        },
    );
    return worked ? rows : undefined;
}

/** The only value of an answer. */
export const onlyValue = (rows: Row[] | undefined): string | undefined => {
    const value = rows?.[0] && Object.values(rows[0])[0];
    return typeof value === "string" ? value : undefined;
};

/**
 * Returns a plan as a separate result, together with its statement, which the plan itself doesn't contain. The return value is whether
 * there was a plan.
 */
export function givePlan(sink: Sink, plan: string | undefined, statement: string): boolean {
    if (plan === undefined) {
        return false;
    }
    const kind = plan.startsWith("<") ? "xml" : /^[[{]/.test(plan) ? "json" : "text";
    const result = sink.result([
        { name: "plan", type: "plan", kind },
        { name: "statement", type: "text", kind: "text" },
    ]);
    void result.add([plan, statement]);
    result.end("complete");
    return true;
}
