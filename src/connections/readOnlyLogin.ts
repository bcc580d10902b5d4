import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { engines, type EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";

/** Single databases in Azure have no USE, and only `master` can create logins there. */
const isAzureDatabase = /^[^.]+\.database\.(?:windows|\w*cloudapi)\.\w+$/i;

/** Returns statements that create a read-only login. The password is left empty, which the server refuses. */
export function readOnlyLogin({ engine, database, host = "" }: Pick<SavedConnection, "engine" | "database" | "host">): string | undefined {
    switch (engine) {
        case "mssql":
            return `${
                isAzureDatabase.test(host)
                    ? `-- in the database itself, not in master
CREATE USER pelquin_reader WITH PASSWORD = N'';  -- choose one`
                    : `CREATE LOGIN pelquin_reader WITH PASSWORD = N'';  -- choose one
GO
USE ${quotedName("mssql", database || "your database")};
CREATE USER pelquin_reader FOR LOGIN pelquin_reader;`
            }
ALTER ROLE db_datareader ADD MEMBER pelquin_reader;
GRANT VIEW DEFINITION, SHOWPLAN TO pelquin_reader;`;
        case "oracle":
            return `CREATE USER pelquin_reader IDENTIFIED BY "";  -- choose a password
GRANT CREATE SESSION, READ ANY TABLE, SELECT_CATALOG_ROLE TO pelquin_reader;`;
        case "pgsql":
            return `CREATE ROLE pelquin_reader LOGIN PASSWORD '';  -- choose one
-- For each schema that it may read. The role pg_read_all_data would also read the passwords of other logins.
GRANT USAGE ON SCHEMA public TO pelquin_reader;
GRANT SELECT ON ALL TABLES IN SCHEMA public TO pelquin_reader;
ALTER DEFAULT PRIVILEGES IN SCHEMA public GRANT SELECT ON TABLES TO pelquin_reader;`;
        case "mysql":
            // MySQL would accept an empty password and let anyone in, so even the quotes are left out.
            return `CREATE USER pelquin_reader IDENTIFIED BY ;  -- choose a password, in quotes
GRANT SELECT, SHOW VIEW ON ${quotedName("mysql", database || "your database")}.* TO pelquin_reader;`;
        case "sqlite":
            return undefined;
    }
}

const noReadOnlySessions = (engine: EngineId, what: string): string =>
    `${engines[engine].name} has no read-only sessions: Pelquin itself won't change anything, but your scripts still can. A read-only ${what} prevents that.`;

/** What "Read only" can't prevent by itself. Engines that aren't listed refuse all changes in read-only sessions. */
export const whyNotEnough: Partial<Record<EngineId, string>> = {
    mssql: noReadOnlySessions("mssql", "login"),
    oracle: noReadOnlySessions("oracle", "user"),
};
