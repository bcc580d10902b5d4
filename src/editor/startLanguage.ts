import { scriptLanguages, type LanguageId, type ScriptLanguage } from "./languages.ts";
import { monaco } from "./monaco.ts";

/** A double click selects a variable with its @ and a temporary table with its #. */
const nameInSql = /[\p{L}\p{N}_@#$]+/u;

const languages = new Map<LanguageId, Promise<void>>();

async function start(id: LanguageId): Promise<void> {
    const { definition, start }: ScriptLanguage = scriptLanguages[id];
    monaco.languages.register({ id });
    void start?.(id);
    const { conf, language } = await definition();
    monaco.languages.setLanguageConfiguration(id, { ...conf, wordPattern: nameInSql });
    // Without a postfix, tokens get the theme's colours for all languages.
    monaco.languages.setMonarchTokensProvider(id, { ...language, tokenPostfix: "" });
}

/** The editor knows the language at once. Its colours are there when the promise resolves. */
export function startLanguage(id: LanguageId): Promise<void> {
    const started = languages.get(id) ?? start(id);
    languages.set(id, started);
    started.catch(() => languages.delete(id));
    return started;
}
