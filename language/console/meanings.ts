import type { EngineId } from "../engines.ts";
import type { Command } from "../reader/index.ts";

/**
 * What a console command does when a script runs here:
 *
 * - include: runs the statements of another script in its place
 *
 * - define, undefine, ask: sets a variable, removes it, or asks the user for its value
 *
 * - execute: runs its arguments as a statement
 *
 * - connect: continues in another database
 *
 * - say: shows its arguments among the results
 *
 * - onError, stop: sets whether the run continues after a failure, or ends the run
 *
 * - pause: ends the run, so that the user can decide whether the rest should run
 *
 * - nothing: only affects how a console looks
 *
 * - again: would repeat the statement above, which surprises more people than it helps
 *
 * - skipped: would only show something, so the run continues and reports it
 *
 * Other commands aren't supported. The run ends before them, since the following statements may depend on them.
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
    | "pause"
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
        pause: "pause",
        nothing: "remark set column clear break compute ttitle btitle repheader repfooter attribute sqlformat timing store",
        again: "/ run",
        skipped: "spool describe list help history info ddl print tables tnsping version",
    }),
    pgsql: listed({
        include: "\\i \\ir \\include \\include_relative",
        define: "\\set",
        undefine: "\\unset",
        ask: "\\prompt",
        connect: "\\c \\connect",
        say: "\\echo \\qecho \\warn",
        stop: "\\q \\quit",
        again: "\\g \\gx",
        nothing:
            "\\\\ \\; \\r \\reset \\p \\print \\html \\crosstabview \\a \\C \\f \\H \\t \\T \\x \\pset \\timing \\encoding \\errverbose \\restrict \\unrestrict",
        skipped: "\\o \\out \\? \\h \\help \\l \\list \\sf \\sv \\z \\s \\conninfo \\copyright",
    }),
    mysql: listed({
        include: "source",
        execute: "use",
        connect: "connect",
        stop: "quit exit",
        nothing:
            "delimiter charset warnings nowarning prompt pager nopager notee rehash clear ego go \\g \\G \\c \\W \\w \\C \\t \\n \\# \\-",
        skipped: "tee status help print \\s \\h \\? \\p",
    }),
    sqlite: listed({
        include: ".read",
        say: ".print",
        onError: ".bail",
        stop: ".quit .exit",
        nothing:
            "/ go .timeout .mode .headers .header .width .nullvalue .timer .echo .separator .changes .stats .eqp .prompt .explain .binary .crlf",
        skipped: ".tables .schema .fullschema .databases .indexes .indices .show .help .version .dbinfo .lint",
    }),
};

/** Returns undefined for a command that isn't supported here. */
export function meaningOf(engine: EngineId, { name, arguments: given }: Command): Meaning | undefined {
    if (engine === "oracle" && name === "show") {
        // Errors of the program that was just created are always shown.
        return /^err\w*\s+\S/i.test(given) ? "execute" : /^err/i.test(given) ? "nothing" : "skipped";
    }
    if (engine === "oracle" && name === "set" && /(?:^|\s)auto(?:commit)?\s+(?!\s|off\b)/i.test(given)) {
        // A later ROLLBACK would also undo what SQL*Plus has committed by then.
        return undefined;
    }
    if (engine === "oracle" && name === "column" && /\bnew_v\w*\s+[^\s\d]/i.test(given)) {
        // A query would set the variable, so the user is asked for its value. A script's own arguments (&1) only get defaults in this way.
        return "undefine";
    }
    // All commands that start like this describe something: \dt, \df+, \dS.
    const describes = engine === "pgsql" && name.startsWith("\\d");
    return describes ? "skipped" : meanings[engine].get(engine === "pgsql" ? name.replace(/\+$/, "") : name);
}
