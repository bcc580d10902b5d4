import { createParseClient, type DialectId, type ParseClient } from "../../../language/parseClient.ts";
import { checkScripts } from "../checks.ts";
import type { Model } from "../monaco.ts";
import { createTextKeeper } from "../textKeeper.ts";

/** Marks the syntax errors of a dialect's scripts. Gives the parser, and what brings a script's newest text to it. */
export function startParser(languageId: string, dialect: DialectId): { parser: ParseClient; bringUpToDate: (model: Model) => string } {
    const parser = createParseClient(dialect);
    const bringUpToDate = createTextKeeper(parser);
    checkScripts(languageId, (model) => parser.errorsOf(bringUpToDate(model)));
    return { parser, bringUpToDate };
}
