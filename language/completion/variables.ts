import type { EngineId } from "../engines.ts";
import type { Word } from "../reader/index.ts";
import { QueryNames, type Column } from "./queryNames.ts";

/** In T-SQL, a list of declarations ends where another statement starts. */
const verb = /^(?:SELECT|SET|INSERT|UPDATE|DELETE|MERGE|EXEC|EXECUTE|IF|WHILE|PRINT|RETURN|BEGIN|WITH|OPEN|FETCH|;)$/;
const routine = /^(?:PROC|PROCEDURE|FUNCTION|CURSOR)$/;
const mode = /^(?:IN|OUT|INOUT|NOCOPY|VARIADIC)$/;
/** An END with one of these words doesn't end a block. */
const otherEnd = /^(?:CASE|FOR|IF|LOOP|REPEAT|WHILE)$/;
/** In a compound trigger, `AFTER EACH ROW IS` begins a section with its own variables. */
const isSection = /^(?:ROW|STATEMENT)$/;
/** The first words of declarations that aren't variables. */
const otherDeclaration =
    /^(?:TYPE|SUBTYPE|CURSOR|PROCEDURE|FUNCTION|PRAGMA|BEGIN|CONTINUE|EXIT|END|CONSTRUCTOR|FINAL|MAP|MEMBER|NOT|ORDER|OVERRIDING|STATIC)$/;

/** Reads the words before a cursor. */
class VariableScan {
    /** By block, the innermost last. The first one is the whole text. */
    private readonly blocks: { awaitsBegin: boolean; variables: Map<string, Column> }[] = [{ awaitsBegin: false, variables: new Map() }];
    /** The parameters of the routine that is being declared. */
    private readonly parameters = new Map<string, Column>();
    private readonly text: string;
    private readonly words: readonly Word[];
    private readonly names: QueryNames;

    public constructor(text: string, words: readonly Word[]) {
        this.text = text;
        this.words = words;
        this.names = new QueryNames(text, words);
    }

    /** A later variable hides an earlier one with the same name. */
    private add(at: number, type: number, variables = this.blocks.at(-1)!.variables): void {
        const word = this.words[at]!;
        const typeName = this.names.typeAt(type);
        if (typeName !== "") {
            variables.set(word.content, { name: this.text.slice(word.start, word.end), type: typeName });
        }
    }

    /** Variables of the innermost block hide others with the same name. */
    public found(): Column[] {
        return [...new Map(this.blocks.flatMap(({ variables }) => [...variables])).values()];
    }

    /** Reads `DECLARE @a int, @b AS bit`, and the parameters of a routine up to its AS. */
    public readTSql(): void {
        let isDeclaring = false;
        for (const [index, { key }] of this.words.entries()) {
            const before = this.words[index - 1]?.key ?? "";
            const beginsRoutine = routine.test(key) && /^(?:CREATE|ALTER)$/.test(before);
            if (key === "DECLARE" || beginsRoutine) {
                isDeclaring = true;
            } else if (verb.test(key) || (key === "AS" && !before.startsWith("@"))) {
                isDeclaring = false;
            } else if (key === "CURSOR" && isDeclaring && !before.startsWith("@")) {
                this.addCursor(index);
            } else if (isDeclaring && /^@[^@]/.test(key) && before !== "=" && !this.blocks[0]!.variables.has(key)) {
                this.add(index, this.words[index + 1]?.key === "AS" ? index + 2 : index + 1);
            }
        }
    }

    /** `DECLARE c INSENSITIVE CURSOR` */
    private addCursor(at: number): void {
        const { start, end, content } = this.words[/^(?:INSENSITIVE|SCROLL)$/.test(this.words[at - 1]!.key) ? at - 2 : at - 1]!;
        this.blocks.at(-1)!.variables.set(content, { name: this.text.slice(start, end), type: "CURSOR" });
    }

