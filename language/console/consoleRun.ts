import type { EngineId } from "../engines.ts";
import { quotedName } from "../sqlNames.ts";
import { piecesOf, ScriptReader, serverText, type Command, type Piece, type Span, type Variable } from "../reader/index.ts";
import { goesOnByDefault, meaningOf } from "./meanings.ts";

/** What of a script's run only the user or the disk knows. */
export interface ScriptSurroundings {
    /** Values for variables that have none, by their names; nothing when the user gives up. One without an answer stays as it is written. */
    ask(variables: AskedVariable[]): Promise<ReadonlyMap<string, string> | undefined>;
    /** The text of a script that another calls, and where it lies. A path that isn't whole is seen from `from`, a script's file. */
    read(path: string, from: string | undefined): Promise<{ text: string; path: string }>;
    /** Values from earlier runs of the same script. They are changed as the script says. */
    variables: Map<string, string>;
}

export interface AskedVariable {
    name: string;
    /** What the script itself asks. */
    prompt?: string;
    /** What looks like a variable there may belong to the SQL, and then stays without a value. */
    mayBeText: boolean;
    /** For a password: nobody sees what is typed. */
    isSecret?: boolean;
}

/** One step of a run: a statement for the server, or a message in its place. */
export interface RunStep {
    /** Where in the script it stands; for a statement of another script, where that is called. */
    span: Span;
    text: string;
    /** Where a place in `text` stands in the script. */
    offsetOf: (place: number) => number;
    times: number;
    rows?: string;
    /** In place of a text: the session goes on in another database. */
    database?: string;
    /** Whether the run goes on when this fails. */
    goesOn: boolean;
    message?: { severity: "info" | "warning" | "error"; text: string };
}

/** Scripts that call one another in a circle end here. */
const mostDepth = 20;

/** An ended walk: the user gave up, or a command says so. */
class Stopped extends Error {}

interface Place {
    text: string;
    path?: string;
    depth: number;
    /** Where the calling command stands in the script that is run. */
    calledAt?: Span;
}

