import type { AskRows } from "../catalogQuery.ts";
import type { ObjectKind } from "../metaInfo/schemaModel.ts";

/** The grants that show a login all names of these objects. Without them, the catalog seems to have fewer, or none. */
const shownBy: readonly { words: string; kinds: readonly ObjectKind[]; grant: RegExp }[] = [
    {
        words: "tables",
        kinds: ["table", "view", "sequence"],
        grant: /\b(?:SELECT|INSERT|UPDATE|DELETE|REFERENCES|INDEX|TRIGGER|DROP|SHOW VIEW)\b/,
    },
    { words: "triggers", kinds: ["trigger"], grant: /\bTRIGGER\b/ },
    { words: "events", kinds: ["event"], grant: /\bEVENT\b/ },
    { words: "routines", kinds: ["function", "procedure"], grant: /ROUTINE|\bEXECUTE\b|\bSELECT\b.* ON \*\.\*/ },
];

/** Whether a grant's scope, such as *.* or `shop\_%`.*, includes the database. */
function includes(grant: string, database: string): boolean {
    const [, scope] = / ON (\*|`(?:[^`]|``)*`)\.\* TO /.exec(grant) ?? [];
    if (scope === undefined || scope === "*") {
        return scope !== undefined;
    }
    const pattern = scope
        .slice(1, -1)
        .replaceAll("``", "`")
        .replaceAll(/\\?[^]/g, (sign) =>
            sign === "%"
                ? "[^]*"
                : sign === "_"
                  ? "[^]"
                  : `\\u${sign
                        .charCodeAt(sign.length - 1)
                        .toString(16)
                        .padStart(4, "0")}`,
        );
    return new RegExp(`^${pattern}$`, "i").test(database);
}

async function hiddenParts(ask: AskRows): Promise<typeof shownBy> {
    const [[database] = []] = await ask({ text: "select database()" });
    // Some servers that speak this protocol have no grants.
    const rows = await ask({ text: "show grants" }).catch(() => [["GRANT ALL PRIVILEGES ON *.* TO "]]);
    const own = rows.map((row) => String(row[0])).filter((grant) => includes(grant, String(database)));
    return shownBy.filter((part) => !own.some((grant) => /^GRANT ALL\b/.test(grant) || part.grant.test(grant)));
}

export const mysqlUnseenKinds = async (ask: AskRows): Promise<readonly ObjectKind[]> =>
    (await hiddenParts(ask)).flatMap(({ kinds }) => kinds);

/** Returns a sentence if the login can't see all objects of the current database. */
export async function mysqlUnseen(ask: AskRows): Promise<string[]> {
    const hidden = await hiddenParts(ask);
    const words = new Intl.ListFormat("en", { type: "disjunction" }).format(hidden.map((part) => part.words));
    return hidden.length === 0 ? [] : [`Your login isn't allowed to see all ${words}. If there are others, they are left out.`];
}
