import type { AskRows } from "../../../catalogQuery.ts";

/** Runs a comparison's questions to the catalog. Some servers are asked about each sequence on its own, so it may be called thousands of times. */
export type SequenceCatalogRunner = AskRows;
