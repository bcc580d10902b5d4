// An Oracle database that can be debugged, for tests. A double of its driver behind `OraclePort` answers as documented, and a real Java
// program represents the stored programs: each of its lines does what the same line of PL/SQL says.
import { once } from "node:events";
import { connect, createServer, type AddressInfo, type Socket } from "node:net";
import { afterAll } from "vitest";
import type { CatalogQuery } from "../backend/catalogQuery.ts";
import type { Target } from "../backend/connections/savedConnection.ts";
import type { DebugSurroundings } from "../backend/oracle-debugger/debugRun.ts";
import { readinessQueries } from "../backend/oracle-debugger/readiness.ts";
import { unitQueries } from "../backend/oracle-debugger/unitQueries.ts";
import type { Processes } from "../backend/processes/processes.ts";
import { Lifeline } from "../backend/query-engine-adapters/lifeline.ts";
import type { OracleAnswer, OracleFailure, OraclePort } from "../backend/query-engine-adapters/oraclePort.ts";
import { createOracleSession } from "../backend/query-engine-adapters/oracleSession.ts";
import { openBackendSession } from "../backend/sessions/backendSession.ts";
import type { SessionOrder, SessionReport } from "../backend/sessions/protocol.ts";
import { compileJava, type JavaProgram, type StartedJava } from "./javaProgram.ts";
import { recordRun } from "./recordRun.ts";

export const bookingText = `PACKAGE BODY booking IS
  booked NUMBER := 0;
  PROCEDURE post (p_line t_line) IS
  BEGIN
    booked := booked + p_line.amount;
  END post;

  PROCEDURE book_month (p_month DATE) IS
    l_line  t_line;
    l_total NUMBER := 0;
  BEGIN
    FOR i IN 1 .. 3 LOOP
      l_line := line_of(p_month, i);
      -- what nobody owes is left out
      IF l_line.amount > 0 THEN
        post(l_line);
      END IF;
      l_total := l_total + l_line.amount;
    END LOOP;
    dbms_output.put_line('Booked ' || l_total);
  END book_month;
END booking;
`;

/**
 * Source files by path, which has to match each file's Java package. `Call` holds the program
 * until it reads "!", so breakpoints can be set before `BOOK_MONTH` runs. Numbers are strings that
 * `sum` adds as decimals: the three lines have the amounts 590, 1180 and 1770, so an undisturbed
 * run prints "Booked 3540".
 */
const java = {
    "$Oracle/Block/Call.java": `package $Oracle.Block;
public class Call {
    public static void main(String[] words) throws Exception {
        while (System.in.read() != '!') { }
        $Oracle.PackageBody.LEDGER.BOOKING.BOOK_MONTH("2026-12-01 00:00:00");
    }
}`,
    "$Oracle/Type/LEDGER/T_LINE.java": `package $Oracle.Type.LEDGER;
public class T_LINE {
    public String ACCOUNT, AMOUNT, NOTE; public String[] TAXES;
    public static T_LINE of(int i) {
        T_LINE line = new T_LINE();
        line.ACCOUNT = "440" + i; line.AMOUNT = String.valueOf(590 * i); line.TAXES = new String[] { String.valueOf(94.2 * i), "0" };
        return line;
    }
}`,
    "$Oracle/PackageBody/LEDGER/BOOKING.java": `package $Oracle.PackageBody.LEDGER; import $Oracle.Type.LEDGER.T_LINE; public class BOOKING {
    static String BOOKED = "0"; static String sum(String a, String b) { return new java.math.BigDecimal(a).add(new java.math.BigDecimal(b)).toString(); }
    static void POST(T_LINE P_LINE)
    {
        BOOKED = sum(BOOKED, P_LINE.AMOUNT);
    }

    public static void BOOK_MONTH(String P_MONTH) {
        T_LINE L_LINE = null;
        String L_TOTAL = "0";

        for (int I = 1; I <= 3; I++) {
            L_LINE = T_LINE.of(I);

            if (L_LINE.AMOUNT != "0") {
                POST(L_LINE);
            }
            L_TOTAL = sum(L_TOTAL, L_LINE.AMOUNT);
        }
        System.out.println("Booked " + L_TOTAL);
    }
}`,
};

/** An empty value is NULL. */
type Answers = Record<string, string[][]>;
/**
 * Splits without trimming: "BOOK_MONTH|1|" becomes three values, the last of them an empty string
 * that `execute` turns into null.
 */
const rowsOf = (...rows: string[]): string[][] => rows.map((row) => row.split("|"));

