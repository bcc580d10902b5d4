import { DATA_COMPARE_CHANNELS, type DataCompareRequests } from "../../backend/data-compare/requests.ts";
import { backend } from "../backend/index.ts";

export const compareRequests = backend.client<DataCompareRequests>(DATA_COMPARE_CHANNELS);

/** Whether a request failed only because it was no longer wanted. */
export const wasCancelled = (error: unknown): boolean => (error as Error).message === "This was cancelled.";
