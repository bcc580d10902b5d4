import { onTabClosed, readTabText, tabTextSaved, writeTabText } from "../stores/workspaceStore.ts";
import { scriptLanguages, type LanguageId, type ScriptLanguage } from "./languages.ts";
import { monaco, type Model } from "./monaco.ts";

/** So that a double click takes a variable with its at sign and a temporary table with its number sign. */
const nameInSql = /[\p{L}\p{N}_@#$]+/u;

const languages = new Map<LanguageId, Promise<void>>();
const models = new Map<string, Model | Promise<Model>>();
const modelListeners = new Set<(tabId: string, model: Model) => void>();

async function start(id: LanguageId): Promise<void> {
    const { definition, start }: ScriptLanguage = scriptLanguages[id];
    monaco.languages.register({ id });
    void start?.(id);
    const { conf, language } = await definition();
    monaco.languages.setLanguageConfiguration(id, { ...conf, wordPattern: nameInSql });
    // Without its postfix a token takes the colour that the theme gives to every language.
    monaco.languages.setMonarchTokensProvider(id, { ...language, tokenPostfix: "" });
}

/** The editor knows the language at once; its colours are there when the promise settles. */
function startLanguage(id: LanguageId): Promise<void> {
    const started = languages.get(id) ?? start(id);
    languages.set(id, started);
    started.catch(() => languages.delete(id));
    return started;
}

function makeModel(tabId: string, languageId: LanguageId, text: string): Model {
    const model = monaco.editor.createModel(text, languageId);
    model.updateOptions({ bracketColorizationOptions: { enabled: false, independentColorPoolPerBracketType: false } });
    model.onDidChangeContent(() => writeTabText(tabId, () => model.getValue()));
    models.set(tabId, model);
    modelListeners.forEach((listener) => listener(tabId, model));
    return model;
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

async function openModel(tabId: string, languageId: LanguageId, text: Promise<string>, colours: Promise<void>): Promise<Model> {
    try {
        await colours;
        return makeModel(tabId, languageId, await text);
    } catch (error) {
        models.delete(tabId);
        throw error;
    }
}

/** The text of a tab and its undo steps; it lives as long as the tab is open. A new tab's is there at once and takes the very next key. */
export function scriptModel(tabId: string, languageId: LanguageId): Model | Promise<Model> {
    const found = models.get(tabId);
    if (found) {
        return found;
    }
    const text = readTabText(tabId);
    const colours = startLanguage(languageId);
    if (typeof text === "string") {
        return makeModel(tabId, languageId, text);
    }
    const opening = openModel(tabId, languageId, text, colours);
    models.set(tabId, opening);
    return opening;
}

export function setScriptLanguage(model: Model, languageId: LanguageId): void {
    void startLanguage(languageId);
    monaco.editor.setModelLanguage(model, languageId);
}

onTabClosed(({ id }) => {
    const model = models.get(id);
    models.delete(id);
    void Promise.all([model, tabTextSaved(id)]).then(([model]) => model?.dispose());
});
