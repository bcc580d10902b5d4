import { nameInSql, quotedName } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { openExactSession } from "../exactSession.ts";
import { StatementError } from "../sessions/backendSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import { sideOf, type Side } from "./cloners/cloner.ts";
import type { NewDatabase } from "./cloneTypes.ts";
import { collationsOf, type ServerCollations } from "./mysqlCollations.ts";

/** In bytes. PostgreSQL silently truncates longer names. */
const longestName = 63;

const pgsqlFacts = `
    select (select rolsuper or rolcreatedb from pg_roles where rolname = current_user),
        exists (select from pg_database where datname = $1), (select json_agg(name) from pg_available_extensions)`;

/** Fails if it is already known that the database can't be created there. */
async function checkPgsqlServer({ ask }: Side, { server, name }: NewDatabase, extensions: readonly string[]): Promise<void> {
    const bytes = Buffer.byteLength(name);
    if (bytes > longestName) {
        throw new Error(`The name ${name} has ${bytes} bytes. PostgreSQL takes ${longestName}.`);
    }
    const [[mayMake, isTaken, known] = []] = await ask({ text: pgsqlFacts, parameters: [name] });
    if (isTaken === "true") {
        throw new Error(`A database named ${name} already exists. Choose another name.`);
    }
    if (mayMake !== "true") {
        const login = nameInSql("pgsql", server.connection.user ?? "postgres");
        throw new Error(`Your login isn't allowed to create databases there. This allows it: ALTER ROLE ${login} CREATEDB`);
    }
    const available = new Set(JSON.parse(String(known ?? "[]")) as string[]);
    const lacking = extensions.filter((extension) => !available.has(extension));
    if (lacking.length > 0) {
        throw new Error(`The server doesn't have the extension ${lacking.join(", ")}. Install it there first.`);
    }
}

const text = (value: string): string => textInSql("pgsql", value);

/** How a database sorts its texts. */
export interface PgsqlLocale {
    encoding: string;
    collate: string;
    ctype: string;
    /** "i" for ICU, "b" for the server's own provider. */
    provider?: string | null;
    locale?: string | null;
}

/**
 * Creates a database with `make` and opens a session in it. If the login may create it but not open it, it is dropped again, since nobody
 * would know about it.
 */
export async function madeDatabase(
    copy: NewDatabase,
    make: (server: Side) => Promise<void>,
    open: typeof openEngineSession,
): Promise<Side> {
    const server = sideOf(await openEngineSession(copy.server, () => {}));
    try {
        await make(server);
        try {
            return sideOf(await open(inDatabase(copy.server, copy.name), () => {}));
        } catch (error) {
            await server.ask({ text: `drop database ${nameInSql(copy.server.connection.engine, copy.name)}` });
            throw error;
        }
    } finally {
        await server.session.close();
    }
}

/** The code for a locale that the server's system doesn't have. */
const isUnknownLocale = (error: unknown): boolean => error instanceof StatementError && error.code === "42809";

/** Creates an empty database and opens a session in it. `notes` says how it differs, as sentences. */
export async function makePgsqlDatabase(
    copy: NewDatabase,
    facts: PgsqlLocale,
    extensions: readonly string[],
): Promise<Side & { notes: string[] }> {
    const { encoding, collate, ctype, provider, locale } = facts;
    const own = { i: `icu icu_locale ${text(locale ?? "und")}`, b: `builtin builtin_locale ${text(locale ?? "C")}` }[provider ?? ""];
    const start = `create database ${nameInSql("pgsql", copy.name)} template template0 encoding ${text(encoding)}${own ? ` locale_provider ${own}` : ""}`;
    const notes: string[] = [];
    const side = await madeDatabase(
        copy,
        async (server) => {
            await checkPgsqlServer(server, copy, extensions);
            try {
                await server.ask({ text: `${start} lc_collate ${text(collate)} lc_ctype ${text(ctype)}` });
            } catch (error) {
                if (!isUnknownLocale(error)) {
                    throw error;
                }
                await server.ask({ text: start });
                notes.push(`The server doesn't have the locale ${collate}, so texts are sorted by the server's own locale.`);
            }
        },
        openExactSession,
    );
    return { ...side, notes };
}

/** The same for MySQL. The original's collations may have other names there. */
export async function makeMysqlDatabase(copy: NewDatabase, collation: string): Promise<Side & ServerCollations> {
    let collations: ServerCollations | undefined;
    const side = await madeDatabase(
        copy,
        async ({ ask }) => {
            collations = await collationsOf(ask);
            const own = nameInSql("mysql", collations.withOwn(collation));
            await ask({ text: `create database ${quotedName("mysql", copy.name)} collate ${own}` });
        },
        openExactSession,
    );
    return { ...side, ...collations! };
}
