/*
 * Provides the typed client that entity code uses for table requests to the backend, and the
 * wording for counts of entities.
 */
import { S4_CHANNELS, type TableRequests } from "../../../backend/azure-storage/tables/requests.ts";
import { backend } from "../../backend/index.ts";
import { counted } from "../../pieces/shownTimes.ts";

export const entityRequests = backend.client<TableRequests>(S4_CHANNELS);

export const entitiesCounted = (count: number): string => counted(count, "entity", "entities");
