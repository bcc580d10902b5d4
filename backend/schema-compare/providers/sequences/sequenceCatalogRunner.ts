import type { AskRows } from "../../../catalogQuery.ts";

/** Sends a comparison's queries to the catalog. Some servers are queried once for each sequence, so it may be called thousands of times. */
export type SequenceCatalogRunner = AskRows;
