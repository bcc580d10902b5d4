import type { AccessPolicy, PublicAccess, ReadAcl, ResourceAcl } from "../../../backend/azure-storage/properties/resourceAclPort.ts";
import { distanceOf, readMoment, writeMoment, type Clock } from "./typedMoments.ts";

/** The service stores no more policies per container. */
export const mostPolicies = 5;

export interface PolicyDraft {
    key: string;
    /** The policy in the service. Undefined for a new one. */
    before?: AccessPolicy;
    id: string;
    permissions: string;
    /** The text typed as a start or end. A value that the user hasn't changed keeps its exact text. */
    startsOn?: string;
    expiresOn?: string;
}

export interface AccessDraft {
    publicAccess: PublicAccess;
    policies: PolicyDraft[];
}

export type Limit = "startsOn" | "expiresOn";

const draftOf = (policy: AccessPolicy): PolicyDraft => ({
    key: policy.id,
    before: policy,
    id: policy.id,
    permissions: policy.permissions ?? "",
});

export const newPolicy = (): PolicyDraft => ({ key: crypto.randomUUID(), id: "", permissions: "r", expiresOn: "" });

export const accessDraft = ({ publicAccess, policies }: ResourceAcl): AccessDraft => ({ publicAccess, policies: policies.map(draftOf) });

/** The text for the field of a start or end. */
export function limitText(draft: PolicyDraft, limit: Limit, clock: Clock): string {
    const exact = draft.before?.[limit];
    return draft[limit] ?? (exact === undefined ? "" : writeMoment(Date.parse(exact), clock));
}

/** Undefined if the field is empty, NaN if its text is invalid. */
function limitOf(draft: PolicyDraft, limit: Limit, clock: Clock): string | number | undefined {
    const typed = draft[limit]?.trim();
    const exact = draft.before?.[limit];
    if (typed === undefined || (exact !== undefined && typed === writeMoment(Date.parse(exact), clock))) {
        return exact;
    }
    return typed === "" ? undefined : (readMoment(typed, clock) ?? Number.NaN);
}

const exactLimit = (limit: string | number): string => (typeof limit === "string" ? limit : new Date(limit).toISOString());

/** Converts the draft to the form in which it is saved. All times must be valid. */
export function wantedAccess({ publicAccess, policies }: AccessDraft, clock: Clock): ResourceAcl {
    return {
        publicAccess,
        policies: policies.map((draft) => {
            const startsOn = limitOf(draft, "startsOn", clock);
            const expiresOn = limitOf(draft, "expiresOn", clock);
            return {
                id: draft.id.trim(),
                ...(startsOn !== undefined && { startsOn: exactLimit(startsOn) }),
                ...(expiresOn !== undefined && { expiresOn: exactLimit(expiresOn) }),
                ...(draft.permissions !== "" && { permissions: draft.permissions }),
            };
        }),
    };
}

/** Converts typed times to the other time zone. */
export const withClock = (draft: AccessDraft, from: Clock, to: Clock): AccessDraft => {
    const changed = (text: string | undefined): string | undefined => {
        const at = text === undefined ? undefined : readMoment(text, from);
        return at === undefined ? text : writeMoment(at, to);
    };
    return {
        ...draft,
        policies: draft.policies.map((policy) => ({
            ...policy,
            startsOn: changed(policy.startsOn),
            expiresOn: changed(policy.expiresOn),
        })),
    };
};

/** Why a policy can't be saved. */
export function policyProblem(draft: PolicyDraft, { policies }: AccessDraft, clock: Clock): string | undefined {
    const id = draft.id.trim();
    if (id === "" || id.length > 64) {
        return "It needs a name of up to 64 characters.";
    }
    if (policies.some((other) => other.key !== draft.key && other.id.trim() === id)) {
        return `Two are called ${id}.`;
    }
    return (["startsOn", "expiresOn"] as const).some((limit) => Number.isNaN(limitOf(draft, limit, clock)))
        ? "A time is written like 2027-01-07 18:00."
        : undefined;
}

/** A note about a policy that can be saved. */
export function policyNote(draft: PolicyDraft, clock: Clock, now = Date.now()): string | undefined {
    const end = limitOf(draft, "expiresOn", clock);
    if (end === undefined) {
        return "It has no expiry: each address that refers to it needs its own.";
    }
    const at = typeof end === "string" ? Date.parse(end) : end;
    return at <= now ? `It ended ${distanceOf(at, now)}: addresses that refer to it don't work.` : undefined;
}

/** Applies the user's changes to settings that others have changed in the meantime. */
export function rebase(draft: AccessDraft, old: ReadAcl, present: ReadAcl): AccessDraft {
    const kept = draft.policies.filter(({ before }) => before === undefined);
    const known = present.policies.flatMap((policy): PolicyDraft[] => {
        const before = old.policies.find(({ id }) => id === policy.id);
        const own = draft.policies.find((one) => one.before?.id === policy.id);
        if (!own) {
            return before ? [] : [draftOf(policy)];
        }
        const isUntouched = own.permissions === (before?.permissions ?? "");
        return [{ ...own, before: policy, permissions: isUntouched ? (policy.permissions ?? "") : own.permissions }];
    });
    return {
        publicAccess: draft.publicAccess === old.publicAccess ? present.publicAccess : draft.publicAccess,
        policies: [...known, ...kept],
    };
}
