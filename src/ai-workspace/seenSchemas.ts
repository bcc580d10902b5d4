import { create } from "zustand";
import {
    AI_WORKSPACE_CHANNELS,
    type AiWorkspaceRequests,
    type SeenSchema,
    type SeenTableName,
} from "../../backend/ai-workspace/requests.ts";
import { startDatabase } from "../../backend/connections/savedConnection.ts";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { backend } from "../backend/index.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { tell } from "../pieces/toasts.tsx";

const requests = backend.client<AiWorkspaceRequests>(AI_WORKSPACE_CHANNELS);

export interface SeenPlace {
    connection: string;
    database?: string;
}

/** The tables that the user has chosen for the assistant, in all databases. */
const useSeenSchemas = create<{ schemas: readonly SeenSchema[] }>(() => ({ schemas: [] }));

let isFollowing = false;
/** The number of choices that the back end hasn't confirmed yet. Until then, its messages are older than what the user sees. */
let waiting = 0;
let told: readonly SeenSchema[] = [];

/** Starts listening for choices when they are first needed. */
function follow(): void {
    if (!isFollowing) {
        isFollowing = true;
        requests
            .watch()
            .onPart((schemas) => {
                told = schemas;
                if (waiting === 0) {
                    useSeenSchemas.setState({ schemas });
                }
            })
            .catch(() => {
                isFollowing = false;
            });
    }
}

/** Returns the name of the database, even if it is the connection's default one. */
function nameOf({ connection: id, database }: SeenPlace): string {
    const connection = connectionOf(id);
    return database ?? (connection && startDatabase(connection)) ?? "";
}

const isOf = (schema: SeenSchema, place: SeenPlace | undefined): boolean =>
    schema.connection === place?.connection && nameOf(schema) === nameOf(place);

/** Returns undefined if the assistant may look up every table. */
export function useSeenSchema(place: SeenPlace | undefined): SeenSchema | undefined {
    follow();
    return useSeenSchemas(({ schemas }) => schemas.find((schema) => isOf(schema, place)));
}

export const isSeenKind = ({ kind }: ObjectName): boolean => kind === "table" || kind === "view" || kind === "materialized view";

/** Returns how many tables and views the assistant may look up, or undefined while the database isn't known. */
export function useSeenCount(place: SeenPlace | undefined): number | undefined {
    const chosen = useSeenSchema(place);
    const all = useMetaInfoStore(
        ({ databases }) =>
            place && databases.get(JSON.stringify([place.connection, place.database ?? null]))?.names.filter(isSeenKind).length,
    );
    return chosen?.tables.length ?? (all || undefined);
}

/** Null lets the assistant look up every table again. The choice is visible immediately, so that the next change builds on it. */
export async function chooseSeen(place: SeenPlace, tables: SeenTableName[] | null): Promise<void> {
    const { schemas } = useSeenSchemas.getState();
    const before = schemas.find((schema) => isOf(schema, place));
    const others = schemas.filter((schema) => schema !== before);
    useSeenSchemas.setState({ schemas: tables ? [...others, { folder: "", ...before, ...place, tables }] : others });
    waiting++;
    try {
        await requests.choose(place.connection, place.database, tables);
    } catch (error) {
        useSeenSchemas.setState({ schemas: told });
        tell((error as Error).message, { failed: true });
    } finally {
        waiting--;
    }
}
