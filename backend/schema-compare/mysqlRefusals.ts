/*
 * Compares what the binary log demands with what the login may do, and returns a sentence for each
 * taken object that fails, under its key. The grants are read only if the first query finds that
 * the log restricts creators.
 */
import type { AskRows } from "../catalogQuery.ts";
import type { ComparedPair } from "./changeScope.ts";

/**
 * The second part counts only for all databases: ALL PRIVILEGES on a single one doesn't match.
 */
const isTrusted = /\bSUPER\b|^GRANT ALL PRIVILEGES ON \*\.\*/;

/**
 * The words must begin a line of the definition, so NOT DETERMINISTIC doesn't match.
 */
const saysWhatItDoes = /^\s*(?:DETERMINISTIC|NO SQL|READS SQL DATA)\b/im;

/**
 * The triggers and functions that the server wouldn't create because of its binary log, with the reasons. A script would already have dropped
 * the old ones by then.
 */
export async function refusedPrograms(
    { source, sameness }: ComparedPair,
    taken: ReadonlySet<string>,
    ask: AskRows,
): Promise<Map<string, string>> {
    const programs = source.objects.filter(({ kind }) => kind === "trigger" || kind === "function");
    const wanted = programs.filter((object) => taken.has(sameness.keyOf(object)));
    const question = "select @@log_bin and not @@log_bin_trust_function_creators";
    if (wanted.length === 0 || (await ask({ text: question }))[0]?.[0] !== "1") {
        return new Map();
    }
    const mayCreate = (await ask({ text: "show grants" })).some(([grant]) => isTrusted.test(String(grant)));
    const allowing = "Because of the server's binary log, this needs log_bin_trust_function_creators = 1";
    return new Map(
        wanted.flatMap((object): [string, string][] => {
            // With the right, a trigger passes, but a function must still declare what it does.
            const why = !mayCreate
                ? `${allowing} or the right SUPER.`
                : object.kind === "function" && !saysWhatItDoes.test(object.definition)
                  ? `${allowing}, or a function that is DETERMINISTIC, NO SQL or READS SQL DATA.`
                  : undefined;
            return why ? [[sameness.keyOf(object), why]] : [];
        }),
    );
}
