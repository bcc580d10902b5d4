/*
 * Gives the blueprint pages one typed client for the backend's database blueprint channels.
 */
import { DATABASE_BLUEPRINT_CHANNELS, type DatabaseBlueprintRequests } from "../../backend/database-blueprint/requests.ts";
import { backend } from "../backend/index.ts";

export const blueprintRequests = backend.client<DatabaseBlueprintRequests>(DATABASE_BLUEPRINT_CHANNELS);
