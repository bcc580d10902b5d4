/*
 * Shows how full a file share is and lets the user change its quota. Both components read the same
 * entry of one store, but just `SharePart` requests it when it appears, so `ShareHead` stays empty
 * until that answer has arrived. After a new quota is set, the share is read again, which updates
 * both.
 */
import { useEffect, type ReactNode } from "react";
import { create } from "zustand";
import type { ShareFacts } from "../../../backend/azure-storage/files/fileSharePort.ts";
import type { StorageHolder } from "../../../backend/azure-storage/storageItems.ts";
import { sizeText } from "../../files/fileFacts.ts";
import { askValues } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { FactList } from "../../pieces/FactList.tsx";
import { createLatest } from "../latest.ts";
import { shownMoment } from "../moments.ts";
import { tellFailure } from "./folderChanges.ts";
import type { PanelPartProps } from "./panelParts.tsx";
import { shareRequests } from "./shareRequests.ts";

/** The latest known facts about a share, or the reason why it couldn't be read. */
const useShares = create<Readonly<Record<string, ShareFacts | string>>>(() => ({}));
/**
 * The blank keeps "ab" with "c" apart from "a" with "bc".
 */
const keyOf = ({ account, name }: StorageHolder): string => `${account} ${name}`;

const asked = createLatest();

/**
 * Puts a failure into the store as its message instead of throwing it. An answer that a newer
 * request for the same share has overtaken is dropped, so that an old quota can't replace a new
 * one.
 */
async function read(holder: StorageHolder): Promise<void> {
    const key = keyOf(holder);
    const isLatest = asked(key);
    const found = await shareRequests.facts(holder.account, holder.name).catch((error: Error) => error.message);
    if (isLatest()) {
        // `setState` merges, so the entries of other shares remain.
        useShares.setState({ [key]: found });
    }
}

/** The service accepts quotas of up to 100 TiB, and more in some accounts. */
async function changeQuota(holder: StorageHolder, { quota, used }: ShareFacts): Promise<void> {
    const given = await askValues({
        title: `How much can ${holder.name} hold?`,
        text: `It holds ${sizeText(used)} now.`,
        fields: [{ name: "quota", label: "GiB", value: String(quota) }],
        stay: "Leave it as it is",
        next: "Change it",
    });
    // Stays undefined if the question was answered without values, which the next check treats
    // like an unchanged quota.
    const typed = given?.get("quota")?.trim();
    const wanted = Number(typed);
    if (typed === undefined || wanted === quota) {
        return;
    }
    // An empty field becomes 0, "1.5" isn't whole and "ten" becomes NaN, so all three are refused.
    if (!Number.isSafeInteger(wanted) || wanted < 1) {
        tell(`"${typed}" isn't a size. Type a whole number of GiB.`, { failed: true });
        return;
    }
    await tellFailure(async () => {
        await shareRequests.setQuota(holder.account, holder.name, wanted);
        // Has to wait for the change, or it could still read the old quota.
        await read(holder);
    });
}

/** Shows facts about a file share while nothing in it is selected. */
export function SharePart({ holder }: PanelPartProps): ReactNode {
    const facts = useShares((shares) => shares[keyOf(holder)]);
    // Earlier facts stay visible while this runs.
    useEffect(() => void read(holder), [holder]);
    // Undefined means that there is no answer yet, and a string is the reason for a failure.
    if (typeof facts !== "object") {
        return <p className="muted">{facts}</p>;
    }
    // The quota is in GiB, the used amount in bytes: a quota of 5 becomes 5,368,709,120 bytes. The
    // tier's name is split before its capitals, so "TransactionOptimized" reads "transaction
    // optimized".
    const shown: [string, string | undefined][] = [
        ["Holds", `${sizeText(facts.used)} of ${sizeText(facts.quota * 2 ** 30)}`],
        ["Tier", facts.tier?.replaceAll(/(?<=[a-z])(?=[A-Z])/g, " ").toLowerCase()],
        ["Changed", shownMoment(facts.changed)],
        ...Object.entries(facts.metadata),
    ];
    return <FactList facts={shown} />;
}

export function ShareHead({ holder }: PanelPartProps): ReactNode {
    const facts = useShares((shares) => shares[keyOf(holder)]);
    return (
        typeof facts === "object" && (
            <button type="button" className="plain-button" onClick={() => void changeQuota(holder, facts)}>
                Largest size…
            </button>
        )
    );
}