const unquoted = (text: string): string => {
    const [, quote = "", own] = /^(['"])(.*)\1$/s.exec(text.trim()) ?? [];
    return own?.replaceAll(quote + quote, quote) ?? text.trim();
};

/** Whether a script for SQL Server is more than a part of one batch, or asks for variables. */
const needsReading = (text: string): boolean =>
    text.includes("$(")
    || piecesOf(text, "mssql").some(
        (piece, at) => at > 0 || piece.kind === "command" || piece.endedBy !== undefined || piece.commands !== undefined,
    );

/** The database that a command connects to, "" for the one that it is in. Nothing where it names a user or a server, too. */
function databaseIn(given: string): string | undefined {
    const [database = "-", ...others] = (given.match(/"(?:[^"]|"")*"|'(?:[^']|'')*'|\S+/g) ?? [])
        .map(unquoted)
        .filter((part) => !part.startsWith("-reuse-previous="));
    const [, named, only] = /^(\w+)\s*=\s*(.*)$/s.exec(database) ?? [];
    if (others.some((other) => other !== "-") || database.includes("://") || (named && (named !== "dbname" || /\s\w+\s*=/.test(only!)))) {
        return undefined;
    }
    return named ? unquoted(only!) : database === "-" ? "" : database;
}

class Walk {
    public readonly steps: RunStep[] = [];
    public readonly missing = new Map<string, AskedVariable>();
    readonly #engine: EngineId;
    readonly #surroundings: ScriptSurroundings;
    readonly #variables: Map<string, string>;
    readonly #asked: ReadonlyMap<string, string | undefined>;
    readonly #path: string | undefined;
    #goesOn: boolean;
    /** What begins a variable since a called script has chosen that; a SET DEFINE of the calling one counts again. */
    #variableMark: string | undefined;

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
        this.#goesOn = goesOnByDefault[engine];
    }

    public get variables(): ReadonlyMap<string, string> {
        return this.#variables;
    }

    /** Those of psql differ by the case of their letters. */
    #key(name: string): string {
        return this.#engine === "pgsql" ? name : name.toLowerCase();
    }

    #need(variable: AskedVariable): string | undefined {
        const key = this.#key(variable.name);
        if (!this.#asked.has(key)) {
            this.missing.set(key, this.missing.get(key) ?? variable);
        }
        return this.#asked.get(key);
    }

    readonly #valueOf = ({ name, form, isKept, isInString }: Variable): string | undefined => {
        const key = this.#key(name);
        const value =
            this.#variables.get(key)
            ?? (form === "existence"
                ? undefined
                : this.#need({ name, mayBeText: isInString || (this.#engine === "pgsql" && form === "plain") }));
        if (isKept && value !== undefined) {
            this.#variables.set(key, value);
        }
        return value;
    };

    #add(place: Place, piece: Piece, step: Partial<RunStep>): void {
        const span = place.calledAt ?? { start: piece.start, end: piece.end };
        this.steps.push({ span, text: "", offsetOf: () => span.start, times: 1, goesOn: this.#goesOn, ...step });
    }

    #tell(place: Place, piece: Piece, severity: "info" | "warning" | "error", text: string): void {
        this.#add(place, piece, { message: { severity, text }, goesOn: severity !== "error" });
    }

    /** Takes from commands in front of the pieces that run what they define. */
    public define(place: Place, commands: readonly Command[]): void {
        for (const command of commands) {
            const meaning = meaningOf(this.#engine, command);
            if (meaning === "define" || meaning === "undefine") {
                this.#setVariable(command, serverText(place.text, this.#engine, command, this.#valueOf).text);
            } else if (meaning === "onError") {
                this.#chooseOnError(command);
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
            const included = new Map<Command, string>();
            for (const command of piece.commands ?? []) {
                if (meaningOf(this.#engine, command) === "include") {
                    included.set(command, (await this.#read(place, command)).text);
                } else {
                    await this.#obey(place, command);
                }
            }
            const insteadOf = (command: Command): string => included.get(command) ?? "";
            if ([...included.values()].some(needsReading)) {
                const batches = `${serverText(place.text, this.#engine, piece, undefined, insteadOf).text}\nGO ${piece.times}`;
                const calledAt = place.calledAt ?? { start: piece.start, end: piece.end };
                await this.run({ ...place, text: batches, depth: place.depth + 1, calledAt }, piecesOf(batches, this.#engine));
                continue;
            }
            const { text, offsetOf } = serverText(place.text, this.#engine, piece, this.#valueOf, insteadOf);
            this.#add(place, piece, {
                text,
                times: piece.times,
                rows: piece.rows && place.text.slice(piece.rows.start, piece.rows.end),
                ...(!place.calledAt && { offsetOf }),
            });
        }
    }

    #refuse(place: Place, command: Command): never {
        this.#tell(
            place,
            command,
            "error",
            `"${command.name}" can't be done here, and what follows may rely on it. The run ended in front of it.`,
        );
        throw new Stopped();
    }

    /** The path that a command names. In SQL*Plus values for &1, &2 and so on may stand behind it, and ".sql" may be missing. */
    #pathIn(given: string): string {
        if (this.#engine !== "oracle") {
            return unquoted(given);
        }
        const [path = "", ...values] = (given.match(/"[^"]*"|'[^']*'|\S+/g) ?? []).map(unquoted);
        values.forEach((value, at) => this.#variables.set(String(at + 1), value));
        return /\.[^/\\]*$/.test(path) ? path : `${path}.sql`;
    }

    async #read(place: Place, command: Command): Promise<Place> {
        const path = this.#pathIn(serverText(place.text, this.#engine, command, this.#valueOf).text);
        if (this.missing.size > 0) {
            return { text: "", depth: 0 };
        }
        if (place.depth === mostDepth) {
            this.#tell(place, command, "error", `Scripts that call one another may do so ${mostDepth} deep; "${path}" is beyond.`);
            throw new Stopped();
        }
        // These take the path from the script that they stand in, the others from the one that was started.
        const isRelative = ["@@", "\\ir", "\\include_relative"].includes(command.name);
        try {
            const file = await this.#surroundings.read(path, isRelative ? place.path : this.#path);
            return { ...file, depth: place.depth + 1, calledAt: place.calledAt ?? { start: command.start, end: command.end } };
        } catch (error) {
            this.#tell(place, command, "error", (error as Error).message);
            throw new Stopped();
        }
    }

    #setVariable(command: Command, given: string): void {
        const [, name = "", value] = /^([\w#$]+)\s*=?\s*(.*)$/s.exec(given) ?? [];
        if (meaningOf(this.#engine, command) === "undefine") {
            given.split(/\s+/).forEach((gone) => this.#variables.delete(this.#key(gone)));
        } else if (name === "ON_ERROR_STOP") {
            this.#goesOn = /^(?:off|0|false|no)$/i.test(value ?? "");
        } else if (name !== "" && (value !== "" || this.#engine === "pgsql")) {
            this.#variables.set(this.#key(name), unquoted(value ?? ""));
        }
    }

    /** WHENEVER OSERROR is about files, which no statement here needs. */
    #chooseOnError({ arguments: given }: Command): void {
        if (!/^oserror\b/i.test(given)) {
            this.#goesOn = /\b(?:continue|ignore|off)\b/i.test(given);
        }
    }

    async #obey(place: Place, command: Command): Promise<void> {
        const given = (): string => serverText(place.text, this.#engine, command, this.#valueOf).text;
        switch (meaningOf(this.#engine, command)) {
            case "include": {
                const called = await this.#read(place, command);
                const reader = new ScriptReader(called.text, this.#engine, { variableMark: command.variableMark });
                this.#variableMark = undefined;
                await this.run(called, reader.pieces);
                this.#variableMark ??= reader.variableMark;
                break;
            }
            case "define":
            case "undefine": {
                const value = given();
                if (this.#engine === "pgsql" && /^AUTOCOMMIT\s+(?:off|0|false|no)$/i.test(value)) {
                    const text =
                        "Here each statement is committed at once, unless BEGIN stands in front of it. The run ended in front of this command.";
                    this.#tell(place, command, "error", text);
                    throw new Stopped();
                }
                this.#setVariable(command, value);
                break;
            }
            case "ask": {
                // ACCEPT x [type] [DEFAULT value] PROMPT 'text'; \prompt 'text' x
                const quoted = (this.#engine === "pgsql" ? /(['"])(.*?)\1/ : /\bprompt\s+(['"])(.*?)\1/i).exec(command.arguments)?.[2];
                const name = (this.#engine === "pgsql" ? /([\w]+)\s*$/ : /^([\w#$]+)/).exec(command.arguments)?.[1];
                const isSecret = this.#engine === "oracle" && /\bhide\b/i.test(command.arguments.replaceAll(/(['"]).*?\1/g, ""));
                const value =
                    name && this.#need({ name, mayBeText: false, ...(quoted && { prompt: quoted }), ...(isSecret && { isSecret }) });
                const [, usual = ""] = (this.#engine === "oracle" && /\bdefault\s+('[^']*'|"[^"]*"|\S+)/i.exec(command.arguments)) || [];
                if (name && value !== undefined) {
                    this.#variables.set(this.#key(name), value || unquoted(usual));
                }
                break;
            }
            case "execute": {
                const [before, behind] = command.name === "execute" ? ["BEGIN ", "; END;"] : [`${command.name} `, ""];
                this.#add(place, command, {
                    text: before + given() + behind,
                    offsetOf: (at) => Math.max(command.argumentsStart, Math.min(command.end, command.argumentsStart + at - before.length)),
                });
                break;
            }
            case "connect": {
                const database = databaseIn(given());
                if (database === undefined) {
                    this.#refuse(place, command);
                }
                if (database !== "" && this.missing.size === 0) {
                    this.#add(
                        place,
                        command,
                        this.#engine === "pgsql" ? { database } : { text: `use ${quotedName(this.#engine, database)}` },
                    );
                }
                break;
            }
            case "again":
                this.#tell(place, command, "warning", `"${command.name}" would run the statement above once more, and was left out.`);
                break;
            case "say":
                this.#tell(place, command, "info", this.#engine === "oracle" ? given() : unquoted(given()));
                break;
            case "onError":
                this.#chooseOnError(command);
                break;
            case "stop":
                throw new Stopped();
            case "nothing":
                if (command.name === "set" && /^(?:def(?:ine)?|scan)\b/i.test(command.arguments)) {
                    this.#variableMark = undefined;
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
 * What comes of a script, or of some of its pieces, when it runs: its console's commands are obeyed, its variables filled in.
 * Nothing when the user wouldn't give them values.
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
    for (;;) {
        const walk = new Walk(engine, path, surroundings, asked);
        const place: Place = { text, path, depth: 0 };
        walk.define(place, before);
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
        const answers = await surroundings.ask([...walk.missing.values()]);
        if (!answers) {
            return undefined;
        }
        walk.missing.forEach(({ name }, key) => asked.set(key, answers.get(name)));
    }
}
