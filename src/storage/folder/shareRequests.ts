/*
 * Creates the typed client through which file share requests reach the backend.
 */
import { FILE_SHARE_CHANNELS, type FileShareRequests } from "../../../backend/azure-storage/files/requests.ts";
import { backend } from "../../backend/index.ts";

export const shareRequests = backend.client<FileShareRequests>(FILE_SHARE_CHANNELS);
