/*
 * Creates the typed client through which data comparison requests reach the back end.
 */
import { DATA_COMPARE_CHANNELS, type DataCompareRequests } from "../../backend/data-compare/requests.ts";
import { backend } from "../backend/index.ts";

export const compareRequests = backend.client<DataCompareRequests>(DATA_COMPARE_CHANNELS);
