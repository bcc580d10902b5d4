import { closeSync, existsSync, openSync, statfsSync } from "node:fs";
import { dirname } from "node:path";
import { openSqliteSession, type SqliteSession } from "../query-engine-adapters/sqliteSession.ts";

const megabytes = (bytes: number): string => `${Math.ceil(bytes / 1e6).toLocaleString("en")} MB`;

/** Creates an empty database in a new file and opens it. `size` is its expected size in bytes, as far as that is known. */
export async function makeSqliteDatabase(file: string, size: number): Promise<SqliteSession> {
    if (existsSync(file)) {
        throw new Error(`The file ${file} already exists. Choose another name.`);
    }
    const { bavail, bsize } = statfsSync(dirname(file));
    const free = bavail * bsize;
    if (free < size) {
        throw new Error(`The disk has room for ${megabytes(free)}, and ${megabytes(size)} are needed. Choose another folder.`);
    }
    closeSync(openSync(file, "wx"));
    return openSqliteSession({ connection: { id: "", engine: "sqlite", name: file, file }, secrets: {} }, () => {});
}
