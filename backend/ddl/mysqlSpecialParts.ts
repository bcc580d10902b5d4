/** What only the text of a table tells, as the server writes it: the rest of the model has all else. */
export interface SpecialParts {
    /** The whole clause, empty for a table in one piece. */
    partitions: string;
    /** Periods, and what is kept of former rows; each with the column or key that it's about. */
    rules: string[];
}

const rule =
    /^ *(`(?:[^`]|``)+`) .*\b(WITHOUT SYSTEM VERSIONING|AS ROW START|AS ROW END)\b|(\bPERIOD FOR .*?),?$|(.*\bWITHOUT OVERLAPS\b.*?),?$/;

export function specialParts(definition = ""): SpecialParts {
    // No name, text or expression of the columns has a line of its own.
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
