import { usualFunctions } from "../../language/completion/usualFunctions.ts";
import { wordsIn } from "../../language/reader/index.ts";
import { reservedWords } from "../../language/reservedWords.ts";
import type { Cell, EngineSession, OpenSession, Sink, Statement } from "../sessions/engineSession.ts";
import { beforeFirstWord, changesData, firstWord } from "./firstWord.ts";
import { Lifeline, whyLost } from "./lifeline.ts";
import { insertOracleRows, runOracleChanges } from "./oracleChanges.ts";
import { endsOracleSession, oracleError, programError, programErrors, storedProgram } from "./oracleMessages.ts";
import type { OracleFailure, OraclePort, OracleRows, OracleValue } from "./oraclePort.ts";

/** The first rows arrive with the answer; after that, each request costs a round trip. */
const firstRows = 200;
const rowsAtOnce = 2000;
/**
 * The driver keeps all rows of a request in memory, and these types may contain files. The catalog has many short texts of type LONG. Each
 * cursor in a cell stays open until its row is read, and a session can usually have 300.
 */
const longType = /^(?:n?clob|blob|long raw|xmltype|json|cursor)\b/i;
const firstLongRows = 10;
/** In characters and bytes. */
const contentAtOnce = 16_000_000;

const contentOf = (rows: readonly Cell[][]): number =>
    rows.reduce((sum, row) => row.reduce((length, cell) => length + (cell?.length ?? 0), sum), 0);

const writesNothing = new Set([...reservedWords, ...usualFunctions.oracle]);

const runsNoProgram = new RegExp(String.raw`${beforeFirstWord}(?:commit|rollback|savepoint|set|alter\s+session)\b`, "i");

/** Whether a program may run that uses DBMS_OUTPUT: in a query, only a function that isn't Oracle's own. */
function mayWriteOutput(text: string): boolean {
    const words = /^(?:select|with)$/.test(firstWord(text)) ? wordsIn(text, "oracle") : undefined;
    const isOwn = (at: number): boolean => words![at - 1]?.key === "." || !writesNothing.has(words![at]!.key);
    return words ? words.some(({ kind }, at) => words[at + 1]?.key === "(" && kind !== "sign" && isOwn(at)) : !runsNoProgram.test(text);
}

export interface OracleSession extends EngineSession, Pick<OraclePort, "codePage"> {
    /** Runs a statement for each row of values, and returns the errors of those that fail. All other rows are inserted. */
    insertRows(text: string, rows: readonly OracleValue[][]): Promise<{ row: number; failure: OracleFailure }[]>;
}

