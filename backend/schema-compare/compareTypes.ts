import type { ComparePlace } from "../data-compare/compareTypes.ts";
import type { ObjectName } from "../metaInfo/schemaModel.ts";
import type { DesignStep } from "../table-designer/designTypes.ts";
import type { CompareTimings } from "./compareTimings.ts";

/** A database as it is, or as it was when somebody saved it. */
export type SchemaPlace = ComparePlace | { snapshot: string };

/**
 * How the target stands to the source: an object is "missing" from it, it has one "extra", or both have it. "unseen" are those whose
 * text one of the logins may not read.
 */
export type ObjectState = "different" | "missing" | "extra" | "equal" | "unseen";

export interface ComparedObject extends ObjectName {
    /** The same for what both sides have, and the name by which objects are taken. */
    key: string;
    state: ObjectState;
    /** It came with the server, so it can only be looked at. */
    isSystem?: true;
}

/** The parts of a reading, in the order in which they are told. */
export type ReadPart = "tables" | "views" | "routines" | "sequences" | "types";

export interface CompareProgress {
    side: "target" | "source";
    /** What is read now; missing when the side has been read. */
    part?: ReadPart;
}

export interface ComparedSchemas {
    objects: ComparedObject[];
    timings: Record<"target" | "source", CompareTimings>;
    /** What the user has to know about the whole, as sentences. */
    remarks: string[];
}

export interface ChangeStep extends DesignStep {
    /** The object whose difference asks for it. */
    key: string;
}

export interface ChangePlan {
    /** Must be committed before the others can run. */
    ahead: ChangeStep[];
    steps: ChangeStep[];
    /** What can't be made like the other side, and why. */
    left: { key: string; why: string }[];
    /** What objects need and wouldn't have afterwards. */
    lacking: { key: string; need: string }[];
    /** The keys of all objects that change, or are dropped and made again: nobody may have changed them meanwhile. */
    touched: string[];
    /** The keys of those that are made again as they were, and what gives them their owners and rights back. */
    madeAgain: string[];
    grants: string[];
}

/** A plan as people look at it. One for thousands of objects would keep the window busy. */
export interface PlanInBrief extends Pick<ChangePlan, "left" | "lacking"> {
    count: number;
    /** The first statements. */
    steps: ChangeStep[];
    /** All that lose data or would be refused. */
    told: Pick<ChangeStep, "key" | "loses" | "fails">[];
    /** How many of them are committed before the others. */
    ahead: number;
}