const usualAnswers: Answers = {
    [unitQueries.units.text]: rowsOf("LEDGER|BOOKING", "LEDGER|CLOSING"),
    [unitQueries.source.text]: bookingText
        .split(/(?<=\n)/)
        .filter(Boolean)
        .map((line) => ["PACKAGE BODY", line]),
    [unitQueries.routines.text]: rowsOf("BOOK_MONTH|1|"),
    [unitQueries.arguments.text]: rowsOf("1|1|P_MONTH|IN|DATE|DATE||||N"),
    [readinessQueries.login.text]: rowsOf("LEDGER|127.0.0.1|ledger-server"),
    [readinessQueries.rights.text]: rowsOf("DEBUG CONNECT SESSION"),
    [readinessQueries.network.text]: rowsOf("127.0.0.*|4000|4999|GRANTED"),
    [readinessQueries.compiled.text]: rowsOf("PACKAGE BODY|TRUE"),
};

export interface DebuggedOracle extends DebugSurroundings {
    /** The executed statements except catalog queries, and "closed" for the end of a session. */
    said: string[];
    /** Gives a query other rows, with bars between their values. */
    answer: (query: CatalogQuery, ...rows: string[]) => void;
    /** The address from which the database connects, if it isn't its own. */
    callsFrom?: string;
    /**
     * Kills the Java programs that the sessions started. It doesn't close the sessions themselves.
     */
    end: () => void;
}

/**
 * Puts the code both into the message and into a property of its own, so that it can be read
 * without parsing the message.
 */
const failure = (code: string, message: string): OracleFailure => Object.assign(new Error(`${code}: ${message}`), { code });

/** Compiled once for each test file. */
let program: JavaProgram | undefined;
// Registered when the module is loaded. Without a call of `startDebuggedOracle` there is no
// program to remove.
afterAll(() => program?.remove());

/**
 * Each call has its own answers, log and list of programs to end; just the compiled Java is
 * shared. Opening a session leads through `processes` to a session on a new port from `openPort`.
 * The given fields of the connection replace the usual ones.
 */
