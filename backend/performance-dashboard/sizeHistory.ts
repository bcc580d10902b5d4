import { join } from "node:path";
import { placeOf, type SavedConnection } from "../connections/savedConnection.ts";
import { createSavedItems } from "../savedItems.ts";
import type { Sizes, TableSize } from "./requests.ts";

/** Servers don't store earlier sizes, so Pelquin does. */
interface KeptSizes {
    /** The connection's ID. */
    id: string;
    /** Where the connection led at the time: an edited one may lead to another database. */
    place?: string;
    /** Oldest first, one for each day. */
    readings: { at: number; all: number; tables: Record<string, number> }[];
}

const day = 86_400_000;
const mostReadings = 30;
const mostTables = 50;

const keyOf = ({ database = "", schema, name }: TableSize): string => JSON.stringify([database, schema, name]);

export interface SizeHistory {
    /** Stores the sizes and adds the growth since the oldest stored ones. */
    compare(connection: SavedConnection, sizes: Sizes): Promise<Sizes>;
}

export function createSizeHistory(userData: string): SizeHistory {
    const items = createSavedItems<KeptSizes>(join(userData, "sizes.json"), "sizes of databases");
    return {
        async compare(connection, sizes) {
            const { id } = connection;
            const place = placeOf(connection);
            const kept = (await items.list()).find((item) => item.id === id);
            const readings = kept && (kept.place ?? place) === place ? kept.readings : [];
            const [oldest] = readings;
            const latest = readings.at(-1);
            if (!latest || sizes.at - latest.at >= day) {
                const tables = Object.fromEntries(sizes.tables.slice(0, mostTables).map((table) => [keyOf(table), table.bytes]));
                await items.save({
                    id,
                    place,
                    readings: [...readings, { at: sizes.at, all: sizes.bytes, tables }].slice(-mostReadings),
                });
            }
            if (!oldest) {
                return sizes;
            }
            return {
                ...sizes,
                since: oldest.at,
                grown: sizes.bytes - oldest.all,
                tables: sizes.tables.map((table) => {
                    const before = oldest.tables[keyOf(table)];
                    return before === undefined ? table : { ...table, grown: table.bytes - before };
                }),
            };
        },
    };
}
