import { isNewTab, onTabClosed, readTabText, tabTextSaved, useWorkspaceStore, writeTabText } from "../stores/workspaceStore.ts";
import type { TextStep } from "../stores/tabTexts.ts";
import type { LanguageId } from "./languages.ts";
import { monaco, type Model } from "./monaco.ts";
import { historySaved, openWithHistory, openWithoutHistory } from "./scriptHistories.ts";
import { startLanguage } from "./startLanguage.ts";

const models = new Map<string, Model | Promise<Model>>();
/** Of the tabs that were shown last. More than the window keeps built, so that each of those has its text. */
const mostOpen = 8;
const modelListeners = new Set<(tabId: string, model: Model) => void>();

/** Nothing when all of the text is another one. */
function stepOf(model: Model, { changes, isFlush, isEolChange }: monaco.editor.IModelContentChangedEvent): TextStep | undefined {
    return isFlush || isEolChange
        ? undefined
        : {
              changes: changes.map(({ rangeOffset: from, rangeLength, text }) => ({ from, to: from + rangeLength, text })),
              length: changes.reduce((sum, { rangeLength, text }) => sum + rangeLength - text.length, model.getValueLength()),
          };
}

function follow(tabId: string, languageId: LanguageId, model: Model): Model {
    monaco.editor.setModelLanguage(model, languageId);
    model.updateOptions({ bracketColorizationOptions: { enabled: false, independentColorPoolPerBracketType: false } });
    const read = (): string => model.getValue();
    model.onDidChangeContent((event) => writeTabText(tabId, read, stepOf(model, event)));
    models.set(tabId, model);
    modelListeners.forEach((listener) => listener(tabId, model));
    return model;
}

async function openModel(tabId: string, languageId: LanguageId): Promise<Model> {
    try {
        const [model] = await Promise.all([openWithHistory(tabId, readTabText(tabId)), startLanguage(languageId)]);
        return follow(tabId, languageId, model);
    } catch (error) {
        models.delete(tabId);
        throw error;
    }
}

/** The text of a tab and its undo steps. A new tab's is there at once and takes the very next key. */
export function scriptModel(tabId: string, languageId: LanguageId): Model | Promise<Model> {
    const found = models.get(tabId);
    if (found) {
        // The latest last.
        models.delete(tabId);
        models.set(tabId, found);
        return found;
    }
    [...models.keys()].slice(0, 1 - mostOpen).forEach((old) => void close(old));
    if (isNewTab(tabId)) {
        void startLanguage(languageId);
        return follow(tabId, languageId, openWithoutHistory(tabId, ""));
    }
    const opening = openModel(tabId, languageId);
    models.set(tabId, opening);
    return opening;
}

/** Hears when a tab's text comes into the editor. */
export function onScriptModel(listener: (tabId: string, model: Model) => void): void {
    modelListeners.add(listener);
}

/** The tab's text as the editor has it; nothing before it was shown. */
export function openModelOf(tabId: string): Model | undefined {
    const model = models.get(tabId);
    return model instanceof Promise ? undefined : model;
}

/** Settles when a text that is on its way into the editor is there. */
export async function modelOpened(tabId: string): Promise<void> {
    await models.get(tabId);
}

/** Nothing for a text that is no tab's. */
export const tabIdOf = (model: Model): string | undefined => [...models].find(([, open]) => open === model)?.[0];

export function setScriptLanguage(model: Model, languageId: LanguageId): void {
    void startLanguage(languageId);
    monaco.editor.setModelLanguage(model, languageId);
}

const isNeeded = (tabId: string): boolean =>
    useWorkspaceStore.getState().getTab(tabId) !== undefined && [...models.keys()].slice(-mostOpen).includes(tabId);

/** Takes a text down as soon as all of it is saved, unless it is needed again until then. An open tab also keeps its undo steps. */
async function close(tabId: string): Promise<void> {
    const model = await models.get(tabId);
    const isUndoSaved = await historySaved(tabId);
    // Last, since nothing can be typed between this and the end.
    await tabTextSaved(tabId);
    const mayGo = isUndoSaved || useWorkspaceStore.getState().getTab(tabId) === undefined;
    if (model && mayGo && !isNeeded(tabId) && models.get(tabId) === model) {
        models.delete(tabId);
        model.dispose();
    }
}

onTabClosed(({ id }) => void close(id));
