import type { EngineId } from "../../language/engines.ts";

interface ReadOnlyLogin {
    /** What the mark alone can't do. */
    gap: string;
    /** Makes a login that may only read. The password is left empty, which the server refuses. */
    sql: string;
}

const bracketed = (name: string): string => `[${name.replaceAll("]", "]]")}]`;

/** For the engines that have no read-only sessions; the others refuse every change by themselves. */
export function readOnlyLogin(engine: EngineId, database: string | undefined): ReadOnlyLogin | undefined {
    switch (engine) {
        case "mssql":
            return {
                gap: "SQL Server has no read-only sessions: with this mark Pelquin itself changes nothing, but a script that you run still can. A login that may only read closes that gap.",
                sql: `CREATE LOGIN pelquin_reader WITH PASSWORD = N'';  -- choose one
GO
USE ${bracketed(database || "your database")};
CREATE USER pelquin_reader FOR LOGIN pelquin_reader;
ALTER ROLE db_datareader ADD MEMBER pelquin_reader;
GRANT VIEW DEFINITION, SHOWPLAN TO pelquin_reader;`,
            };
        case "oracle":
            return {
                gap: "Oracle has no read-only sessions: with this mark Pelquin itself changes nothing, but a script that you run still can. A user that may only read closes that gap.",
                sql: `CREATE USER pelquin_reader IDENTIFIED BY "";  -- choose a password
GRANT CREATE SESSION, READ ANY TABLE, SELECT_CATALOG_ROLE TO pelquin_reader;`,
            };
        default:
            return undefined;
    }
}
