import type { EngineId } from "../engines.ts";
import { sqlPlusCommandAt } from "./sqlPlusCommands.ts";

/** A command's name and end. Usually that is the end of its line. */
export interface CommandHead {
    name: string;
    nameEnd: number;
    end?: number;
}

/** Finds a console command at a position where a statement could start, too. */
export type CommandAt = (text: string, at: number) => CommandHead | undefined;

const named =
    (pattern: RegExp): CommandAt =>
    (text, at) => {
        pattern.lastIndex = at;
        const [name] = pattern.exec(text) ?? [];
        return name === undefined ? undefined : { name: name.toLowerCase(), nameEnd: at + name.length };
    };

const psqlName = /\\(?:[a-z_]+\+?|[^\sa-z])/iy;
/** Another command may follow on the same line, but not inside quotes. */
const psqlArguments = /(?:'(?:[^'\\\n]|\\.)*'|"[^"\n]*"|`[^`\n]*`|[^\\\n])*/y;

const psqlCommandAt: CommandAt = (text, at) => {
    psqlName.lastIndex = at;
    const [name] = psqlName.exec(text) ?? [];
    if (name === undefined) {
        return undefined;
    }
    const nameEnd = at + name.length;
    // Two backslashes only separate a command from the SQL after it.
    if (name === "\\\\") {
        return { name, nameEnd, end: nameEnd };
    }
    // In `SELECT 1 \; SELECT 2`, the server gets both statements together, with the semicolon.
    if (name === "\\;") {
        return { name, nameEnd: at + 1, end: at + 1 };
    }
    psqlArguments.lastIndex = nameEnd;
    const takesLine = name === "\\copy" || name === "\\!";
    return { name, nameEnd, ...(!takesLine && { end: nameEnd + psqlArguments.exec(text)![0].length }) };
};

const mysqlWordAt = named(
    /(?:delimiter|source|system|tee|pager|prompt|connect|charset|resetconnection)(?![\w.]|[^\S\n]*[=(])|(?:notee|nopager|warnings|nowarning|status|rehash|quit|exit|clear|ego|go|help|edit|print)(?=[^\S\n]*;?[^\S\n]*(?:\n|$))/iy,
);

/** Commands that extend to the end of the line, by the letter after the backslash. All others end right after their letter. */
const mysqlLines: Record<string, string> = {
    d: "delimiter",
    ".": "source",
    "!": "system",
    u: "use",
    P: "pager",
    T: "tee",
    R: "prompt",
    C: "charset",
    q: "quit",
};

const mysqlCommandAt: CommandAt = (text, at) => {
    if (text.charAt(at) !== "\\") {
        return mysqlWordAt(text, at);
    }
    // `\N` is the null of older servers.
    if (text.startsWith("\\N", at)) {
        return undefined;
    }
    const nameEnd = at + 2;
    const name = mysqlLines[text.charAt(at + 1)];
    return name ? { name, nameEnd } : { name: text.slice(at, nameEnd), nameEnd, end: nameEnd };
};

/** A comment over several lines, up to a line with just a #. */
const documentation = /doc(?:ument)?(?=\s)(?:[^]*?\n[^\S\n]*#[^\S\n]*(?=\n|$)|[^]*)/iy;

const documentationAt: CommandAt = (text, at) => {
    documentation.lastIndex = at;
    const [found] = documentation.exec(text) ?? [];
    return found === undefined ? undefined : { name: "remark", nameEnd: at + "doc".length, end: at + found.length };
};

const slashAt = named(/\/(?=[^\S\n]*(?:\n|$))/y);

export const commandFinders: Record<EngineId, CommandAt> = {
    mssql: named(/:(?:r|setvar|connect|on|out|error|perftrace|list|listvar|reset|quit|exit|xml|help|ed|serverlist)\b|:?!!/iy),
    oracle: (text, at) => slashAt(text, at) ?? documentationAt(text, at) ?? sqlPlusCommandAt(text, at),
    pgsql: psqlCommandAt,
    mysql: mysqlCommandAt,
    sqlite: named(/\.[a-z]+|(?:\/|go)(?=[^\S\n]*(?:\n|$))/iy),
};
