import { nameInSql } from "../../../language/sqlNames.ts";
import { createSchemaExportProvider, rowsKey } from "./schemaExportProvider.ts";

/** SQLite stores no numbers of rows but counts quickly. */
export const sqliteSchemaExportProvider = createSchemaExportProvider("sqlite", async (ask, objects) => {
    const counts = new Map<string, number>();
    for (const { kind, schema, name } of objects) {
        if (kind === "table") {
            const [[rows] = []] = await ask({ text: `select count(*) from ${nameInSql("sqlite", name)}` });
            counts.set(rowsKey(schema, name), Number(rows));
        }
    }
    return counts;
});
