// Runs in the browser and times the parsers that it is bundled with.
import type { DialectId, dialects } from "../../../grammars/dialects.ts";
import { repeat, type DialectScripts } from "./dialectScripts.ts";
import { mysql } from "./mysql.ts";
import { plpgsql } from "./plpgsql.ts";
import { plsql } from "./plsql.ts";
import { tsql } from "./tsql.ts";

/**
 * Has to be even: the unfinished statement goes in at index everyday / 2, which no index would
 * match for an odd number.
 */
const everyday = 1_000;
const rounds = 5;

export const scripts: Record<DialectId, DialectScripts> = { tsql, plsql, plpgsql, mysql };

/**
 * Each shape appears at its size and at twice that. Between the two, linear growth about doubles
 * the time, while quadratic growth makes it four times as long.
 */
function textsOf({ statement, unfinished, shapes }: DialectScripts): Record<string, string> {
    // Statement 500 still follows the broken one, so both texts hold the same 1,000 statements.
    const broken = (index: number): string => (index === everyday / 2 ? `${unfinished}\n\n${statement(index)}` : statement(index));
    return {
        [`${everyday} everyday statements`]: repeat(everyday, statement, "\n\n"),
        "the same with an unfinished one": repeat(everyday, broken, "\n\n"),
        ...Object.fromEntries(
            Object.entries(shapes).flatMap(([name, { size, text }]) => [
                [`${size} ${name}`, text(size)],
                [`${2 * size} ${name}`, text(2 * size)],
            ]),
        ),
    };
}

/** The time of the first parse of everyday statements, then the best time for each text, in milliseconds. */
export async function timeParsers(parsers: typeof dialects, id: DialectId): Promise<Record<string, number>> {
    const { parse } = await parsers[id]();
    const time = (text: string): number => {
        const start = performance.now();
        parse(text);
        return performance.now() - start;
    };
    const { statement } = scripts[id];
    // Has to come before the other texts and run once, since later parses profit from what the
    // first one has set up.
    const times: Record<string, number> = { "the first 100 statements": time(repeat(100, statement, "\n\n")) };
    for (const [name, text] of Object.entries(textsOf(scripts[id]))) {
        // Other load on the machine adds time, so the fastest run is the least disturbed.
        times[name] = Math.min(...Array.from({ length: rounds }, () => time(text)));
    }
    return times;
}
