/*
 * Translates between the entities of this program, whose values are texts with a type, and those
 * of the vendor's client. Reading goes through `entityOf` and `textOf`, writing through
 * `actionOf`, `vendorEntity` and `vendorValue`, and the two directions have to stay exact
 * opposites. Otherwise an entity that is read and written back would change.
 */
import type { Edm, TableClient, TableEntity, TransactionAction } from "@azure/data-tables";
import type { StorageClients } from "../storageClients.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { doubleText, type EntityValue } from "./entityValues.ts";
import { conditionalDeletions, ownNameMark } from "./exactEntities.ts";
import type { Entity, EntityWrite, TablePort } from "./tablePort.ts";
import { writeRefusal } from "./writeRefusal.ts";

const pageSize = 1000;
/**
 * A column with one of these names would collide with a property that the client uses itself, so
 * it is marked when written.
 */
const vendorNames: ReadonlySet<string> = new Set(["partitionKey", "rowKey", "etag", "timestamp"]);

/**
 * Gives each value the same form of text that `vendorValue` accepts. Binary values arrive as
 * base64 and become hexadecimal: "AQI=" turns into "0102".
 */
function textOf({ type, value }: Edm<EntityValue["type"]>): string {
    switch (type) {
        case "Double":
            // Numbers without a finite value arrive as texts, such as "NaN", and stay as they are.
            return typeof value === "number" ? doubleText(value) : String(value);
        case "Binary":
            return Buffer.from(String(value), "base64").toString("hex");
        default:
            return String(value);
    }
}

/**
 * Relies on `disableTypeConversion` in the requests, which makes the client deliver values as
 * objects with a type and a value. Plain values are skipped here.
 */
function entityOf(given: object): Entity {
    const { partitionKey, rowKey, etag, timestamp, ...others } = given as Record<string, unknown>;
    const values = Object.entries(others).flatMap(([name, value]): [string, EntityValue][] => {
        const typed = value as Edm<EntityValue["type"]> | null;
        // The service's own properties have no type, and null means that there is no value.
        return typed === null || typeof typed !== "object" || name.startsWith("odata.")
            ? []
            : [[name.replace(ownNameMark, ""), { type: typed.type, text: textOf(typed) }]];
    });
    return {
        partition: partitionKey as string,
        row: rowKey as string,
        etag: etag as string,
        changed: typeof timestamp === "string" ? timestamp : (timestamp as Edm<"DateTime">).value,
        values: Object.fromEntries(values),
    };
}

function vendorValue({ type, text }: EntityValue): unknown {
    switch (type) {
        case "String":
            return text;
        case "Boolean":
            return text === "true";
        case "Double":
            // The service only accepts infinite numbers, NaN and negative zero as texts.
            return { type, value: Number.isFinite(Number(text)) && text !== "-0.0" ? Number(text) : text };
        case "Int32":
            return { type, value: Number(text) };
        case "Binary":
            return { type, value: Buffer.from(text, "hex").toString("base64") };
        // Other types are sent as texts, because a JavaScript number would lose digits of long
        // whole numbers: 9007199254740993 would become 9007199254740992.
        default:
            return { type, value: text };
    }
}

/**
 * The values are spread after the keys, so without the mark a column named "partitionKey" would
 * replace the entity's real key. `entityOf` removes the mark again.
 */
const vendorEntity = (partition: string, row: string, values: Entity["values"]): TableEntity => ({
    partitionKey: partition,
    rowKey: row,
    ...Object.fromEntries(
        Object.entries(values).map(([name, value]) => [vendorNames.has(name) ? ownNameMark + name : name, vendorValue(value)]),
    ),
});