export function startDebuggedOracle(connection: Partial<Target["connection"]> = {}): DebuggedOracle {
    program ??= compileJava(java);
    const compiled = program;
    // A copy, so that `answer` changes the rows for this database and not for the ones that later
    // tests start.
    const answers = { ...usualAnswers };
    const said: string[] = [];
    const ends = new Set<() => void>();

    // The state below belongs to one session: `connectTcp` sets `debugged`, `callRoutine` uses it
    // and fills `output`, and `readOutput` empties that.
    function openPort(): OraclePort {
        let debugged: { java: StartedJava; wires: Socket[] } | undefined;
        let output: string[] = [];
        let isOpen = false;
        let interrupt: (() => void) | undefined;
        const none: OracleAnswer = { results: [], changed: 0, isFaulty: false };

        /** Connects to the debugger, and forwards its messages to the program that represents PL/SQL. */
        async function connectTcp(host: string, port: number): Promise<void> {
            // `callsFrom` is read at this moment, so a test can set it after creating the
            // database. If it is undefined, the system chooses the local address.
            const out = connect({ host, port, localAddress: oracle.callsFrom });
            try {
                // `once` rejects if the socket reports an error first, so a refused connection
                // ends in the catch below.
                await once(out, "connect");
            } catch {
                throw failure("ORA-30683", "failure establishing connection to debugger");
            }
            // Port 0 lets the system pick a free one. The port is known only after "listening",
            // and the program has to be told it when it starts.
            const inner = createServer().listen(0, "127.0.0.1");
            await once(inner, "listening");
            const started = compiled.start(`127.0.0.1:${(inner.address() as AddressInfo).port}`);
            // Waits until the program has connected. Closing the server afterwards stops further
            // connections but leaves this one open.
            const [wire] = (await once(inner, "connection")) as [Socket];
            inner.close();
            for (const [from, to] of [
                [out, wire],
                [wire, out],
            ] as const) {
                // A socket's error without a listener would end the test process. The "close"
                // event that follows it is enough to tear down the other side.
                from.on("error", () => {});
                // `pipe` passes on a normal end but not a broken connection. Without this, the
                // debugger or the program would keep waiting for a partner that is gone.
                from.on("close", () => to.destroy());
                from.pipe(to);
            }
            debugged = { java: started, wires: [out, wire] };
            ends.add(started.kill);
        }

        // Needs an earlier `connect_tcp` in the same session, since that starts the program. The
        // call lasts as long as the program runs, including the time it is stopped at a
        // breakpoint.
        async function callRoutine(): Promise<void> {
            const { java: running } = debugged!;
            const stopped = new Promise<never>((_, reject) => {
                // Killing the program alone would look like an ordinary end of its output, so the
                // rejection makes the call fail as cancelled.
                interrupt = () => {
                    running.kill();
                    reject(failure("ORA-01013", "user requested cancel of current operation"));
                };
            });
            // Ends the waiting loop in `Call`. `interrupt` is set before, so the call can be
            // cancelled from its first moment.
            running.say("!");
            // From here the session reports an open transaction, even if the call fails, until a
            // commit or rollback.
            isOpen = true;
            output = (await Promise.race([running.output, stopped])).split("\n").filter(Boolean);
            if (await running.failed) {
                throw failure("ORA-06502", 'PL/SQL: numeric or value error\nORA-06512: at "LEDGER.BOOKING", line 18');
            }
        }

        return {
            version: "19.21.0.0.0",
            number: "41",
            // Texts with prepared answers come first and aren't logged. Any text that matches none
            // of the cases below counts as a call of the routine, whatever it says.
            async execute(text, parameters = []) {
                const rows = answers[text];
                if (rows) {
                    // `next` removes the rows it hands out, so it works on a copy and the same
                    // query can be executed again. With three rows, `next(2)` gives two, then one,
                    // then none.
                    const left = rows.map((row) => row.map((value) => value || null));
                    const columns = left[0]?.map((_, at) => ({ name: `C${at}`, type: "VARCHAR2(4000)", kind: "text" as const })) ?? [];
                    return { ...none, results: [{ columns, next: async (count) => left.splice(0, count), close: async () => {} }] };
                }
                said.push(text);
                if (text.includes("connect_tcp")) {
                    await connectTcp(String(parameters[0]), Number(parameters[1]));
                } else if (text.includes("disconnect")) {
                    debugged?.wires.forEach((wire) => wire.destroy());
                } else if (text === "commit" || text === "rollback") {
                    isOpen = false;
                } else {
                    await callRoutine();
                }
                return none;
            },
            executeMany: async () => [],
            changeRows: async () => [],
            readOutput: async () => output.splice(0),
            inTransaction: () => isOpen,
            schema: () => "LEDGER",
            ping: async () => {},
            interrupt: async () => interrupt?.(),
            async close() {
                said.push("closed");
            },
        };
    }

    /** Runs a session's process in this one. */
    const processes: Pick<Processes, "start"> = {
        // The task is ignored. Orders and reports have the form they have between processes, but
        // are passed as plain calls.
        start(_task, onReport) {
            const session = createOracleSession(openPort(), new Lifeline(() => {}));
            const report = onReport as (report: SessionReport) => void;
            // Computed anew for each report, because a statement can open or end a transaction. No
            // rows are ever pending, since `query` reports all of them at once.
            const standing = (): (SessionReport & { is: "opened" })["standing"] => ({
                transaction: session.transaction(),
                pendingRows: 0,
                database: session.database(),
                number: session.number,
            });
            let end!: (how: string) => void;
            const ended = new Promise<string>((resolve) => {
                end = resolve;
            });
            // Runs the statement to its end before it reports anything. The results and messages
            // follow in their recorded order, and "answered" comes last.
            async function query({ statement }: SessionOrder & { do: "query" }): Promise<void> {
                const { worked, told } = await recordRun(session, statement);
                for (const one of told) {
                    if ("columns" in one) {
                        report({ is: "columns", columns: one.columns });
                        report({ is: "block", rows: one.rows });
                    } else if ("text" in one) {
                        report({ is: "told", message: one });
                    }
                }
                report({ is: "answered", succeeded: worked, standing: standing() });
            }
            async function close(): Promise<void> {
                await session.close();
                end("closed");
            }
            const order = (given: SessionOrder): void => {
                if (given.do === "open") {
                    // Delayed until the current code has finished, as a report from another
                    // process would be, so it can't arrive before `order` has returned.
                    queueMicrotask(() => report({ is: "opened", server: session.server, number: session.number, standing: standing() }));
                } else if (given.do === "query") {
                    // Not awaited, so that a "cancel" can be handled while the routine is still
                    // running.
                    void query(given);
                } else if (given.do === "cancel") {
                    session.cancel();
                } else if (given.do === "close") {
                    void close();
                }
            };
            // `ended` keeps the first outcome: a kill after a close still reads "closed". Killing
            // doesn't stop the Java program; that is the task of `end`.
            return { order: order as never, kill: () => end("killed"), ended };
        },
    };
    const target: Target = {
        connection: { id: "ledger", engine: "oracle", name: "Ledger test", host: "127.0.0.1", ...connection },
        secrets: {},
    };
    const oracle: DebuggedOracle = {
        // Ignores the connection and database it is given and opens the one target of this double.
        open: (_connection, _database, signal) => openBackendSession(processes as Processes, target, signal),
        targetOf: async () => target,
        said,
        answer({ text }, ...rows) {
            // Open sessions see the new rows at their next execution. Without rows the query still
            // counts as a catalog query and returns an empty result.
            answers[text] = rowsOf(...rows);
        },
        end: () => ends.forEach((end) => end()),
    };
    return oracle;
}
