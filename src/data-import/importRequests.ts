/*
 * Offers the back end's data import requests as one typed client.
 */
import { DATA_IMPORT_CHANNELS, type DataImportRequests } from "../../backend/data-import/requests.ts";
import { backend } from "../backend/index.ts";

export const importRequests = backend.client<DataImportRequests>(DATA_IMPORT_CHANNELS);