/** `readsOutput` is false if nobody would see what programs and triggers print. Reading it takes a round trip. */
export function createOracleSession(port: OraclePort, lifeline: Lifeline, readsOutput = true): OracleSession {
    let isRunning = false;
    let isCancelled = false;
    /** Whether rows or results are missing because of a cancel. */
    let isCutOff = false;

    async function giveRows(rows: OracleRows, sink: Sink): Promise<void> {
        const result = sink.result(rows.columns);
        let state: "complete" | "cut off" = "cut off";
        const isLong = rows.columns.some(({ type }) => longType.test(type));
        let count = isLong ? firstLongRows : firstRows;
        try {
            for (;;) {
                if (isCancelled) {
                    isCutOff = true;
                    break;
                }
                const given = await lifeline.whileAlive(rows.next(count));
                if (given.length === 0) {
                    state = "complete";
                    break;
                }
                let busy: Promise<void> | undefined;
                for (const row of given) {
                    busy = result.add(row) ?? busy;
                }
                await busy;
                const fitting = Math.ceil((contentAtOnce * given.length) / (contentOf(given) + 1));
                count = Math.min(count * 10, isLong ? firstRows : rowsAtOnce, fitting);
            }
        } finally {
            result.end(state);
            await lifeline.whileAlive(rows.close()).catch(() => {});
        }
        const limit = rows.innerLimit?.();
        if (limit !== undefined) {
            const text = `A cursor in a row has more than ${limit} rows. Only the first ${limit} were read.`;
            sink.message({ severity: "warning", text });
        }
    }

    async function tellProgramErrors(text: string, sink: Sink): Promise<void> {
        const program = storedProgram(text);
        const { results } = program
            ? await port.execute(programErrors, [program.owner ?? null, program.name, program.type])
            : { results: [] };
        const errors = (await results[0]?.next(rowsAtOnce)) ?? [];
        await results[0]?.close();
        for (const error of errors) {
            sink.message(programError(error.map(String), text, program!));
        }
        if (errors.length === 0) {
            sink.message({ severity: "warning", text: "The program was stored, but doesn't compile. The view ALL_ERRORS says why." });
        }
    }

    async function execute({ text, parameters }: Statement, sink: Sink): Promise<void> {
        const { results, changed, isFaulty } = await lifeline.whileAlive(port.execute(text, parameters));
        for (const rows of results) {
            await giveRows(rows, sink);
        }
        if (changed > 0 || (results.length === 0 && changesData(text))) {
            sink.changed(changed);
        }
        if (isFaulty) {
            await lifeline.whileAlive(tellProgramErrors(text, sink));
        }
    }

    /** A late request to stop hits this query instead of the next statement. */
    async function readOutput(triesLeft = 1): Promise<string[]> {
        try {
            return await lifeline.whileAlive(port.readOutput());
        } catch (error) {
            if (lifeline.isLost) {
                throw error;
            }
            return isCancelled && triesLeft > 0 ? readOutput(triesLeft - 1) : [];
        }
    }

    /** The server's reason says more than the closed connection. */
    function noticeEnd(failure: OracleFailure): void {
        if (endsOracleSession(failure)) {
            lifeline.lose(`The server ended the session: ${oracleError(failure, "").text}.`);
        }
    }

    async function run(statement: Statement, sink: Sink): Promise<boolean> {
        let failure: OracleFailure | undefined;
        try {
            await execute(statement, sink);
        } catch (error) {
            failure = error as OracleFailure;
            noticeEnd(failure);
            if (lifeline.isLost) {
                throw error;
            }
        }
        // The program's output before the error may explain it. After a plain query, nothing else may run: DBMS_XPLAN.DISPLAY_CURSOR shows
        // the plan of the session's last statement.
        const output = isCancelled || (readsOutput && mayWriteOutput(statement.text)) ? await readOutput() : [];
        if (output.length > 0) {
            sink.message({ severity: "info", text: output.join("\n") });
        }
        if (failure) {
            sink.message(oracleError(failure, statement.text));
        }
        return !failure && !isCutOff;
    }

    return {
        server: `Oracle ${port.version}`,
        number: port.number,
        codePage: port.codePage,
        async run(statement, sink) {
            isRunning = true;
            isCancelled = false;
            isCutOff = false;
            try {
                return await run(statement, sink);
            } finally {
                isRunning = false;
            }
        },
        async insertRows(text, rows) {
            isRunning = true;
            isCancelled = false;
            try {
                return await lifeline.whileAlive(insertOracleRows(port, text, rows));
            } finally {
                isRunning = false;
            }
        },
        async changeEach(statements) {
            isRunning = true;
            isCancelled = false;
            try {
                return await lifeline.whileAlive(runOracleChanges(port, statements));
            } finally {
                isRunning = false;
            }
        },
        async ping() {
            try {
                await lifeline.whileAlive(port.ping());
            } catch (error) {
                noticeEnd(error as OracleFailure);
                throw error;
            }
        },
        cancel() {
            if (isRunning && !isCancelled) {
                isCancelled = true;
                port.interrupt().catch(() => {});
            }
        },
        transaction: () => (port.inTransaction() ? "open" : "none"),
        database: port.schema,
        async close() {
            lifeline.close();
            if (isRunning) {
                await port.interrupt();
            }
            await port.close();
        },
    };
}

export const openOracleSession: (...given: Parameters<OpenSession>) => Promise<OracleSession> = async (target, onLost) => {
    const { connectOracle } = await import("./oracleDriver.ts");
    const { port, stream } = await connectOracle(target);
    const lifeline = new Lifeline(onLost);
    stream.once("close", () => lifeline.lose(whyLost(stream)));
    // Such sessions only run statements of our own.
    return createOracleSession(port, lifeline, !target.takesSeveral);
};
