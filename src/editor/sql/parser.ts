import type { EngineId } from "../../../language/engines.ts";
import { createParseClient, type ParseClient } from "../../../language/parseClient.ts";
import { databaseMeaning, withDatabaseNames } from "../../metaInfo/databaseNames.ts";
import { checkScripts } from "../checks.ts";
import { tabIdOf } from "../scriptModels.ts";
import { isLanguageShown, onScriptView } from "../shownScripts.ts";
import { createTextKeeper } from "../textKeeper.ts";
import { explainNames } from "./explanations.ts";
import { markMeantStatement } from "./meantStatement.ts";
import { offerWords } from "./suggestions.ts";

/** In milliseconds. A parser uses about 50 MB and takes half a second to start again. People who switch between two languages need both. */
const restAfter = 300_000;

/** Ends the parser after a while without a visible script in its language. */
function restWhenHidden(languageId: string, parser: ParseClient): void {
    let wasShown = isLanguageShown(languageId);
    let resting: ReturnType<typeof setTimeout> | undefined;
    onScriptView(() => {
        const isShown = isLanguageShown(languageId);
        if (isShown !== wasShown) {
            wasShown = isShown;
            clearTimeout(resting);
            if (isShown) {
                parser.warmUp();
            } else {
                resting = setTimeout(parser.rest, restAfter);
            }
        }
    });
}

/** The characters that open a quoted name. */
const nameQuotes: Record<EngineId, string> = { mssql: '["', oracle: '"', pgsql: '"', mysql: "`", sqlite: '"`[' };

/** Marks errors in an engine's scripts, offers completions, and explains names. */
export function startParser(languageId: string, engine: EngineId): void {
    const parser = createParseClient(engine);
    parser.warmUp();
    restWhenHidden(languageId, parser);
    const bringUpToDate = createTextKeeper(parser);
    checkScripts(languageId, (model) => parser.check(bringUpToDate(model)));
    offerWords(
        languageId,
        (model, offset) => parser.completionAt(bringUpToDate(model), offset),
        async (model, completion, before, typed) => {
            const tabId = tabIdOf(model);
            return tabId === undefined ? completion : withDatabaseNames(tabId, completion, before, typed);
        },
        nameQuotes[engine],
    );
    markMeantStatement(languageId, (model, offset) => parser.statementAt(bringUpToDate(model), offset));
    explainNames(languageId, {
        meaningAt: (model, offset) => parser.meaningAt(bringUpToDate(model), offset),
        declarationsAt: (model, offset) => parser.declarationsAt(bringUpToDate(model), offset),
        async inDatabase(model, offset, path) {
            const tabId = tabIdOf(model);
            const completion = tabId === undefined ? null : await parser.completionAt(bringUpToDate(model), offset);
            return tabId === undefined ? undefined : databaseMeaning(tabId, path, completion?.columnsOf.map(({ table }) => table) ?? []);
        },
    });
}
