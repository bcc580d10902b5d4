import { scriptLanguages, type LanguageId, type ScriptLanguage } from "./languages.ts";
import { monaco } from "./monaco.ts";

/** So that a double click takes a variable with its at sign and a temporary table with its number sign. */
const nameInSql = /[\p{L}\p{N}_@#$]+/u;

const languages = new Map<LanguageId, Promise<void>>();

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
export function startLanguage(id: LanguageId): Promise<void> {
    const started = languages.get(id) ?? start(id);
    languages.set(id, started);
    started.catch(() => languages.delete(id));
    return started;
}
