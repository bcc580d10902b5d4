import { statSync } from "node:fs";
import type { EngineId } from "../../language/engines.ts";
import { askSession } from "../metaInfo/askSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import type { NewDatabase } from "./cloneTypes.ts";

/** MySQL has no id for a database, only its name. */
export const isKnownByNameOnly = (engine: EngineId): boolean => engine === "mysql";

const identityQueries: Partial<Record<EngineId, string>> = {
    pgsql: "select oid from pg_database where datname = $1",
    mssql: "SELECT CONVERT(nvarchar(40), create_date, 126) FROM sys.databases WHERE name = @p1",
    mysql: "select schema_name from information_schema.schemata where schema_name = ?",
};

/** Distinguishes a database from a later one with the same name. Returns undefined if the database doesn't exist. */
export async function databaseIdentity({ server, name }: Pick<NewDatabase, "server" | "name">): Promise<string | undefined> {
    const { engine } = server.connection;
    if (engine === "sqlite") {
        const file = statSync(name, { throwIfNoEntry: false });
        return file && `${file.ino} ${file.birthtimeMs}`;
    }
    const session = await openEngineSession(server, () => {});
    try {
        const [[identity] = []] = await askSession(session)({ text: identityQueries[engine]!, parameters: [name] });
        return identity === undefined ? undefined : String(identity);
    } finally {
        await session.close();
    }
}
