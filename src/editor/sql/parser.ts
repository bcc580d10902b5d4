import type { EngineId } from "../../../language/engines.ts";
import { createParseClient } from "../../../language/parseClient.ts";
import { checkScripts } from "../checks.ts";
import { createTextKeeper } from "../textKeeper.ts";
import { explainNames } from "./explanations.ts";
import { offerWords } from "./suggestions.ts";

/** Marks the errors in an engine's scripts, offers what may stand at the cursor, and tells what names stand for. */
export function startParser(languageId: string, engine: EngineId): void {
    const parser = createParseClient(engine);
    parser.warmUp();
    const bringUpToDate = createTextKeeper(parser);
    checkScripts(languageId, (model) => parser.check(bringUpToDate(model)));
    offerWords(languageId, (model, offset) => parser.completionAt(bringUpToDate(model), offset));
    explainNames(languageId, {
        meaningAt: (model, offset) => parser.meaningAt(bringUpToDate(model), offset),
        declarationsAt: (model, offset) => parser.declarationsAt(bringUpToDate(model), offset),
    });
}
