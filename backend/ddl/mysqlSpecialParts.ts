/** The parts of a table that only its text shows, as the server writes them. Everything else is in the schema model. */
export interface SpecialParts {
    /** The complete clause; empty for a table without partitions. */
    partitions: string;
    /** Period definitions and system versioning, each with the column or key that it applies to. */
    rules: string[];
}

const rule =
    /^ *(`(?:[^`]|``)+`) .*\b(WITHOUT SYSTEM VERSIONING|AS ROW START|AS ROW END)\b|(\bPERIOD FOR .*?),?$|^(.*\bWITHOUT OVERLAPS\b.*?),?$/;

export function specialParts(definition = ""): SpecialParts {
    // No name, text or expression in the definition of a column contains such a line.
    const end = definition.indexOf("\n) ");
    const [inside, behind] = end < 0 ? ["", definition] : [definition.slice(0, end), definition.slice(end)];
    const at = behind.search(/\s(?:\/\*!\d+ )?PARTITION BY /);
    const settings = at < 0 ? behind : behind.slice(0, at);
    const partitions =
        at < 0
            ? ""
            : behind
                  .slice(at)
                  .replaceAll(/\/\*!\d+|\*\//g, "")
                  .trim();
    const rules = inside.split("\n").flatMap((line) => {
        const [, ...found] = rule.exec(line) ?? [];
        return found.some(Boolean) ? [found.filter(Boolean).join(" ").trim()] : [];
    });
    const keepsVersions = /\bWITH SYSTEM VERSIONING\b/.test(settings.replaceAll(/'(?:[^'\\]|\\.|'')*'/gs, ""));
    return { partitions, rules: keepsVersions ? [...rules, "WITH SYSTEM VERSIONING"] : rules };
}
