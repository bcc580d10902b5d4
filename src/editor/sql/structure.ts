/*
 * Gives a language its colours and folds from syntax trees, through one client for all languages.
 * Both requests use the same text keeper, so a version sent for the colours isn't sent again for
 * the folds.
 */
import { createTreeClient, type Dialect } from "../../../language/incremental/treeClient.ts";
import { monaco } from "../monaco.ts";
import { colourScripts } from "../scriptColours.ts";
import { createTextKeeper } from "../textKeeper.ts";

const client = createTreeClient();
const bringUpToDate = createTextKeeper(client);

/** Folds and colours scripts according to their syntax trees. */
export function showStructure(languageId: string, dialect: Dialect): void {
    colourScripts(languageId, (model, first, last) => client.tokensOf(bringUpToDate(model), dialect, first, last));
    monaco.languages.registerFoldingRangeProvider(languageId, {
        async provideFoldingRanges(model) {
            // A failed request gives no folds. Lines are shifted from 0-based to 1-based: 0 to 1
            // becomes 1 to 2.
            const folds = await client.foldsOf(bringUpToDate(model), dialect).catch(() => null);
            return folds?.map(({ start, end, isComment }) => ({
                start: start + 1,
                end: end + 1,
                kind: isComment ? monaco.languages.FoldingRangeKind.Comment : undefined,
            }));
        },
    });
}
