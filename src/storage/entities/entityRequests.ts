import { S4_CHANNELS, type TableRequests } from "../../../backend/azure-storage/tables/requests.ts";
import { backend } from "../../backend/index.ts";

export const entityRequests = backend.client<TableRequests>(S4_CHANNELS);

export const entitiesCounted = (count: number): string => `${count.toLocaleString("en")} ${count === 1 ? "entity" : "entities"}`;
