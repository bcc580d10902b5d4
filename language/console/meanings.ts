import type { EngineId } from "../engines.ts";
import type { Command } from "../reader/index.ts";

/**
 * What a console's command comes to when a script runs here:
 * - include: the statements of another script run in its place
 * - define, undefine, ask: a variable gets a value, loses it, or gets one from the user
 * - execute: its arguments are a statement
 * - connect: the run goes on in another database
 * - say: its arguments are told among the results
 * - onError, stop: whether the run goes on behind a failure; the end of the run
 * - nothing: it is about how a console looks
 * - again: it would repeat the statement above, which surprises more people than it serves
 * - skipped: it would only show something; the run goes on and says so
 * Whatever is not listed can't be done here, and what follows may rely on it, so the run ends in front of it.
 */
export type Meaning =
    | "include"
    | "define"
    | "undefine"
    | "ask"
    | "execute"
    | "connect"
    | "say"
    | "onError"
    | "stop"
    | "nothing"
    | "again"
    | "skipped";

const listed = (lists: Partial<Record<Meaning, string>>): ReadonlyMap<string, Meaning> =>
    new Map(Object.entries(lists).flatMap(([meaning, names]) => names.split(/\s+/).map((name) => [name, meaning as Meaning])));

const meanings: Record<EngineId, ReadonlyMap<string, Meaning>> = {
    mssql: listed({
        include: ":r",
        define: ":setvar",
        onError: ":on",
        stop: ":quit :exit",
        nothing: "go :perftrace :xml :reset",
        skipped: ":out :error :list :listvar :help :serverlist",
    }),
    oracle: listed({
        include: "@ @@ start",
        define: "define",
        undefine: "undefine",
        ask: "accept",
        execute: "execute",
        say: "prompt",
        onError: "whenever",
        stop: "exit quit",
        nothing: "remark set column clear break compute ttitle btitle repheader repfooter attribute sqlformat timing pause show store",
        again: "/ run",
        skipped: "spool describe list help history info ddl print",
    }),
    pgsql: listed({
        include: "\\i \\ir \\include \\include_relative",
        define: "\\set",
        undefine: "\\unset",
        ask: "\\prompt",
        connect: "\\c \\connect",
        say: "\\echo \\qecho \\warn",
        stop: "\\q",
        nothing: "\\\\ \\g \\gx \\a \\C \\f \\H \\t \\T \\x \\pset \\timing \\encoding \\errverbose \\restrict \\unrestrict",
        skipped: "\\o \\out \\? \\h \\help \\l \\list \\sf \\sv \\z \\s \\conninfo \\copyright",
    }),
    mysql: listed({
        include: "source",
        execute: "use",
        connect: "connect",
        stop: "quit exit",
        nothing: "delimiter charset warnings nowarning prompt pager nopager notee rehash clear ego go \\g \\G \\c \\W \\w \\C \\t \\n \\#",
        skipped: "tee status help print \\s \\h \\? \\p",
    }),
    sqlite: listed({
        include: ".read",
        say: ".print",
        onError: ".bail",
        stop: ".quit .exit",
        nothing:
            "/ go .mode .headers .header .width .nullvalue .timer .echo .separator .changes .stats .eqp .prompt .explain .binary .crlf",
        skipped: ".tables .schema .fullschema .databases .indexes .indices .show .help .version .dbinfo .lint",
    }),
};

/** Nothing for a command that can't be done here. */
export function meaningOf(engine: EngineId, { name }: Command): Meaning | undefined {
    // All that begin so describe something: \dt, \df+, \dS.
    const describes = engine === "pgsql" && name.startsWith("\\d");
    return describes ? "skipped" : meanings[engine].get(engine === "pgsql" ? name.replace(/\+$/, "") : name);
}

/** Only the server's own tool for SQL Server goes on with the next batch when one has failed. */
export const goesOnByDefault: Record<EngineId, boolean> = { mssql: true, oracle: false, pgsql: false, mysql: false, sqlite: false };
