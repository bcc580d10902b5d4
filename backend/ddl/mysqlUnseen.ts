import type { AskRows } from "../catalogQuery.ts";

/** The grants that show a login the names of these objects. Without them, the catalog seems to have none. */
const shownBy: Record<string, RegExp> = {
    triggers: /\bTRIGGER\b/,
    events: /\bEVENT\b/,
    routines: /ROUTINE|\bEXECUTE\b|\bSELECT\b.* ON \*\.\*/,
};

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

/** Returns a sentence if the login can't see all objects of the current database. */
export async function mysqlUnseen(ask: AskRows): Promise<string[]> {
    const [[database] = []] = await ask({ text: "select database()" });
    // Some servers that speak this protocol have no grants.
    const rows = await ask({ text: "show grants" }).catch(() => [["GRANT ALL PRIVILEGES ON *.* TO "]]);
    const grants = rows.map((row) => String(row[0]));
    const own = grants.filter((grant) => includes(grant, String(database)));
    const hidden = Object.keys(shownBy).filter((kind) => !own.some((grant) => /^GRANT ALL\b/.test(grant) || shownBy[kind]!.test(grant)));
    return hidden.length === 0
        ? []
        : [
              `Your login isn't allowed to see ${new Intl.ListFormat("en", { type: "disjunction" }).format(hidden)}. If the database has any, they are left out.`,
          ];
}
