import type { EngineId } from "../engines.ts";
import { quotedName } from "../sqlNames.ts";
import { quotedText } from "../sqlTexts.ts";
import {
    piecesOf,
    ScriptReader,
    serverText,
    variablesIn,
    wordsIn,
    type Command,
    type Piece,
    type ServerText,
    type Span,
    type Statement,
    type Variable,
} from "../reader/index.ts";
import { meaningOf } from "./meanings.ts";
import { isOff, psqlWords, runsProgram, transactionPart } from "./psqlWords.ts";

/** Everything outside a script that its run needs: the user's answers, other files, and the session's state. */
export interface ScriptSurroundings {
    /**
     * Asks for variables without a value and returns the answers by name, or undefined if the user cancels. A variable without an answer
     * stays in the text as it is.
     */
    ask(variables: AskedVariable[]): Promise<ReadonlyMap<string, string> | undefined>;
    /** Returns the text and the path of a called script. A relative path starts at `from`, the path of the calling script. */
    read(path: string, from: string | undefined): Promise<{ text: string; path: string }>;
    /** The values from earlier runs of the same script. The run updates them. */
    variables: Map<string, string>;
    /** Whether the session has an open transaction. */
    isInTransaction?: boolean;
}

export interface AskedVariable {
    name: string;
    /** The question in the script itself. */
    prompt?: string;
    /** Whether this may be part of the SQL instead of a variable. It then stays without a value. */
    mayBeText: boolean;
    /** Whether the input is hidden, as for a password. */
    isSecret?: boolean;
}

/** One step of a run: a statement for the server, or a message instead. */
export interface RunStep {
    /** The place in the script. A statement of a called script has the place of the call. */
    span: Span;
    text: string;
    /** Converts a place in `text` to a place in the script. */
    offsetOf: (place: number) => number;
    times: number;
    rows?: string;
    /** The session continues in this database. The step then has no text. */
    database?: string;
    /** Whether the run continues if this step fails. */
    goesOn: boolean;
    /** Whether everything that isn't committed is rolled back if this step fails. */
    rollsBack: boolean;
    message?: { severity: "info" | "warning" | "error"; text: string };
}

/** Ends scripts that call each other in a circle. */
const mostDepth = 20;

/** Ends the run, because the user cancelled or a command asked for it. */
class Stopped extends Error {}

/** Ends a called script. The calling script continues. */
class Returned extends Error {}

/** Whether the command that leaves the console only ends the script that contains it. */
const returnsToCaller: Record<EngineId, boolean> = { mssql: false, oracle: false, pgsql: true, mysql: true, sqlite: true };

interface Place {
    text: string;
    path?: string;
    depth: number;
    /** Converts a part of the text to its place in the started script. In a called script, that is the place of the call. */
    spanOf: (stretch: Span) => Span;
}

const startIn = ({ spanOf }: Place, at: number): number => spanOf({ start: at, end: at }).start;

