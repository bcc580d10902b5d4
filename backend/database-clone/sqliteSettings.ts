import { textInSql } from "../../language/sqlTexts.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { Options } from "../metaInfo/schemaModel.ts";

/** Settings that SQLite stores in the file. The first group must be set before the first table is created. */
export const sqliteSettings = { beforeTables: ["page_size", "encoding", "auto_vacuum"], afterTables: ["user_version", "application_id"] };

export async function readSqliteSettings(ask: AskRows): Promise<Options> {
    const settings: Record<string, string> = {};
    for (const setting of [...sqliteSettings.beforeTables, ...sqliteSettings.afterTables]) {
        const [[value] = []] = await ask({ text: `pragma ${setting}` });
        settings[setting] = String(value);
    }
    return settings;
}

/** Sets those that the options contain. */
export async function setSqliteSettings(ask: AskRows, names: readonly string[], settings: Options): Promise<void> {
    for (const name of names) {
        if (settings[name] !== undefined) {
            await ask({ text: `pragma ${name} = ${textInSql("sqlite", settings[name])}` });
        }
    }
}
