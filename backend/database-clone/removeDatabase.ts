import { rmSync } from "node:fs";
import { nameInSql } from "../../language/sqlNames.ts";
import { askSession } from "../metaInfo/askSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import type { NewDatabase } from "./cloneTypes.ts";

/** Who is still in there would keep it from going. */
const sendAway = "select pg_terminate_backend(pid) from pg_stat_activity where datname = $1";

/** Removes what a clone has made and not finished. */
export async function removeDatabase({ server, name }: NewDatabase): Promise<void> {
    const { engine } = server.connection;
    if (engine === "sqlite") {
        ["", "-journal", "-wal", "-shm"].forEach((ending) => rmSync(name + ending, { force: true }));
        return;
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
    } finally {
        await session.close();
    }
}
