/**
 * The grammar of a dialect for colours and folding. `npm run grammars` compiles it for the incremental parsing library. Every text has to
 * be a script without errors, even one that is half written, so every construct may end where something comes that it can't contain.
 */
export interface Grammar {
    lexer: LexerOptions;
    /**
     * Words by their token; `function` only with a parenthesis directly after it. Words that the rules name in capitals need not be listed.
     * With a circumflex, as in `^select`, the rules name a word that begins its line.
     */
    words: { keyword: string; function: string; [token: string]: string };
    rules: Record<string, string>;
}

interface LexerOptions {
    /** Characters that begin a quoted name. */
    nameQuotes: string;
    /** Characters that begin a string, besides the apostrophe. */
    stringQuotes: string;
    /** Characters that can begin a name, besides letters and the underscore. */
    nameStarts: string;
    /** Characters that a name can contain, besides letters, digits, the underscore and the dollar sign. */
    nameParts: string;
    variableSigns: string;
    nestedComments?: true;
    hashComments?: true;
    /** Lines that begin with REM are comments. */
    remarks?: true;
    /** Amounts like $5.50. */
    money?: true;
    dashesNeedBlank?: true;
    /** Whether a backslash escapes the next character of a string. */
    escapes?: true;
    /** Strings like q'[it's]'. */
    qQuotes?: true;
    /** Code between dollar signs, as in AS $$ ... $$. */
    bodies?: true;
}
