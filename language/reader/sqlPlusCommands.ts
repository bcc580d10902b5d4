/** The commands of SQL*Plus and its successor. Each has a bar after its shortest form. */
const commands = `acc|ept alias apex a|ppend archive attr|ibute awr bre|ak bridge bti|tle cd c|hange cl|ear cloudstorage col|umn comp|ute conn|ect copy cs
ctas datapump ddl def|ine del desc|ribe disc|onnect dp ed|it exec|ute exit find format get help history ho|st i|nput info|rmation lb liquibase l|ist load modeler net oerr
oradebug passw|ord pau|se pri|nt project pro|mpt quit recover rem|ark repeat repf|ooter reph|eader rest r|un sav|e script set sho|w shutdown spo|ol
sqlformat sshtunnel sta|rt startup store tables timi|ng tnsping tti|tle undef|ine vault var|iable version whenever xquery`;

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