const unquoted = (text: string): string => {
    const [, quote = "", own] = /^(['"])(.*)\1$/s.exec(text.trim()) ?? [];
    return own?.replaceAll(quote + quote, quote) ?? text.trim();
};

/** Whether a file contains more than a part of the batch into which SQLCMD inserts it. */
const needsReading = (text: string): boolean => /\$\(|(?:^|\*\/)[^\S\n]*(?:go(?!\w)|:|!!)/im.test(text);

/** These commands write results to a file, which isn't done here. */
const writesFile = /^(?:spool|\\o|\\out|\\gx?|:out|tee|pager)$/;

/** Whether a script may contain commands about variables. Splitting a long script without any would take a second for nothing. */
const mayDefine = /\\[a-z]|^[^\S\n]*(?:@|:|def|undef|acc|col|sta|set\s.*\besc)/im;

/** SQL*Plus adds an ending to names without one. */
const withEnding = (path: string, ending: string): string => (/\.[^/\\]*$/.test(path) ? path : path + ending);

/** Returns the file in a command's arguments. There may be a program or psql's options before it: `| cat > a.sql`, `(format=csv) a.sql`. */
function fileIn({ name, arguments: given }: Command, engine: EngineId): string {
    const [first = ""] = /^(?:"[^"]*"|'[^']*'|\S+)/.exec(given.replace(/^(?:.*>|\(.*?\))\s*/, "")) ?? [];
    return engine === "oracle" ? withEnding(unquoted(first), name === "spool" ? ".lst" : ".sql") : unquoted(first);
}

interface Question extends AskedVariable {
    /** The meaning of an empty answer. */
    usual: string;
}

/** Returns the question of `ACCEPT x [type] [DEFAULT value] [PROMPT 'text'] [HIDE]` or `\prompt 'text' x`. */
function questionOf(engine: EngineId, { arguments: given }: Command): Question | undefined {
    const isOracle = engine === "oracle";
    const asking = isOracle ? /\bprompt\s+(['"])(.*?)\1/i : /(['"])(.*?)\1/;
    const name = (isOracle ? /^([\w#$]+)/ : /(\w+)\s*$/).exec(given)?.[1];
    const prompt = asking.exec(given)?.[2];
    const options = isOracle ? given.replace(asking, "") : "";
    const usual = unquoted(/\bdefault\s+('[^']*'|"[^"]*"|\S+)/i.exec(options)?.[1] ?? "");
    const isSecret = /\bhide\b/i.test(options.replaceAll(/(['"]).*?\1/g, ""));
    return name === undefined ? undefined : { name, usual, mayBeText: false, ...(prompt && { prompt }), ...(isSecret && { isSecret }) };
}

/**
 * Returns the database that a command connects to, or "" for the current one. Returns undefined if the command also names a user or a
 * server.
 */
function databaseIn(given: string): string | undefined {
    const [database = "-", ...others] = psqlWords(given)
        .map(unquoted)
        .filter((part) => !part.startsWith("-reuse-previous="));
    const [, named, only] = /^(\w+)\s*=\s*(.*)$/s.exec(database) ?? [];
    if (others.some((other) => other !== "-") || database.includes("://") || (named && (named !== "dbname" || /\s\w+\s*=/.test(only!)))) {
        return undefined;
    }
    return named ? unquoted(only!) : database === "-" ? "" : database;
}

/** Prints the errors of a program: "errors package body hr.pay". Without errors, it prints nothing. */
function errorsOf(given: string): string {
    const [, kind = "", owner = "", name = ""] = /^\S+\s+(.*?)\s*(?:("[^"]+"|[\w$#]+)\.)?("[^"]+"|[\w$#]+)$/s.exec(given.trim()) ?? [];
    const [type, schema, own] = [kind, owner, name].map((part) =>
        quotedText("oracle", part.startsWith('"') ? part.slice(1, -1) : part.toUpperCase().replaceAll(/\s+/g, " ")),
    );
    return `BEGIN
    FOR e IN (SELECT line, position, text FROM all_errors WHERE type = ${type} AND name = ${own}
        AND owner = NVL(${schema}, SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA')) ORDER BY sequence) LOOP
        DBMS_OUTPUT.PUT_LINE('Line ' || e.line || ', column ' || e.position || ': ' || e.text);
    END LOOP;
END;`;
}

class Walk {
    public readonly steps: RunStep[] = [];
    /** By name. `key` distinguishes repeated questions about the same variable. */
    public readonly missing = new Map<string, { asked: AskedVariable; key: string }>();
    readonly #engine: EngineId;
    readonly #surroundings: ScriptSurroundings;
    readonly #variables: Map<string, string>;
    readonly #asked: ReadonlyMap<string, string | undefined>;
    readonly #path: string | undefined;
    #goesOn = false;
    #rollsBack = false;
    /** The character that marks variables, if a called script has changed it. A SET DEFINE in the calling script resets this. */
    #variableMark: string | undefined;
    /** The character that makes a variable's mark plain text in SQL*Plus. */
    #escape = "";
    /** Whether psql begins transactions by itself, because AUTOCOMMIT is off. */
    #begins = false;
    #isInTransaction: boolean;
    /** The questions of commands before the pieces that run. */
    readonly #questions = new Map<string, Question>();
    /** The variables that these commands have defined. */
    readonly #defined = new Set<string>();
    /** How many \if are open before the pieces that run. It isn't known which of their branches ran, so the user is asked for variables. */
    #openBranches = 0;
    /** The called scripts whose definitions are being applied. */
    readonly #callers = new Set<string>();
    /** How often commands have asked for each variable. */
    readonly #timesAsked = new Map<string, number>();
    /** Why a file isn't written before the run. */
    readonly #unwritten = new Map<string, string>();
    /** How often each variable was removed. After that, its earlier answer no longer counts. */
    readonly #timesRemoved = new Map<string, number>();

    public constructor(
        engine: EngineId,
        path: string | undefined,
        surroundings: ScriptSurroundings,
        asked: ReadonlyMap<string, string | undefined>,
    ) {
        this.#path = path;
        this.#engine = engine;
        this.#surroundings = surroundings;
        this.#variables = new Map(surroundings.variables);
        this.#asked = asked;
        this.#isInTransaction = surroundings.isInTransaction ?? false;
    }

    public get variables(): ReadonlyMap<string, string> {
        return this.#variables;
    }

    /** Only psql distinguishes upper and lower case in variable names. */
    #key(name: string): string {
        return this.#engine === "pgsql" ? name : name.toLowerCase();
    }

    #need(asked: AskedVariable, time = 0): string | undefined {
        const name = this.#key(asked.name);
        const key = `${name} ${time}`;
        // Another question about the same variable waits for the next round.
        if (!this.#asked.has(key) && !this.missing.has(name)) {
            this.missing.set(name, { asked, key });
        }
        return this.#asked.get(key);
    }

    readonly #valueOf = ({ name, form, isKept, isInString, isInWord }: Variable): string | undefined => {
        const key = this.#key(name);
        const { usual = "", ...question } = this.#questions.get(key) ?? {
            name,
            mayBeText: isInString || (this.#engine === "pgsql" && form === "plain"),
        };
        const known = this.#variables.get(key);
        const value = known ?? (form === "existence" || isInWord ? undefined : this.#need(question, -(this.#timesRemoved.get(key) ?? 0)));
        if (isKept && value !== undefined) {
            this.#variables.set(key, value);
        }
        return value || (value === undefined ? undefined : usual);
    };

    /** Returns a piece with its variables filled in. */
    #filled(place: Place, piece: Piece, insteadOf?: (command: Command) => string): ServerText {
        const mark = this.#escape + piece.variableMark;
        if (this.#escape === "" || piece.variableMark === "") {
            return serverText(place.text, this.#engine, piece, this.#valueOf, insteadOf);
        }
        const isEscaped = ({ start }: Variable): boolean => place.text.charAt(start - 1) === this.#escape;
        const valueOf = (variable: Variable): string | undefined => (isEscaped(variable) ? undefined : this.#valueOf(variable));
        const { text, offsetOf } = serverText(place.text, this.#engine, piece, valueOf, insteadOf);
        const parts = text.split(mark);
        return {
            text: parts.join(piece.variableMark),
            offsetOf(at) {
                let escapes = 0;
                for (let end = parts[0]!.length; end < at && escapes < parts.length - 1; end += 1 + parts[escapes]!.length) {
                    escapes++;
                }
                return offsetOf(at + escapes);
            },
        };
    }

    /** Returns a command's arguments with their variables filled in. */
    #given(place: Place, command: Command): string {
        return this.#filled(place, command).text;
    }

    #add(place: Place, piece: Piece, step: Partial<RunStep>): void {
        const span = place.spanOf(piece);
        const onError = { goesOn: this.#goesOn, rollsBack: this.#rollsBack && step.message === undefined };
        this.steps.push({ span, text: "", offsetOf: () => span.start, times: 1, ...onError, ...step });
    }

    #tell(place: Place, piece: Piece, severity: "info" | "warning" | "error", text: string): void {
        this.#add(place, piece, { message: { severity, text }, goesOn: severity !== "error" });
    }

    /** Applies the definitions in commands before the pieces that run. */
    public async define(place: Place, commands: readonly Command[]): Promise<void> {
        for (const command of commands) {
            const meaning = meaningOf(this.#engine, command);
            if (meaning === "include") {
                await this.#defineCalled(place, command);
            } else if (meaning === "define" || meaning === "undefine") {
                const [name = ""] = /^[^\s=]+/.exec(command.arguments) ?? [];
                this.#setVariable(place, command);
                this.#defined.add(this.#key(name));
                if (this.#openBranches > 0) {
                    this.#remove(name);
                }
            } else if (meaning === "onError") {
                this.#chooseOnError(command);
            } else if (meaning === "ask") {
                this.#askLater(command);
            } else if (command.name === "\\if" || command.name === "\\endif") {
                this.#openBranches += command.name === "\\if" ? 1 : -1;
            } else if (command.name === "\\gset") {
                this.#removeQueried(place, command);
            } else if (command.name === "set") {
                this.#chooseEscape(command);
            }
        }
        // Someone who runs a script step by step keeps the steps that have worked.
        this.#rollsBack = false;
    }

    /** Keeps a command's question for the first use of its variable. The answer would have replaced an earlier definition. */
    #askLater(command: Command): void {
        const question = questionOf(this.#engine, command);
        if (question) {
            const key = this.#key(question.name);
            this.#questions.set(key, question);
            if (this.#defined.has(key)) {
                this.#remove(key);
            }
        }
    }

    /** Applies the definitions of a called script. Without its name or its file, the user is asked for the variables. */
    async #defineCalled(place: Place, command: Command): Promise<void> {
        if (variablesIn(place.text, this.#engine, command).some(({ name }) => !this.#variables.has(this.#key(name)))) {
            return;
        }
        const file = await this.#open(place, command, this.#pathIn(this.#given(place, command))).catch(() => undefined);
        if (file && mayDefine.test(file.text) && !this.#callers.has(file.path)) {
            this.#callers.add(file.path);
            const reader = new ScriptReader(file.text, this.#engine, { variableMark: command.variableMark });
            await this.define({ ...place, ...file }, reader.commandsBefore(file.text.length));
            this.#callers.delete(file.path);
        }
    }

    /** Removes the variables that psql sets from the columns of a query. */
    #removeQueried({ text }: Place, { start, end, arguments: prefix }: Command): void {
        const query = text
            .slice(start, end)
            .toLowerCase()
            .replaceAll(/:\W?\w+/g, "");
        const words = new Set(query.match(/\w+/g));
        const hasAllColumns = /(?:select\s+|[.,]\s*)\*/.test(query);
        for (const name of [...this.#variables.keys()].filter((key) => key.startsWith(prefix))) {
            if (hasAllColumns || words.has(name.slice(prefix.length).toLowerCase())) {
                this.#remove(name);
            }
        }
    }

    public async run(place: Place, pieces: readonly Piece[]): Promise<void> {
        for (const own of pieces) {
            const piece = this.#variableMark === undefined ? own : { ...own, variableMark: this.#variableMark };
            if (piece.kind === "command") {
                await this.#obey(place, piece);
                continue;
            }
            if (piece.endedBy && meaningOf(this.#engine, piece.endedBy) === undefined) {
                this.#refuse(place, piece.endedBy);
            }
            if (piece.endedBy) {
                this.#leaveOut(piece.endedBy);
            }
            const included = new Map<Command, string>();
            let isLast = false;
            for (const command of piece.commands ?? []) {
                if (command.name === ":r") {
                    included.set(command, (await this.#read(place, command)).text.trimEnd());
                } else if (command.name === ":exit" && command.arguments.startsWith("(")) {
                    included.set(command, command.arguments.replaceAll(/^\(|\)$/g, ""));
                    isLast = true;
                } else {
                    await this.#obey(place, command);
                }
            }
            const insteadOf = (command: Command): string => included.get(command) ?? "";
            if ([...included.values()].some(needsReading)) {
                await this.#runTogether(place, piece, insteadOf);
            } else {
                this.#send(place, piece, insteadOf);
            }
            if (isLast) {
                throw new Stopped();
            }
        }
    }

    /** Reads a batch again, together with the files that it includes. */
    async #runTogether(place: Place, piece: Statement, insteadOf: (command: Command) => string): Promise<void> {
        const own = serverText(place.text, this.#engine, { ...piece, variableMark: "" }, undefined, insteadOf);
        const text = `${own.text}\nGO ${piece.times}`;
        const spanOf = ({ start, end }: Span): Span => {
            const last = own.offsetOf(end);
            return place.spanOf({
                start: own.offsetOf(start),
                end: piece.commands?.find((command) => command.start === last)?.end ?? last,
            });
        };
        await this.#runCalled({ ...place, text, depth: place.depth + 1, spanOf }, piecesOf(text, this.#engine));
    }

    async #runCalled(place: Place, pieces: readonly Piece[]): Promise<void> {
        try {
            await this.run(place, pieces);
        } catch (error) {
            if (!(error instanceof Returned)) {
                throw error;
            }
        }
    }

    #send(place: Place, piece: Statement, insteadOf: (command: Command) => string): void {
        const { text, offsetOf } = this.#filled(place, piece, insteadOf);
        if (text.trim() === "") {
            return;
        }
        if (this.#engine === "pgsql") {
            const [, copied] = /^copy\b[^]*\bto\s+'([^']+)'/i.exec(text) ?? [];
            if (copied !== undefined) {
                this.#unwritten.set(copied, "Called scripts are read before the run begins");
            }
            const part = transactionPart(text);
            if (part === "within" && this.#begins && !this.#isInTransaction) {
                this.#add(place, piece, { text: "BEGIN" });
            }
            this.#isInTransaction = part === "begins" || (part === "within" && (this.#begins || this.#isInTransaction));
        } else if (this.#engine === "mssql") {
            const [, setting] = /^\s*set\s+xact_abort\s+(on|off)\b/i.exec(text) ?? [];
            if (setting !== undefined) {
                // After some errors, the server itself doesn't do it. If the script goes on, its next batches need the transaction.
                this.#rollsBack = setting.toLowerCase() === "on" && !this.#goesOn && !this.#isInTransaction;
            }
        }
        this.#add(place, piece, {
            text,
            times: piece.times,
            rows: piece.rows && place.text.slice(piece.rows.start, piece.rows.end),
            offsetOf: (at) => startIn(place, offsetOf(at)),
        });
    }

    #refuse(place: Place, command: Command): never {
        const what = command.name === "set" ? `set ${command.arguments}` : command.name;
        this.#tell(
            place,
            command,
            "error",
            `"${what}" can't be run here, and the following statements may depend on it. The run stopped before it.`,
        );
        throw new Stopped();
    }

    #leaveOut(command: Command): void {
        if (writesFile.test(command.name)) {
            this.#unwritten.set(fileIn(command, this.#engine), `"${command.name}" was left out`);
        }
    }

    /** Returns the path in a command. In SQL*Plus, it may be followed by values for &1, &2 and so on, and ".sql" is optional. */
    #pathIn(given: string): string {
        if (this.#engine !== "oracle") {
            return this.#engine === "pgsql" ? psqlWords(given).join(" ") : unquoted(given);
        }
        const [path = "", ...values] = (given.match(/"[^"]*"|'[^']*'|\S+/g) ?? []).map(unquoted);
        values.forEach((value, at) => this.#variables.set(String(at + 1), value));
        return withEnding(path, ".sql");
    }

    #open(place: Place, { name }: Command, path: string): Promise<{ text: string; path: string }> {
        // These paths are relative to the script that contains them, all others to the script that was started.
        const isRelative = ["@@", "\\ir", "\\include_relative"].includes(name);
        return this.#surroundings.read(path, isRelative ? place.path : this.#path);
    }

    async #read(place: Place, command: Command): Promise<Place> {
        const path = this.#pathIn(this.#given(place, command));
        if (this.missing.size > 0) {
            return { text: "", depth: 0, spanOf: () => command };
        }
        if (place.depth === mostDepth) {
            this.#tell(
                place,
                command,
                "error",
                `Scripts can call one another ${mostDepth} levels deep, and "${path}" is beyond that limit.`,
            );
            throw new Stopped();
        }
        const why = this.#unwritten.get(fileIn(command, this.#engine));
        if (why !== undefined) {
            this.#tell(place, command, "error", `${why}, so "${path}" is missing or has old contents. The run stopped before it.`);
            throw new Stopped();
        }
        try {
            const file = await this.#open(place, command, path);
            const span = place.spanOf(command);
            return { ...file, depth: place.depth + 1, spanOf: () => span };
        } catch (error) {
            this.#tell(place, command, "error", (error as Error).message);
            throw new Stopped();
        }
    }

    #remove(name: string): void {
        const key = this.#key(name);
        this.#variables.delete(key);
        this.#timesRemoved.set(key, 1 + (this.#timesRemoved.get(key) ?? 0));
    }

    #setVariable(place: Place, command: Command): void {
        const given = this.#given(place, command);
        const isGone = meaningOf(this.#engine, command) === "undefine";
        if (this.#engine === "pgsql") {
            const [name = "", ...values] = psqlWords(given);
            this.#setForPsql(name, isGone || runsProgram(command.arguments) ? undefined : values.join(""));
        } else if (isGone) {
            const [, names = given] = /\bnew_v\w*\s+(\S+)/i.exec(given) ?? [];
            names.split(/\s+/).forEach((name) => this.#remove(name));
        } else if (this.#engine === "mssql") {
            const [, name = "", value = ""] = /^(\S+)\s*(.*)$/s.exec(given) ?? [];
            if (value === "") {
                this.#remove(name);
            } else {
                // Single quotes are part of the value.
                this.#variables.set(this.#key(name), value.startsWith('"') ? unquoted(value) : value);
            }
        } else {
            const [, name, value] = /^([\w#$]+)\s*=?\s*(.+)$/s.exec(given) ?? [];
            if (name && value) {
                this.#variables.set(this.#key(name), unquoted(value));
            }
        }
    }

    #setForPsql(name: string, value: string | undefined): void {
        if (name === "ON_ERROR_STOP") {
            this.#goesOn = isOff(value);
        } else if (name === "AUTOCOMMIT") {
            this.#begins = isOff(value);
        } else if (value === undefined) {
            this.#remove(name);
        } else if (name !== "") {
            this.#variables.set(name, value);
        }
    }

    #chooseEscape({ arguments: given }: Command): void {
        const [, escape] = /(?:^|\s)esc(?:ape)?\s+(\S+)/i.exec(given) ?? [];
        if (escape !== undefined) {
            this.#escape = { on: "\\", off: "" }[escape.toLowerCase()] ?? unquoted(escape);
        }
    }

    /** WHENEVER OSERROR is about files, which no statement here needs. */
    #chooseOnError({ arguments: given }: Command): void {
        if (!/^oserror\b/i.test(given)) {
            this.#goesOn = /\b(?:continue|ignore|off)\b|^(?:no|0)$/i.test(given);
            // SQLite's shell ends, and the transaction with it.
            this.#rollsBack = /\brollback\b/i.test(given) || (this.#engine === "sqlite" && !this.#goesOn && !this.#isInTransaction);
        }
    }

    #said(given: string): string {
        return this.#engine === "oracle" ? given : this.#engine === "pgsql" ? psqlWords(given).join(" ") : unquoted(given);
    }

    async #obey(place: Place, command: Command): Promise<void> {
        const given = (): string => this.#given(place, command);
        this.#leaveOut(command);
        switch (meaningOf(this.#engine, command)) {
            case "include": {
                const called = await this.#read(place, command);
                const reader = new ScriptReader(called.text, this.#engine, { variableMark: command.variableMark });
                this.#variableMark = undefined;
                await this.#runCalled(called, reader.pieces);
                this.#variableMark ??= reader.variableMark;
                break;
            }
            case "define":
            case "undefine":
                if (this.#engine === "pgsql" && runsProgram(command.arguments)) {
                    this.#refuse(place, command);
                }
                this.#setVariable(place, command);
                break;
            case "ask": {
                const question = questionOf(this.#engine, command);
                if (question) {
                    const { usual, ...asked } = question;
                    const key = this.#key(asked.name);
                    const time = 1 + (this.#timesAsked.get(key) ?? 0);
                    this.#timesAsked.set(key, time);
                    const value = this.#need(asked, time);
                    if (value !== undefined) {
                        this.#variables.set(key, value || usual);
                    }
                }
                break;
            }
            case "execute": {
                const [before, behind] = command.name === "execute" ? ["BEGIN ", "; END;"] : [`${command.name} `, ""];
                const own = given();
                if (command.name === "show") {
                    this.#add(place, command, { text: errorsOf(own) });
                    break;
                }
                // A comment at the end would hide the rest.
                const end = wordsIn(own, this.#engine).findLast(({ key }) => key !== ";")?.end;
                this.#add(place, command, {
                    text: before + own.slice(0, end) + behind,
                    offsetOf: (at) =>
                        startIn(
                            place,
                            Math.max(command.argumentsStart, Math.min(command.end, command.argumentsStart + at - before.length)),
                        ),
                });
                break;
            }
            case "connect": {
                const database = databaseIn(given());
                // Connecting again to the same database would roll back the open transaction.
                if (database === undefined || (database === "" && this.#isInTransaction)) {
                    this.#refuse(place, command);
                }
                if (database !== "" && this.missing.size === 0) {
                    this.#isInTransaction = false;
                    this.#add(
                        place,
                        command,
                        // The following statements must never run in the old database.
                        this.#engine === "pgsql" ? { database, goesOn: false } : { text: `use ${quotedName(this.#engine, database)}` },
                    );
                }
                break;
            }
            case "again":
                this.#tell(place, command, "warning", `"${command.name}" would run the statement above again, and was skipped.`);
                break;
            case "say":
                this.#tell(place, command, "info", this.#said(given()));
                break;
            case "onError":
                this.#chooseOnError(command);
                break;
            case "stop": {
                const [end] = (this.#engine === "oracle" && /\b(?:commit|rollback)\b/i.exec(command.arguments)) || [];
                if (end) {
                    this.#add(place, command, { text: end.toUpperCase() });
                }
                // With an exit code (".exit 1"), SQLite's console always ends.
                throw place.depth > 0 && returnsToCaller[this.#engine] && !/^[1-9]/.test(command.arguments)
                    ? new Returned()
                    : new Stopped();
            }
            case "pause": {
                const next =
                    place.depth === 0
                        ? "The script pauses here. To go on, select the rest and run it."
                        : `"${place.path}" pauses here. To go on, run the rest of that script, and then the rest of this one.`;
                this.#tell(place, command, "warning", `${given()}\n${next}`.trim());
                throw new Stopped();
            }
            case "nothing":
                if (command.name === "set") {
                    this.#chooseEscape(command);
                    if (/(?:^|\s)(?:def(?:ine)?|scan)\s/i.test(command.arguments)) {
                        this.#variableMark = undefined;
                    }
                }
                break;
            case "skipped":
                this.#tell(place, command, "warning", `"${command.name}" shows nothing here and was left out.`);
                break;
            default:
                this.#refuse(place, command);
        }
    }
}

/**
 * Returns the steps of a script, or of some of its pieces. Console commands are carried out and variables filled in. Returns undefined if
 * the user cancels a question.
 */
export async function planRun(
    {
        text,
        engine,
        path,
        pieces = piecesOf(text, engine),
        before = [],
    }: { text: string; engine: EngineId; path?: string; pieces?: readonly Piece[]; before?: readonly Command[] },
    surroundings: ScriptSurroundings,
): Promise<RunStep[] | undefined> {
    const asked = new Map<string, string | undefined>();
    const usesVariables = before.length > 0 && pieces.some((piece) => variablesIn(text, engine, piece).length > 0);
    for (;;) {
        const walk = new Walk(engine, path, surroundings, asked);
        const place: Place = { text, path, depth: 0, spanOf: ({ start, end }) => ({ start, end }) };
        await walk.define(place, usesVariables ? before : before.filter((command) => meaningOf(engine, command) !== "include"));
        try {
            await walk.run(place, pieces);
        } catch (error) {
            if (!(error instanceof Stopped)) {
                throw error;
            }
        }
        if (walk.missing.size === 0) {
            surroundings.variables.clear();
            walk.variables.forEach((value, name) => surroundings.variables.set(name, value));
            return walk.steps;
        }
        const answers = await surroundings.ask([...walk.missing.values()].map((missing) => missing.asked));
        if (!answers) {
            return undefined;
        }
        walk.missing.forEach((missing) => asked.set(missing.key, answers.get(missing.asked.name)));
    }
}
