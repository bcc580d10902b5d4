import { monaco, type Model } from "../../editor/monaco.ts";
import { onScriptModel } from "../../editor/scriptModels.ts";
import { setTabSubject } from "../../stores/workspaceStore.ts";
import { firstObject, firstTable } from "./firstObject.ts";
import { hasPrint } from "./scriptFile.ts";
import { changeFile, scriptStateOf } from "./scriptState.ts";

/** In milliseconds; a title doesn't follow every letter. */
const pauseAfterTyping = 400;
/** In UTF-16 units; what a script is about stands at its beginning. */
const readForTitle = 10_000;

const { LF } = monaco.editor.EndOfLinePreference;

/** Tells the strip what the script is, and whether its file has another text. */
function read(tabId: string, model: Model): void {
    const state = scriptStateOf(tabId);
    if (!state || model.isDisposed()) {
        return;
    }
    const { file, copyOf, language } = state;
    if (file) {
        const isChanged = !hasPrint(file.print, model.getValueLength(LF), () => model.getValue(LF));
        if (isChanged !== file.isChanged) {
            changeFile(tabId, { ...file, isChanged });
        }
    } else if (copyOf === undefined) {
        const beginning = model.getValueInRange(monaco.Range.fromPositions(new monaco.Position(1, 1), model.getPositionAt(readForTitle)));
        setTabSubject(tabId, language === "kusto" ? firstTable(beginning) : firstObject(beginning));
    }
}

/** What the text of a script says of its tab. */
export function followScriptContent(): void {
    onScriptModel((tabId, model) => {
        let timer: ReturnType<typeof setTimeout> | undefined;
        const readSoon = (): void => {
            clearTimeout(timer);
            timer = setTimeout(read, pauseAfterTyping, tabId, model);
        };
        model.onDidChangeContent(readSoon);
        readSoon();
    });
}
