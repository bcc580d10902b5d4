// For how long the accounts keep what is deleted.
import { useEffect } from "react";
import { create } from "zustand";
import { longestKeeping, POLICY_CHANGED, type SoftDeletePolicy } from "../../../backend/azure-storage/history/policy/softDeletePolicy.ts";
import { ask, askValues } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import { createLatest } from "../latest.ts";
import { historyRequests } from "./fileContents.ts";

interface KnownPolicy {
    policy?: SoftDeletePolicy;
    /** Why it can't be told: a signed address reaches no settings. */
    failure?: string;
}

const usePolicies = create<{ policies: ReadonlyMap<string, KnownPolicy> }>(() => ({ policies: new Map() }));

const put = (account: string, known: KnownPolicy): void =>
    usePolicies.setState(({ policies }) => ({ policies: new Map(policies).set(account, known) }));

const asked = createLatest();

async function readPolicy(account: string): Promise<void> {
    const isLatest = asked(account);
    const known = await historyRequests.policy(account).then(
        (policy) => ({ policy }),
        (error: Error) => ({ failure: error.message }),
    );
    if (isLatest()) {
        put(account, known);
    }
}

/** Reads it whenever the component comes into sight. */
export function useDeletePolicy(account: string): KnownPolicy | undefined {
    useEffect(() => void readPolicy(account), [account]);
    return usePolicies(({ policies }) => policies.get(account));
}

export const policyText = ({ days }: SoftDeletePolicy): string =>
    days === undefined ? "Deleted items aren't kept" : `Deleted items are kept for ${counted(days, "day")}`;

async function write(account: string, name: string, known: SoftDeletePolicy, wanted: SoftDeletePolicy): Promise<void> {
    const outcome = await historyRequests.setPolicy(account, known, wanted);
    // What was asked before may be told only now.
    asked(account);
    if (outcome.is === POLICY_CHANGED) {
        const { now } = outcome;
        put(account, { policy: now });
        const choice = await ask({
            title: "Somebody else has changed this meanwhile",
            text: `${policyText(now)} in ${name} now. When you looked, it was: ${policyText(known).toLowerCase()}.`,
            stay: "Leave it as it is now",
            choices: [{ id: "change", label: "Change it anyway", kind: "next" }],
        });
        if (choice) {
            await write(account, name, now, wanted);
        }
        return;
    }
    put(account, { policy: wanted });
}

/** Asks for how long the account is to keep what is deleted from now on. */
export async function changePolicy(account: string, name: string, known: SoftDeletePolicy): Promise<void> {
    const before = String(known.days ?? "");
    let given: string | undefined = before;
    let problem: string | undefined;
    do {
        const values = await askValues({
            title: `How long should ${name} keep deleted items?`,
            text:
                problem
                ?? "This is for all containers of the account, and for what is deleted from now on. Kept items cost as much as existing ones.",
            stay: "Leave it",
            fields: [{ name: "days", label: "Days", value: given, placeholder: "Not at all" }],
            next: "Change it",
        });
        given = values?.get("days")?.trim();
        if (given === undefined || given === before) {
            return;
        }
        problem = `"${given}" isn't a number of days from 1 to ${longestKeeping}.`;
    } while (given !== "" && !(/^\d+$/.test(given) && Number(given) >= 1 && Number(given) <= longestKeeping));
    try {
        await write(account, name, known, given === "" ? {} : { days: Number(given) });
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}
