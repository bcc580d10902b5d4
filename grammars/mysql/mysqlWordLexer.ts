/*
 * Settles whether a word counts as a keyword, a function or a plain name. `knows` answers from the
 * server's version and a fixed list, while the methods that begin with `do` change the type of the
 * token being read, most of them after a look at the characters behind it. The methods that
 * compare `serverVersion` are conditions. All answers come from the two public settings, the
 * current type and the input, so the same text can give other tokens under other settings.
 */
import { ScriptLexer } from "../common/scriptLexer.ts";
import { MySQLLexer } from "./generated/MySQLLexer.ts";
import { newestVersion } from "./serverSettings.ts";

/** Keywords that came with version 8. They were ordinary names before. */
const wordsOfVersion8 = new Set([
    "CUBE_SYMBOL",
    "CUME_DIST_SYMBOL",
    "DENSE_RANK_SYMBOL",
    "EMPTY_SYMBOL",
    "EXCEPT_SYMBOL",
    "FIRST_VALUE_SYMBOL",
    "GROUPING_SYMBOL",
    "GROUPS_SYMBOL",
    "JSON_TABLE_SYMBOL",
    "LAG_SYMBOL",
    "LAST_VALUE_SYMBOL",
    "LEAD_SYMBOL",
    "NTH_VALUE_SYMBOL",
    "NTILE_SYMBOL",
    "OF_SYMBOL",
    "OVER_SYMBOL",
    "PERCENT_RANK_SYMBOL",
    "RANK_SYMBOL",
    "RECURSIVE_SYMBOL",
    "ROW_NUMBER_SYMBOL",
    "SYSTEM_SYMBOL",
    "WINDOW_SYMBOL",
]);

/** Decides which words are keywords. That depends on the server's version, and for many functions on a bracket after them. */
export abstract class MySQLWordLexer extends ScriptLexer {
    /** Set before the first token is read, as the modes are. */
    public serverVersion = newestVersion;
    /**
     * Modes are looked up in upper case, the form in which `readSqlModes` returns them.
     */
    public sqlModes: ReadonlySet<string> = new Set();

    /**
     * The list matters only below 80000: with 50700 a type in it gives false, and with 80000 or
     * more every type gives true. A type without a symbolic name can't be in the list, so it
     * counts as known.
     */
    protected knows(type: number): boolean {
        return this.serverVersion >= 80000 || !wordsOfVersion8.has(MySQLLexer.symbolicNames[type] ?? "");
    }

    /** Without a bracket, the names of these functions can be used for columns and tables. */
    private takeFunction(type = this.type): void {
        // Only looks ahead and consumes nothing, so spaces and the bracket are still read as usual
        // after this token.
        const input = this.inputStream;
        let distance = 1;
        // At the end of the input `LA` returns -1, for which `String.fromCodePoint` would throw.
        // Raised to 0 it becomes a character that isn't white space, so the loop ends. With
        // IGNORE_SPACE, `COUNT (` moves the distance from 1 to 2, where the bracket is; without
        // that mode the loop never runs, and the space makes the word an identifier.
        while (this.sqlModes.has("IGNORE_SPACE") && /\s/.test(String.fromCodePoint(Math.max(input.LA(distance), 0)))) {
            distance += 1;
        }
        this.type = input.LA(distance) === "(".charCodeAt(0) ? type : MySQLLexer.IDENTIFIER;
    }

