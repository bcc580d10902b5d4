// How long the accounts keep deleted files.
import { useEffect } from "react";
import { create } from "zustand";
import { longestKeeping, POLICY_CHANGED, type SoftDeletePolicy } from "../../../backend/azure-storage/history/policy/softDeletePolicy.ts";
import { ask, askValues } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import { createLatest } from "../latest.ts";
import { historyRequests } from "./fileContents.ts";

/**
 * A read or a write leaves either `policy` or `failure` here, not both. An account without an
 * entry in the store hasn't had an answer yet.
 */
interface KnownPolicy {
    policy?: SoftDeletePolicy;
    /** Why the setting isn't known. A signed address can't read it, for example. */
    failure?: string;
}

const usePolicies = create<{ policies: ReadonlyMap<string, KnownPolicy> }>(() => ({ policies: new Map() }));

/**
 * The map is copied, so a state that was handed out earlier stays as it was. Entries of other
 * accounts keep their identity, so components that show those don't render again.
 */
const put = (account: string, known: KnownPolicy): void =>
    usePolicies.setState(({ policies }) => ({ policies: new Map(policies).set(account, known) }));

const asked = createLatest();

/**
 * A failed request becomes a value here instead of an exception. It replaces a policy that was
 * known before, so the component shows the reason and not an old setting.
 */
async function readPolicy(account: string): Promise<void> {
    const isLatest = asked(account);
    const known = await historyRequests.policy(account).then(
        (policy) => ({ policy }),
        (error: Error) => ({ failure: error.message }),
    );
    // A later read or a finished write for the same account makes this answer outdated, and it is
    // dropped.
    if (isLatest()) {
        put(account, known);
    }
}

/** Reads the setting each time the component is shown. */
export function useDeletePolicy(account: string): KnownPolicy | undefined {
    useEffect(() => void readPolicy(account), [account]);
    return usePolicies(({ policies }) => policies.get(account));
}

/**
 * With 30 days, this gives "Deleted items are kept for 30 days".
 */
export const policyText = ({ days }: SoftDeletePolicy): string =>
    days === undefined ? "Deleted items aren't kept" : `Deleted items are kept for ${counted(days, "day")}`;

/**
 * `known` is what the user saw when deciding. If the account has another setting by now, the
 * outcome carries it as `now`, and nothing is stored as `wanted`. Errors are left to
 * `changePolicy`.
 */
async function write(account: string, name: string, known: SoftDeletePolicy, wanted: SoftDeletePolicy): Promise<void> {
    const outcome = await historyRequests.setPolicy(account, known, wanted);
    // Responses to earlier requests are outdated now.
    asked(account);
    if (outcome.is === POLICY_CHANGED) {
        const { now } = outcome;
        // Stored before the question, so the current setting is shown even if the user leaves it.
        put(account, { policy: now });
        const choice = await ask({
            title: "Somebody else has changed this in the meantime",
            text: `${policyText(now)} in ${name} now. When you looked, it was: ${policyText(known).toLowerCase()}.`,
            stay: "Leave it as it is now",
            choices: [{ id: "change", label: "Change it anyway", kind: "next" }],
        });
        if (choice) {
            // `now` becomes the known setting, so yet another change in the meantime leads to the
            // same question again.
            await write(account, name, now, wanted);
        }
        return;
    }
    put(account, { policy: wanted });
}

/** Asks how long the account should keep files that are deleted from now on. */
export async function changePolicy(account: string, name: string, known: SoftDeletePolicy): Promise<void> {
    const before = String(known.days ?? "");
    let given: string | undefined = before;
    let problem: string | undefined;
    do {
        const values = await askValues({
            title: `How long should ${name} keep deleted items?`,
            text:
                problem
                ?? "This applies to all containers in the account, and to items deleted from now on. Deleted items cost as much as existing ones while they are kept.",
            stay: "Leave it",
            fields: [{ name: "days", label: "Days", value: given, placeholder: "Not at all" }],
            next: "Change it",
        });
        given = values?.get("days")?.trim();
        // Cancelling gives undefined. Going back to the original number also ends the dialog
        // without a request, even after a wrong entry.
        if (given === undefined || given === before) {
            return;
        }
        // Set before the condition is checked, but only shown if the loop repeats. "1.5" fails the
        // pattern and "0" the lower limit. An empty field is valid and means that nothing is kept.
        problem = `"${given}" isn't a number of days from 1 to ${longestKeeping}.`;
    } while (given !== "" && !(/^\d+$/.test(given) && Number(given) >= 1 && Number(given) <= longestKeeping));
    try {
        await write(account, name, known, given === "" ? {} : { days: Number(given) });
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}
