import type { Channels } from "../../../desktop/requests.ts";
import type { AccessPolicy } from "../properties/resourceAclPort.ts";
import type { SasTarget, SasTerms } from "./sasPort.ts";

/** The options for signing an address. */
export interface SasChoices {
    signedBy: "key" | "signIn";
    /** The container's policies. Empty if they can't be used or read. */
    policies: AccessPolicy[];
    /** Why no address can be signed for the target at all. */
    problem?: string;
    /** Another target for which this is possible. */
    instead?: SasTarget;
}

export interface SasRequests {
    choices: (target: SasTarget) => SasChoices;
    /** Returns the signed address. Anyone who has it gets access, so it goes to the clipboard and nowhere else. */
    sign: (target: SasTarget, terms: SasTerms) => string;
}

export const SAS_CHANNELS = {
    choices: "storage:sas:choices",
    sign: "storage:sas:sign",
} as const satisfies Channels<SasRequests>;
