import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { ComparePlace } from "../data-compare/compareTypes.ts";
import type { SchemaCompareOptions } from "./compareOptions.ts";
import type { ChangeStep, ComparedSchemas, CompareProgress, PlanInBrief, SchemaPlace } from "./compareTypes.ts";

/** What a database was like when somebody saved it. */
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
    /** Whether a failure takes back all but what runs ahead. */
    isTransactional: boolean;
}

export type ChangesMade =
    | { is: "done" }
    /** Others have changed these objects since they were compared. Nothing ran. */
    | { is: "changed"; names: string[] }
    /**
     * `done` statements stay done. Without a step all had run, but something else in the database wouldn't work any more. `isUnknown`
     * says that the session was lost, and that nobody knows whether the step was finished, or all of them without a step.
     */
    | { is: "refused"; step?: ChangeStep; why: string; done: number; isUnknown?: boolean };

/** Each tab has one comparison, which is kept until the tab compares again or forgets it. */
export interface SchemaCompareRequests {
    /** Reads both sides fresh. */
    compare: (
        tab: string,
        target: ComparePlace,
        source: SchemaPlace,
        options: SchemaCompareOptions,
    ) => Lasting<CompareProgress, ComparedSchemas>;
    /** The text of an object as it is, and as it would be; "" where there is none. */
    texts: (tab: string, key: string) => [now: string, afterwards: string];
    /** What makes these objects of the target like those of the source. */
    plan: (tab: string, taken: string[]) => Lasting<never, ShownPlan>;
    /** All statements of the plan of that number as a script. */
    script: (tab: string, plan: number) => string;
    /** Runs the plan of that number, which must be the last one. Each part is the number of the statement that runs now, from 0 on. */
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