    /**
     * Reads `DECLARE a int; b text := 'x';`, and the parameters of a routine: `(a IN number, OUT b int)`. Variables end with their block.
     */
    public readBlocks(engine: EngineId): void {
        let isDeclaring = false;
        /** The depth of a routine's parameters, and whether a body follows. */
        let head: { depth: number; hasBody: boolean } | undefined;
        let cases = 0;
        /** For each open loop, whether it has a variable of its own. */
        const loops: boolean[] = [];
        let isFor = false;
        /** Whether the next word may be declared. */
        let isStart = false;
        let isPackage = false;
        for (const [index, { key, kind, depth }] of this.words.entries()) {
            const before = this.words[index - 1]?.key ?? "";
            const next = this.words[index + 1]?.key ?? "";
            if (key === "IN" && depth === 0 && this.words[index - 2]?.key === "FOR") {
                isFor = true;
                this.openBlock(false);
                const { start, end, content } = this.words[index - 1]!;
                this.blocks.at(-1)!.variables.set(content, { name: this.text.slice(start, end) });
            } else if (key === "LOOP" && before !== "END") {
                loops.push(isFor);
                isFor = false;
            } else if (key === "LOOP" && loops.pop()) {
                this.blocks.splice(Math.max(1, this.blocks.length - 1));
            }
            const mayDeclare = isStart && isDeclaring;
            isStart = key === ";" || key === "DECLARE";
            isPackage = key !== ";" && (isPackage || /^(?:BODY|PACKAGE)$/.test(key));
            if (key === "CURSOR" && mayDeclare && this.words[index + 1]) {
                this.addCursor(index + 2);
            }
            if (routine.test(key)) {
                head = { depth: depth + 1, hasBody: key !== "CURSOR" };
                this.parameters.clear();
            }
            // A query has aliases behind its AS, and a type its own definition.
            const isBody =
                engine === "oracle"
                && /^(?:IS|AS)$/.test(key)
                && depth === 0
                && (head !== undefined || isPackage || isSection.test(before));
            if (head?.depth === depth && kind !== "sign" && /^[(,]$/.test(before)) {
                this.addParameter(index);
            } else if (key === "DECLARE" || isBody || (key === "TRIGGER" && before === "COMPOUND")) {
                if (engine !== "mysql" && (key === "DECLARE" || head?.hasBody || isSection.test(before))) {
                    this.openBlock(true);
                }
                this.takeParameters();
                isDeclaring = true;
                isStart = head?.hasBody ?? true;
                isPackage = false;
                head = undefined;
            } else if (key === "BEGIN") {
                const block = this.blocks.at(-1)!;
                if (block.awaitsBegin) {
                    block.awaitsBegin = false;
                } else {
                    this.openBlock(false);
                }
                this.takeParameters();
                isDeclaring = false;
                head = undefined;
            } else if (key === "CASE" && before !== "END") {
                cases += 1;
            } else if (key === "END" && cases > 0) {
                cases -= 1;
            } else if (key === "END" && !otherEnd.test(next)) {
                this.blocks.splice(Math.max(1, this.blocks.length - 1));
            } else if (mayDeclare && kind !== "sign" && !otherDeclaration.test(key)) {
                this.addDeclared(index);
                // In MySQL, each declaration has its own DECLARE.
                isDeclaring = engine !== "mysql";
            }
        }
        this.takeParameters();
    }

    private openBlock(awaitsBegin: boolean): void {
        this.blocks.push({ awaitsBegin, variables: new Map() });
    }

    private takeParameters(): void {
        this.parameters.forEach((parameter, key) => this.blocks.at(-1)!.variables.set(key, parameter));
        this.parameters.clear();
    }

    private addParameter(first: number): void {
        let at = first;
        while (mode.test(this.words[at]!.key) && this.words[at + 1]?.kind === "word") {
            at++;
        }
        let type = at + 1;
        while (mode.test(this.words[type]?.key ?? "")) {
            type++;
        }
        this.add(at, type, this.parameters);
    }

    /** MySQL can declare several variables at once: `DECLARE a, b int`. */
    private addDeclared(first: number): void {
        let last = first;
        while (this.words[last + 1]?.key === "," && this.words[last + 2]) {
            last += 2;
        }
        const type = this.words[last + 1]?.key === "CONSTANT" ? last + 2 : last + 1;
        for (let at = first; at <= last; at += 2) {
            this.add(at, type);
        }
    }
}

/** Returns the declared variables and parameters with their types. */
export function variablesIn(text: string, engine: EngineId, words: readonly Word[]): Column[] {
    const scan = new VariableScan(text, words);
    if (engine === "mssql") {
        scan.readTSql();
    } else if (engine !== "sqlite") {
        scan.readBlocks(engine);
    }
    return scan.found();
}