function actionOf(write: EntityWrite): TransactionAction {
    const { partition, row } = write;
    switch (write.does) {
        case "add":
            return ["create", vendorEntity(partition, row, write.values)];
        // "Replace" also removes values that the existing entity has and the new one lacks.
        case "put":
            return ["upsert", vendorEntity(partition, row, write.values), "Replace"];
        // The action has no place for an etag, so `write` hands the etags of deletions to a
        // policy.
        case "delete":
            return ["delete", { partitionKey: partition, rowKey: row }];
        // The etag makes the update fail if the entity has changed since it was read. "Merge"
        // leaves values alone that aren't sent.
        default:
            return [
                "update",
                vendorEntity(partition, row, write.values),
                write.does === "change" ? "Merge" : "Replace",
                { etag: write.etag },
            ];
    }
}

/** Returns only the next page, with `next` if there are more. */
async function pageOf<Item>(pages: AsyncIterableIterator<Item[]>): Promise<{ items: Item[]; next?: string }> {
    // Asks for one page and never for a second, as the caller decides whether to go on. If there
    // is none, `items` is empty and `next` is left out.
    const { value } = (await pages.next()) as { value?: Item[] & { continuationToken?: string } };
    const next = value?.continuationToken;
    return { items: value ?? [], ...(next !== undefined && { next }) };
}

/** Accesses the tables of a saved account through the vendor's client. */
export function createSdkTablePort(clients: StorageClients, account: string): TablePort {
    const clientOf = (table: string): Promise<TableClient> => clients.table(account, table);
    return {
        async list(from, abortSignal) {
            const pages = (await clients.tables(account))
                .listTables({ abortSignal })
                .byPage({ maxPageSize: pageSize, continuationToken: from });
            const { items, ...next } = await pageOf(pages);
            return { names: items.map(({ name }) => name!), ...next };
        },
        async create(table) {
            const client = await clientOf(table);
            let tries = 0;
            // Behind the retry phase, the policy runs for each attempt and not just once per call.
            // With two tries, a 409 can come from the table that the first try created, so it
            // isn't an error then.
            client.pipeline.addPolicy({ name: "tries", sendRequest: (request, next) => (tries++, next(request)) }, { afterPhase: "Retry" });
            let isThere = false;
            // The client doesn't report that the table already exists.
            await client.createTable({ onResponse: ({ status }) => (isThere = status === 409) });
            // If the request was repeated, the answer to the first one was lost.
            if (isThere && tries === 1) {
                throw new StorageRefusal(storageError("conflict", `A table named ${table} already exists.`));
            }
        },
        async remove(table) {
            await (await clientOf(table)).deleteTable();
        },
        async page(table, filter, from, count, abortSignal) {
            const client = await clientOf(table);
            // An empty filter is left out of the request, which then returns all entities.
            const pages = client
                .listEntities({ abortSignal, disableTypeConversion: true, ...(filter !== "" && { queryOptions: { filter } }) })
                .byPage({ maxPageSize: count, continuationToken: from });
            const { items, ...next } = await pageOf(pages);
            return { entities: items.map(entityOf), ...next };
        },
        async look(table, { partition, row }, abortSignal) {
            try {
                return entityOf(await (await clientOf(table)).getEntity(partition, row, { abortSignal, disableTypeConversion: true }));
            } catch (error) {
                // A missing entity is a normal answer here: `missingOf` in the batch writer
                // depends on getting undefined for it. Other errors must not look like that, or
                // existing entities would be taken for missing ones.
                if ((error as { statusCode?: number }).statusCode === 404) {
                    return undefined;
                }
                throw error;
            }
        },
        async write(table, writes, abortSignal) {
            const client = await clientOf(table);
            // The empty array adds nothing to the result, so only deletions contribute their
            // etags.
            const etags = writes.flatMap((write) => (write.does === "delete" ? write.etag : []));
            client.pipeline.addPolicy(conditionalDeletions(etags), { phase: "Retry" });
            try {
                const { subResponses } = await client.submitTransaction(writes.map(actionOf), { abortSignal });
                // Deletions have no new etag, so they get an empty text and the list keeps its
                // positions.
                return subResponses.map(({ etag }) => etag ?? "");
            } catch (error) {
                // The batch writer recognizes refusals by their class, and uses their category and
                // position to decide what to do next.
                throw writeRefusal(error);
            }
        },
    };
}
