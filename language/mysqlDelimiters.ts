const literals = /'[^'\\]*(?:(?:\\[^]|'')[^'\\]*)*'|"[^"\\]*(?:(?:\\[^]|"")[^"\\]*)*"|`[^`]*`|--(?=\s).*|#.*|\/\*(?!!)[^]*?\*\//;
const command = /^[^\S\n]*delimiter[^\S\n]+(\S+).*/;
const literalOrCommand = new RegExp(`${literals.source}|${command.source}`, "gim");

/**
 * A script may choose what ends its statements, so that routines can hold semicolons: `DELIMITER //`. No server ever sees
 * such a command. Here it becomes blanks and its mark a semicolon; all the rest keeps its place.
 */
export function withoutDelimiters(text: string): string {
    if (!new RegExp(command, "im").test(text)) {
        return text;
    }
    let result = "";
    let mark = ";";
    const take = (code: string): void => {
        result += code.replaceAll(mark, ";".padEnd(mark.length));
    };
    for (const { 0: found, 1: chosen, index } of text.matchAll(literalOrCommand)) {
        take(text.slice(result.length, index));
        result += chosen === undefined ? found : " ".repeat(found.length);
        mark = chosen ?? mark;
    }
    take(text.slice(result.length));
    return result;
}
