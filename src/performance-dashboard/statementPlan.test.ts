/*
 * Checks against a real MariaDB server that stored statement texts can be explained once
 * withNumbers has filled them in. The server's parser is the judge: any accepted explain passes,
 * whatever its plan.
 */
import { createConnection } from "mysql2/promise";
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { withNumbers } from "./statementPlan.ts";

const server = await databaseServer("mariadb");

test.runIf(server)("statements have a plan in the form in which MySQL and MariaDB keep them", async () => {
    // The minus switches off a flag that makes the server accept a space before a function's
    // parenthesis. With it, the test couldn't show that withNumbers removes that space.
    const client = await createConnection({
        host: "127.0.0.1",
        port: server!.port,
        user: "root",
        database: "test",
        flags: ["-IGNORE_SPACE"],
    });
    // A temporary table is only visible to its own connection, so the same client must run the
    // explains.
    await client.query("create temporary table kept (n int, s varchar(9), d datetime)");
    for (const kept of [
        "SELECT SUM ( `n` ) , STDDEV_POP ( `n` ) , COUNT ( * ) , `date_format` ( NOW ( ) , ? ) , SUBSTRING ( `s` , ?, ... ) FROM `kept` WHERE `n` IN (...) GROUP BY `s` LIMIT ? ",
        "SELECT ROW_NUMBER ( ) OVER ( PARTITION BY `n` ORDER BY `s` ) FROM `kept` ",
        "INSERT INTO `kept` ( `n` ) VALUES (?) /* , ... */ ",
    ]) {
        await expect(client.query(`explain ${withNumbers(kept)}`), kept).resolves.toBeDefined();
    }
    await client.end();
});