    /**
     * Without an argument, `takeFunction` leaves the token's present type in place if a bracket
     * follows. The same holds for the methods down to the alternative names.
     */
    public doAdddate(): void {
        this.takeFunction();
    }
    public doBitAnd(): void {
        this.takeFunction();
    }
    public doBitOr(): void {
        this.takeFunction();
    }
    public doBitXor(): void {
        this.takeFunction();
    }
    public doCast(): void {
        this.takeFunction();
    }
    public doCount(): void {
        this.takeFunction();
    }
    public doCurdate(): void {
        this.takeFunction();
    }
    public doCurtime(): void {
        this.takeFunction();
    }
    public doDateAdd(): void {
        this.takeFunction();
    }
    public doDateSub(): void {
        this.takeFunction();
    }
    public doExtract(): void {
        this.takeFunction();
    }
    public doGroupConcat(): void {
        this.takeFunction();
    }
    public doMax(): void {
        this.takeFunction();
    }
    public doMin(): void {
        this.takeFunction();
    }
    public doNow(): void {
        this.takeFunction();
    }
    public doPosition(): void {
        this.takeFunction();
    }
    public doStddevSamp(): void {
        this.takeFunction();
    }
    public doStd(): void {
        this.takeFunction();
    }
    public doSubdate(): void {
        this.takeFunction();
    }
    public doSubstring(): void {
        this.takeFunction();
    }
    public doSum(): void {
        this.takeFunction();
    }
    public doSysdate(): void {
        this.takeFunction();
    }
    public doTrim(): void {
        this.takeFunction();
    }
    public doVariance(): void {
        this.takeFunction();
    }
    public doVarSamp(): void {
        this.takeFunction();
    }

    // Alternative names of functions.
    public doMid(): void {
        // With a bracket the token gets the type of the function's main name, so the grammar needs
        // no separate case for this spelling. Without one it becomes an identifier, like the
        // others.
        this.takeFunction(MySQLLexer.SUBSTRING_SYMBOL);
    }
    public doSessionUser(): void {
        this.takeFunction(MySQLLexer.USER_SYMBOL);
    }
    /**
     * In MySQL this is the same function as `STD`. The deviation of a sample is a different
     * calculation, which is why `doStddevSamp` keeps its own type.
     */
    public doStddev(): void {
        this.takeFunction(MySQLLexer.STD_SYMBOL);
    }
    public doStddevPop(): void {
        this.takeFunction(MySQLLexer.STD_SYMBOL);
    }
    public doSubstr(): void {
        this.takeFunction(MySQLLexer.SUBSTRING_SYMBOL);
    }
    public doSystemUser(): void {
        this.takeFunction(MySQLLexer.USER_SYMBOL);
    }
    /**
     * The variance of a population is what `VARIANCE` calculates, whereas `doVarSamp` stands for
     * another result and keeps its type.
     */
    public doVarPop(): void {
        this.takeFunction(MySQLLexer.VARIANCE_SYMBOL);
    }

    // These two need no bracket.
    public doCurrentDate(): void {
        // Set without a look at the next character, so this word is a keyword even where a name is
        // meant, unless it is quoted.
        this.type = MySQLLexer.CURDATE_SYMBOL;
    }
    public doCurrentTime(): void {
        this.type = MySQLLexer.CURTIME_SYMBOL;
    }

    /**
     * Has the same limit as `isServerVersionGe80018`, so a change to one of them doesn't reach the
     * other.
     */
    public isMasterCompressionAlgorithm(): boolean {
        return this.serverVersion >= 80018;
    }
    public isServerVersionGe80011(): boolean {
        return this.serverVersion >= 80011;
    }
    public isServerVersionGe80013(): boolean {
        return this.serverVersion >= 80013;
    }
    public isServerVersionGe80014(): boolean {
        return this.serverVersion >= 80014;
    }
    public isServerVersionGe80016(): boolean {
        return this.serverVersion >= 80016;
    }
    public isServerVersionGe80017(): boolean {
        return this.serverVersion >= 80017;
    }
    public isServerVersionGe80018(): boolean {
        return this.serverVersion >= 80018;
    }
    public isServerVersionGe80021(): boolean {
        return this.serverVersion >= 80021;
    }
    public isServerVersionGe80022(): boolean {
        return this.serverVersion >= 80022;
    }
    public isServerVersionGe80023(): boolean {
        return this.serverVersion >= 80023;
    }
    public isServerVersionGe80024(): boolean {
        return this.serverVersion >= 80024;
    }
    /**
     * The exact opposite of `isServerVersionGe80014`: 80013 fulfils only this one, and 80014 only
     * the other.
     */
    public isServerVersionLt80014(): boolean {
        return this.serverVersion < 80014;
    }
    public isServerVersionLt80024(): boolean {
        return this.serverVersion < 80024;
    }
    public isServerVersionLt80031(): boolean {
        return this.serverVersion < 80031;
    }
}
