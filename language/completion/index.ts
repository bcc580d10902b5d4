import { dialects, type DialectId } from "../../grammars/dialects.ts";
import type { EngineId } from "../engines.ts";
import { Completer } from "./completion.ts";
import { ExpectationFinder } from "./expectations.ts";
import { keywordsOf } from "./keywords.ts";
import { samplesOf } from "./samples.ts";
import { WordOrder } from "./wordOrder.ts";

export type { Completer, Completion, Meaning, Offer } from "./completion.ts";

const parsers: Partial<Record<EngineId, DialectId>> = { mssql: "tsql", oracle: "plsql", pgsql: "plpgsql", mysql: "mysql" };

/**
 * Loads everything about an engine's SQL: its words, its grammar, and the usual word order from everyday scripts. The first answers are
 * slow until the practice is over.
 */
export async function makeCompleter(engine: EngineId): Promise<{ completer: Completer; practice: Generator<undefined, void> }> {
    const dialect = parsers[engine];
    const [keywords, samples, parser] = await Promise.all([keywordsOf(engine), samplesOf(engine), dialect && dialects[dialect]()]);
    const order = new WordOrder(engine, keywords, samples);
    const completer = new Completer({
        engine,
        keywords,
        order,
        ...(dialect && parser && { finder: new ExpectationFinder(dialect, parser) }),
    });
    return { completer, practice: completer.practise(samples) };
}
