import { rmSync } from "node:fs";
import { nameInSql } from "../../language/sqlNames.ts";
import { askSession } from "../metaInfo/askSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import type { NewDatabase } from "./cloneTypes.ts";
import { databaseIdentity } from "./databaseIdentity.ts";

/** Who is still in there would keep it from going. */
const sendAway = "select pg_terminate_backend(pid) from pg_stat_activity where datname = $1";

export interface RemovalOrder extends NewDatabase {
    /** What `databaseIdentity` said when the clone made it. */
    identity?: string | undefined;
}

/**
 * Removes what a clone has made and not finished. Answers false, and changes nothing, when somebody has put another database in
 * its place.
 */
export async function removeDatabase({ server, name, identity }: RemovalOrder): Promise<boolean> {
    const { engine } = server.connection;
    const found = await databaseIdentity({ server, name });
    if (found === undefined) {
        return true;
    }
    if (identity !== undefined && found !== identity) {
        return false;
    }
    if (engine === "sqlite") {
        ["", "-journal", "-wal", "-shm"].forEach((ending) => rmSync(name + ending, { force: true }));
        return true;
    }
    const session = await openEngineSession(server, () => {});
    try {
        const ask = askSession(session);
        if (engine === "pgsql") {
            await ask({ text: sendAway, parameters: [name] });
        }
        if (engine === "mssql") {
            await ask({ text: `ALTER DATABASE ${nameInSql(engine, name)} SET SINGLE_USER WITH ROLLBACK IMMEDIATE` });
        }
        await ask({ text: `drop database ${nameInSql(engine, name)}` });
        return true;
    } finally {
        await session.close();
    }
}
