import { monaco, type Model } from "../../editor/monaco.ts";
import { onScriptModel } from "../../editor/scriptModels.ts";
import { setTabSubject } from "../../stores/workspaceStore.ts";
import { firstObject, firstTable } from "./firstObject.ts";
import { hasPrint } from "./scriptFile.ts";
import { changeFile, scriptStateOf } from "./scriptState.ts";

/** In milliseconds. The title isn't updated on every key press. */
const pauseAfterTyping = 400;
/** In UTF-16 units. The beginning of a script is enough for its title. */
const readForTitle = 10_000;

const { LF } = monaco.editor.EndOfLinePreference;

/** Updates the tab's title, and whether the script differs from its file. */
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

/** Keeps the titles and marks of script tabs up to date with their texts. */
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
