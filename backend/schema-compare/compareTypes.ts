import type { ComparePlace } from "../data-compare/compareTypes.ts";
import type { ObjectName } from "../metaInfo/schemaModel.ts";
import type { DesignStep } from "../table-designer/designTypes.ts";
import type { CompareTimings } from "./compareTimings.ts";

/** A database as it is now, or as it was when its structure was saved. */
export type SchemaPlace = ComparePlace | { snapshot: string };

/**
 * How the target differs from the source: an object is "missing" from it, is "extra" in it, or exists on both sides. An object is "unseen"
 * if one of the logins may not read its text.
 */
export type ObjectState = "different" | "missing" | "extra" | "equal" | "unseen";

export interface ComparedObject extends ObjectName {
    /** The key is the same on both sides, and identifies the object in requests. */
    key: string;
    state: ObjectState;
    /** The object came with the server, so it can be viewed but not changed. */
    isSystem?: true;
}

/** The parts of a read, in the order in which they are reported. */
export type ReadPart = "tables" | "views" | "routines" | "sequences" | "types";

export interface CompareProgress {
    side: "target" | "source";
    /** The part that is being read now. Undefined once the side has been read. */
    part?: ReadPart;
}

export interface ComparedSchemas {
    objects: ComparedObject[];
    timings: Record<"target" | "source", CompareTimings>;
    /** Remarks about the comparison as a whole, as sentences. */
    remarks: string[];
}

export interface ChangeStep extends DesignStep {
    /** The object that the statement is for. */
    key: string;
}

export interface ChangePlan {
    /** Statements that must be committed before the others can run. */
    ahead: ChangeStep[];
    steps: ChangeStep[];
    /** Objects that can't be made like the other side's, and why. */
    left: { key: string; why: string }[];
    /** Objects that would be missing something they need. */
    lacking: { key: string; need: string }[];
    /** The keys of all objects that are changed, or dropped and recreated. The script doesn't run if others have changed them since. */
    touched: string[];
    /** The keys of objects that are recreated as they were, and the statements that restore their owners and rights. */
    madeAgain: string[];
    grants: string[];
}

/** A plan as the window shows it. A complete plan for thousands of objects would keep the window busy. */
export interface PlanInBrief extends Pick<ChangePlan, "left" | "lacking"> {
    count: number;
    /** The first statements. */
    steps: ChangeStep[];
    /** All statements that lose data or would be refused. */
    told: Pick<ChangeStep, "key" | "loses" | "fails">[];
    /** The number of statements that are committed before the others. */
    ahead: number;
}
