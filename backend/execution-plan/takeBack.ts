import type { EngineId } from "../../language/engines.ts";
import type { EngineSession, Sink } from "../sessions/engineSession.ts";

/** How to begin and end a transaction, and how to set a savepoint in an open one and return to it. */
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
    // Oracle's transactions begin automatically.
    oracle: { ...usual, begin: undefined, goBack: ["rollback to savepoint pelquin_plan"] },
    pgsql: usual,
    sqlite: usual,
} satisfies Record<EngineId, Words>;

/** A late cancel can hit the statement that cleans up, so that statement is sent again. */
const mostTries = 3;

const silent: Sink = { result: () => ({ add: () => undefined, end() {} }), message() {}, changed() {} };

/** MySQL's warning that a rollback didn't undo changes in tables without transactions. */
const leftSomething = "1196";

/** Sends a statement that must not be skipped, whatever has happened before. Returns whether the server ran it. */
export async function runSurely(session: EngineSession, text: string, sink = silent): Promise<boolean> {
    for (let tries = 0; tries < mostTries; tries++) {
        if (await session.run({ text }, sink)) {
            return true;
        }
    }
    return false;
}

/** Either nothing was sent, or the changes are still there. The session itself stays open. */
export class NotTakenBack extends Error {
    override readonly name = "NotTakenBack";
}

/**
 * Runs a task in a session and rolls back all its changes. An open transaction stays open, with its earlier changes. Returns whether the
 * task succeeded.
 */
export async function takingBack(engine: EngineId, session: EngineSession, work: () => Promise<boolean>): Promise<boolean> {
    const { begin, rollBack, mark, goBack } = words[engine] as Words;
    const isInside = session.transaction() !== "none";
    const start = isInside ? mark : begin;
    if (start !== undefined && !(await session.run({ text: start }, silent))) {
        if (!isInside && session.transaction() !== "none") {
            // The task was cancelled after the server had begun the transaction.
            await runSurely(session, rollBack);
        }
        throw new NotTakenBack(
            isInside
                ? "No savepoint can be set in the open transaction, so nothing was sent. Roll it back first."
                : "The server didn't begin a transaction that could be rolled back, so nothing was sent.",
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
        throw new NotTakenBack("The statement ended its transaction by itself, so its changes may have stayed.");
    }
    if (!isBack) {
        throw new NotTakenBack("Some of its changes could not be rolled back. Check the data before you continue.");
    }
    return worked;
}
