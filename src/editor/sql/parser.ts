import type { EngineId } from "../../../language/engines.ts";
import { createParseClient, type ParseClient } from "../../../language/parseClient.ts";
import { checkScripts } from "../checks.ts";
import type { Model } from "../monaco.ts";
import { createTextKeeper } from "../textKeeper.ts";

/** Marks the syntax errors of an engine's scripts. Gives the parser, and what brings a script's newest text to it. */
export function startParser(languageId: string, engine: EngineId): { parser: ParseClient; bringUpToDate: (model: Model) => string } {
    const parser = createParseClient(engine);
    const bringUpToDate = createTextKeeper(parser);
    checkScripts(languageId, (model) => parser.check(bringUpToDate(model)));
    return { parser, bringUpToDate };
}
