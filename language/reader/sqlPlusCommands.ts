/** The commands of SQL*Plus and its successor. Each has a bar after its shortest form. */
const commands = `acc|ept alias a|ppend archive attr|ibute bre|ak bti|tle cd c|hange cl|ear col|umn comp|ute conn|ect copy ctas ddl def|ine desc|ribe disc|onnect
ed|it exec|ute exit get help history ho|st info l|ist load oerr oradebug passw|ord pau|se pri|nt pro|mpt quit recover rem|ark repf|ooter reph|eader
r|un sav|e script set sho|w shutdown spo|ol sqlformat sta|rt startup store timi|ng tti|tle undef|ine var|iable whenever xquery`;

const names = new Map(
    commands.split(/\s/).flatMap((command) => {
        const [shortest, rest = ""] = command.split("|") as [string, string?];
        return Array.from({ length: rest.length + 1 }, (_, more) => [shortest + rest.slice(0, more), shortest + rest] as const);
    }),
);

const head = /[a-z]+(?![\w$#.(])|@@?|[!$]/iy;
/** These look like commands, but are statements. */
const statement = /set\s+(?:transaction|role|constraints?)\b/iy;

/** Returns the full name of the command at a position, and where its arguments may start. */
export function sqlPlusCommandAt(text: string, at: number): { name: string; nameEnd: number } | undefined {
    head.lastIndex = at;
    statement.lastIndex = at;
    const found = head.exec(text)?.[0].toLowerCase();
    const name = found && (/[a-z]/.test(found) ? names.get(found) : found);
    return name && !statement.test(text) ? { name, nameEnd: at + found.length } : undefined;
}
