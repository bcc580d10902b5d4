import { isNewTab, onTabClosed, readTabText, tabTextSaved, useWorkspaceStore, writeTabText } from "../stores/workspaceStore.ts";
import type { TextStep } from "../stores/tabTexts.ts";
import type { LanguageId } from "./languages.ts";
import { monaco, type Model } from "./monaco.ts";
import { historySaved, openWithHistory, openWithoutHistory } from "./scriptHistories.ts";
import { startLanguage } from "./startLanguage.ts";

const models = new Map<string, Model | Promise<Model>>();
/** The number of recent tabs whose texts stay open. More than the number of tabs that stay mounted, so that each of those has its text. */
const mostOpen = 8;
const modelListeners = new Set<(tabId: string, model: Model) => void>();

/** Returns undefined if the whole text was replaced. */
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

/** Returns the model of a tab's text with its undo steps. For a new tab it is synchronous, so that the very next key press works. */
export function scriptModel(tabId: string, languageId: LanguageId): Model | Promise<Model> {
    const found = models.get(tabId);
    if (found) {
        // The most recent one is last.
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

/** Calls the listener when a tab's text is opened in the editor. */
export function onScriptModel(listener: (tabId: string, model: Model) => void): void {
    modelListeners.add(listener);
}

/** Returns the model of the tab's text, or undefined if it isn't open in the editor. */
export function openModelOf(tabId: string): Model | undefined {
    const model = models.get(tabId);
    return model instanceof Promise ? undefined : model;
}

/** Resolves when a text that is being opened is in the editor. */
export async function modelOpened(tabId: string): Promise<void> {
    await models.get(tabId);
}

/** Returns undefined for a text that doesn't belong to a tab. */
export const tabIdOf = (model: Model): string | undefined => [...models].find(([, open]) => open === model)?.[0];

export function setScriptLanguage(model: Model, languageId: LanguageId): void {
    void startLanguage(languageId);
    monaco.editor.setModelLanguage(model, languageId);
}

const isNeeded = (tabId: string): boolean =>
    useWorkspaceStore.getState().getTab(tabId) !== undefined && [...models.keys()].slice(-mostOpen).includes(tabId);

/** Closes a text once it is saved, unless it is needed again before that. The undo steps of an open tab are saved, too. */
async function close(tabId: string): Promise<void> {
    const model = await models.get(tabId);
    const isUndoSaved = await historySaved(tabId);
    // Comes last, since nothing can be typed between this line and the end.
    await tabTextSaved(tabId);
    const mayGo = isUndoSaved || useWorkspaceStore.getState().getTab(tabId) === undefined;
    if (model && mayGo && !isNeeded(tabId) && models.get(tabId) === model) {
        models.delete(tabId);
        model.dispose();
    }
}

onTabClosed(({ id }) => void close(id));
