/**
 * What a dialect's scripts are made of, as far as colours and folding ask: `npm run grammars` compiles it for the
 * incremental parsing library. Each text is a script without errors, also one that is half written. Every construct
 * may therefore end where something comes that it can't hold.
 */
export interface Grammar {
    lexer: LexerOptions;
    /**
     * Words by the token that they are; `function` only with a parenthesis right behind. A word that the rules name in capitals
     * need not be listed. With a circumflex, as in `^select`, the rules name a word that opens its line.
     */
    words: { keyword: string; function: string; [token: string]: string };
    rules: Record<string, string>;
}

interface LexerOptions {
    /** Characters that begin a quoted name. */
    nameQuotes: string;
    /** Characters that begin a text, besides the apostrophe. */
    stringQuotes: string;
    /** What a name may begin with besides letters and the underscore. */
    nameStarts: string;
    /** What it may hold besides letters, digits, the underscore and the dollar sign. */
    nameParts: string;
    variableSigns: string;
    nestedComments?: true;
    hashComments?: true;
    /** Lines that begin with REM are comments. */
    remarks?: true;
    /** Amounts like $5.50. */
    money?: true;
    dashesNeedBlank?: true;
    /** Backslashes in texts. */
    escapes?: true;
    /** Texts like q'[it's]'. */
    qQuotes?: true;
    /** Code between dollar signs, as in AS $$ ... $$. */
    bodies?: true;
}
