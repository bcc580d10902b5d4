/*
 * Gives the window a typed client for the back end's clone requests.
 */
import { DATABASE_CLONE_CHANNELS, type DatabaseCloneRequests } from "../../backend/database-clone/requests.ts";
import { backend } from "../backend/index.ts";

export const cloneRequests = backend.client<DatabaseCloneRequests>(DATABASE_CLONE_CHANNELS);
