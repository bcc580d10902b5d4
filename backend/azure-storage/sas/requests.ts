import type { Channels } from "../../../desktop/requests.ts";
import type { AccessPolicy } from "../properties/resourceAclPort.ts";
import type { SasTarget, SasTerms } from "./sasPort.ts";

/** What has to be known before an address is signed. */
export interface SasChoices {
    signedBy: "key" | "signIn";
    /** Of the container; empty where they can't be used or seen. */
    policies: AccessPolicy[];
    /** Why no address can be made for it at all. */
    problem?: string;
    /** What one could be made for then. */
    instead?: SasTarget;
}

export interface SasRequests {
    choices: (target: SasTarget) => SasChoices;
    /** The signed address. Whoever has it gets in, so it goes to the clipboard and nowhere else. */
    sign: (target: SasTarget, terms: SasTerms) => string;
}

export const SAS_CHANNELS = {
    choices: "storage:sas:choices",
    sign: "storage:sas:sign",
} as const satisfies Channels<SasRequests>;
