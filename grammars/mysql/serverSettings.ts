/** The newest server version whose syntax is supported, written like all versions here: 80017 is 8.0.17. */
export const newestVersion = 80200;

const modesOfAnsi = ["ANSI_QUOTES", "IGNORE_SPACE", "PIPES_AS_CONCAT"];

/** Reads a list in the format of the server's variable `sql_mode`. */
export function readSqlModes(list: string): Set<string> {
    const modes = list
        .toUpperCase()
        .split(",")
        .map((mode) => mode.trim());
    return new Set(modes.includes("ANSI") ? [...modes, ...modesOfAnsi] : modes);
}
