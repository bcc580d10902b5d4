import type { EngineId } from "../../language/engines.ts";
import type { EngineSession, Sink } from "../sessions/engineSession.ts";

/** How a transaction begins and ends, and how a mark in an open one is set and gone back to. */
interface Words {
    begin?: string;
    rollBack: string;
    mark: string;
    goBack: string[];
}

const usual: Words = {
    begin: "begin",
    rollBack: "rollback",
    mark: "savepoint pelquin_plan",
    goBack: ["rollback to savepoint pelquin_plan", "release savepoint pelquin_plan"],
};

const words = {
    mssql: {
        begin: "begin transaction",
        rollBack: "if @@trancount > 0 rollback transaction",
        mark: "save transaction pelquin_plan",
        goBack: ["rollback transaction pelquin_plan"],
    },
    mysql: usual,
    // Its transactions begin by themselves.
    oracle: { ...usual, begin: undefined, goBack: ["rollback to savepoint pelquin_plan"] },
    pgsql: usual,
    sqlite: usual,
} satisfies Record<EngineId, Words>;

/** A cancel that comes late hits the statement that puts things in order, so that is sent again. */
const mostTries = 3;

const silent: Sink = { result: () => ({ add: () => undefined, end() {} }), message() {}, changed() {} };

/** MySQL's warning that a rollback has left changes in tables without transactions. */
const leftSomething = "1196";

/** Sends what must not be left out, whatever has happened before. Answers whether the server did it. */
export async function runSurely(session: EngineSession, text: string, sink = silent): Promise<boolean> {
    for (let tries = 0; tries < mostTries; tries++) {
        if (await session.run({ text }, sink)) {
            return true;
        }
    }
    return false;
}

/** Nothing was sent, or what it changed is still there. The session itself lives on. */
export class NotTakenBack extends Error {
    override readonly name = "NotTakenBack";
}

/**
 * Runs something in a session and takes back all that it changed; an open transaction stays open, with what was in it. Answers
 * whether it worked.
 */
export async function takingBack(engine: EngineId, session: EngineSession, work: () => Promise<boolean>): Promise<boolean> {
    const { begin, rollBack, mark, goBack } = words[engine] as Words;
    const isInside = session.transaction() !== "none";
    const start = isInside ? mark : begin;
    if (start !== undefined && !(await session.run({ text: start }, silent))) {
        if (!isInside && session.transaction() !== "none") {
            // It was cancelled when the server had already begun.
            await runSurely(session, rollBack);
        }
        throw new NotTakenBack(
            isInside
                ? "No savepoint can be set in the open transaction, so nothing was sent. Roll it back first."
                : "The server began no transaction that could be taken back, so nothing was sent.",
        );
    }
    let isBack = true;
    let worked = false;
    const sink: Sink = {
        ...silent,
        message({ code }) {
            isBack &&= code !== leftSomething;
        },
    };
    let hasEnded = false;
    try {
        worked = await work();
    } finally {
        hasEnded = start !== undefined && session.transaction() === "none";
        if (!hasEnded || !isInside) {
            for (const text of isInside ? goBack : [rollBack]) {
                isBack = (await runSurely(session, text, sink)) && isBack;
            }
        }
    }
    if (worked && hasEnded) {
        throw new NotTakenBack("The statement ended its transaction by itself, so what it changed may have stayed.");
    }
    if (!isBack) {
        throw new NotTakenBack("Not everything that it changed could be taken back. Look at the data before you go on.");
    }
    return worked;
}
