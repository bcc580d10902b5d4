/*
 * Measures how many tokens per second the lexers and parsers of four SQL dialects get through.
 * Scripts of 100 to 10,000 statements are timed first in a new process and then in this one, where
 * code that has already run can be faster. After that come a script with an unfinished statement
 * in the middle and the special shapes of text that each dialect supplies.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { dialects, type DialectId } from "../../grammars/dialects.ts";
import type { Measure } from "../bench.ts";
import { repeat, type DialectScripts } from "./scripts/dialectScripts.ts";
import { mysql } from "./scripts/mysql.ts";
import { plpgsql } from "./scripts/plpgsql.ts";
import { plsql } from "./scripts/plsql.ts";
import { timeParse, type ParseTimes } from "./scripts/timeParse.ts";
import { tsql } from "./scripts/tsql.ts";

const measured: Partial<Record<DialectId, DialectScripts>> = { tsql, plsql, plpgsql, mysql };

const perSecond = (tokens: number, milliseconds: number) => (tokens * 1000) / milliseconds;

/** In a process of its own, where nothing has been parsed yet. */
async function timeFirstParse(id: DialectId, text: string): Promise<ParseTimes> {
    const child = fork(new URL("./scripts/firstParse.ts", import.meta.url));
    child.send({ id, text });
    // The listener is added in the same turn as `send`, so the reply can't arrive before it. An
    // "error" event of the child rejects the promise.
    const [times] = await once(child, "message");
    return times as ParseTimes;
}

export async function bench(): Promise<Measure[]> {
    const measures: Measure[] = [];
    const add = (name: string, tokens: number, milliseconds: number) => {
        measures.push({ name, value: perSecond(tokens, milliseconds), unit: "tokens/s" });
    };
    for (const [key, { statement, unfinished, shapes }] of Object.entries(measured)) {
        const id = key as DialectId;
        const dialect = await dialects[id]();
        for (const count of [100, 1_000, 10_000]) {
            const script = repeat(count, statement, "\n\n");
            const name = `${id}, ${count.toLocaleString("en")} statements`;
            const first = await timeFirstParse(id, script);
            add(`${name}, lexing, first in a process`, first.tokens, first.lexing);
            add(`${name}, parsing, first in a process`, first.tokens, first.parsing);
            const times = timeParse(dialect, script);
            add(`${name}, lexing`, times.tokens, times.lexing);
            add(`${name}, parsing`, times.tokens, times.parsing);
            // With 100 statements, the unfinished text goes in front of the one with index 50. The
            // parser thus has to recover with half of the script still to come.
            const middle = repeat(
                count,
                (index) => (index === count / 2 ? `${unfinished}\n\n${statement(index)}` : statement(index)),
                "\n\n",
            );
            const typing = timeParse(dialect, middle);
            add(`${name}, one unfinished, parsing`, typing.tokens, typing.parsing);
        }
        for (const [shape, { size, text }] of Object.entries(shapes)) {
            // The doubled size shows how the time grows: the rate stays about the same if it is
            // linear, and halves if twice the text takes four times as long.
            for (const count of [size, 2 * size]) {
                const times = timeParse(dialect, text(count));
                add(`${id}, ${count.toLocaleString("en")} ${shape}, parsing`, times.tokens, times.parsing);
            }
        }
    }
    return measures;
}
