import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { ComparePlace } from "../data-compare/compareTypes.ts";
import type { SchemaCompareOptions } from "./compareOptions.ts";
import type { ChangeStep, ComparedSchemas, CompareProgress, PlanInBrief, SchemaPlace } from "./compareTypes.ts";

/** The structure of a database as it was when the user saved it. */
export interface SchemaSnapshot {
    id: string;
    name: string;
    engine: EngineId;
    /** Milliseconds since 1970. */
    at: number;
    options: SchemaCompareOptions;
}

export interface ShownPlan extends PlanInBrief {
    number: number;
    /** Whether a failure rolls back everything except the statements that are committed first. */
    isTransactional: boolean;
}

export type ChangesMade =
    /** `faults` are sentences about programs that don't compile. */
    | { is: "done"; faults?: string[] }
    /** Others have changed these objects since the comparison. No statement has run. */
    | { is: "changed"; names: string[] }
    /**
     * The first `done` statements are permanent. Without a step, all statements had run, but something else in the database would no longer
     * work. `isUnknown` means that the session was lost, and it isn't known whether the step finished (or, without a step, all of them).
     */
    | { is: "refused"; step?: ChangeStep; why: string; done: number; isUnknown?: boolean };

/** Each tab has one comparison, which is kept until the tab compares again or forgets it. */
export interface SchemaCompareRequests {
    /** Reads both sides again and compares them. */
    compare: (
        tab: string,
        target: ComparePlace,
        source: SchemaPlace,
        options: SchemaCompareOptions,
    ) => Lasting<CompareProgress, ComparedSchemas>;
    /** The text of an object as it is now, and as it would be. Empty if there is none. */
    texts: (tab: string, key: string) => [now: string, afterwards: string];
    /** Plans the script that makes these objects of the target like those of the source. */
    plan: (tab: string, taken: string[]) => Lasting<never, ShownPlan>;
    /** All statements of the plan with that number, as a script. */
    script: (tab: string, plan: number) => string;
    /** Runs the plan with that number, which must be the latest one. Sends the number of the statement that is running, counted from 0. */
    run: (tab: string, plan: number) => Lasting<number, ChangesMade>;
    forget: (tab: string) => void;
    snapshots: () => SchemaSnapshot[];
    saveSnapshot: (place: ComparePlace, name: string) => Lasting<CompareProgress, SchemaSnapshot>;
    removeSnapshot: (id: string) => void;
}

export const SCHEMA_COMPARE_CHANNELS = {
    compare: "schema-compare:compare",
    texts: "schema-compare:texts",
    plan: "schema-compare:plan",
    script: "schema-compare:script",
    run: "schema-compare:run",
    forget: "schema-compare:forget",
    snapshots: "schema-compare:snapshots",
    saveSnapshot: "schema-compare:saveSnapshot",
    removeSnapshot: "schema-compare:removeSnapshot",
} as const satisfies Channels<SchemaCompareRequests>;
