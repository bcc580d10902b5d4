import { deserialize, serialize } from "node:v8";
import { DatabaseSync } from "@photostructure/sqlite";
import type { Cell } from "../sessions/engineSession.ts";
import type { RowSource } from "./rowStream.ts";

const rowsInBlock = 500;

/**
 * Sorts rows here if the server uses another order or none. SQLite keeps them in a temporary file and deletes it when the database is
 * closed. `keyOf` returns texts whose bytes have the required order.
 */
export async function sortedRows(rows: RowSource, keyOf: (row: readonly Cell[]) => (string | null)[]): Promise<RowSource> {
    const database = new DatabaseSync("", { returnArrays: true });
    let names: string[] = [];
    let insert: ReturnType<typeof database.prepare> | undefined;
    database.exec("pragma synchronous=off; pragma journal_mode=off; pragma cache_size=-32000");
    for (let block = await rows.next(); block; block = await rows.next()) {
        for (const row of block) {
            const key = keyOf(row);
            if (!insert) {
                names = key.map((_, at) => `k${at}`);
                database.exec(`create table s(${[...names, "cells"].join()}); begin`);
                insert = database.prepare(`insert into s values(${[...names, ""].map(() => "?").join()})`);
            }
            // As bytes, because the driver ends texts at a zero character.
            insert.run(...key.map((text) => (text === null ? null : Buffer.from(text))), serialize(row));
        }
    }
    if (insert) {
        database.exec(`create table o(r); insert into o select rowid from s order by ${names.join()}`);
    }
    const select = insert && database.prepare("select cells from o join s on s.rowid = o.r where o.rowid between ? and ? order by o.rowid");
    let given = 0;
    return {
        columns: rows.columns,
        next() {
            const block = (select?.all(given + 1, given + rowsInBlock) ?? []) as unknown as [Uint8Array][];
            given += block.length;
            return Promise.resolve(block.length > 0 ? block.map(([cells]) => deserialize(cells) as Cell[]) : undefined);
        },
        stop() {
            database.close();
            return Promise.resolve();
        },
    };
}
