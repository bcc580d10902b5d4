/*
 * Lets the user pick a new tier for the selected files and explains the consequences. The
 * component keeps no state: the current tiers come from the summary, the choice from the draft,
 * and each edit goes to `change`, so it shows only once the parent renders again with the new
 * draft. An undefined tier means that the files keep theirs.
 */
import type { ReactNode } from "react";
import type { ArchivePriority, Tier } from "../../../backend/azure-storage/properties/propertiesPort.ts";
import type { Summary } from "../../../backend/azure-storage/properties/summary.ts";
import { counted } from "../../pieces/shownTimes.ts";
import type { ChangeDraft } from "./changeDraft.ts";
import { tiers } from "./propertyNames.ts";

/**
 * The Record type makes compilation fail if a priority has no text here.
 */
const priorities: Record<ArchivePriority, string> = {
    Standard: "Within 15 hours",
    High: "Usually within an hour, at a higher price",
};

/** "Hot", or "3 Hot, 1 Archive". */
function presentTiers({ tiers: present, comingTiers }: Summary): string {
    // Files leaving the archive get entries of their own: comingTiers of { Hot: 2 } adds "2 on the
    // way to Hot".
    const all = [
        ...Object.entries(present),
        ...Object.entries(comingTiers).map(([tier, files]) => [`on the way to ${tier}`, files] as const),
    ];
    // A single entry is shown without its number, so the result can equal a tier's name, which the
    // component then drops from the options. Without entries the text is empty, and the component
    // shows "None".
    return all.length === 1 ? all[0]![0] : all.map(([tier, files]) => `${files.toLocaleString("en")} ${tier}`).join(", ");
}

/** Notes about the current tiers, or about the selected one. */
function notes({ tiers: present, comingTiers, withoutTier, files }: Summary, tier: Tier | undefined): string[] {
    const archived = present.Archive ?? 0;
    const coming = Object.values(comingTiers).reduce((sum, count) => sum + count, 0);
    const one = files === 1;
    // Unmet conditions leave false in the list, which the filter at the end removes. The first
    // note gives way to the selected tier's own text.
    return [
        archived > 0
            && tier === undefined
            && `${one ? "It is" : `${counted(archived, "file")} are`} in the archive. ${one ? "It has" : "They have"} to be moved out before anyone can read ${one ? "it" : "them"}, which takes up to 15 hours.`,
        coming > 0 && `${one ? "It is" : `${counted(coming, "file")} are`} being moved out of the archive, which takes up to 15 hours.`,
        tier !== undefined && tiers[tier],
        withoutTier > 0 && tier !== undefined && `${counted(withoutTier, "file")} can't have a tier: only block blobs do.`,
    ].filter((note) => typeof note === "string");
}

interface Props {
    summary: Summary;
    draft: ChangeDraft;
    disabled: boolean;
    /**
     * Receives only the edited field, so the caller has to merge it into the draft.
     */
    change: (draft: Partial<ChangeDraft>) => void;
}

/**
 * The first option has an empty value and sets the tier back to undefined, which withdraws the
 * change. If none of the files can have a tier, the select is disabled.
 */
export function TierField({ summary, draft: { tier, priority }, disabled, change }: Props): ReactNode {
    const present = presentTiers(summary);
    // Files leave the archive only if some are in it and another tier is chosen: with { Hot: 3,
    // Archive: 1 }, choosing Hot asks for a priority, choosing Archive doesn't.
    const comesOut = tier !== undefined && tier !== "Archive" && (summary.tiers.Archive ?? 0) > 0;
    return (
        <>
            <label>
                <span>Tier</span>
                <select
                    className="field"
                    data-changed={tier !== undefined || undefined}
                    value={tier ?? ""}
                    disabled={disabled || summary.withoutTier === summary.files}
                    onChange={({ target: { value } }) => change({ tier: value === "" ? undefined : (value as Tier) })}
                >
                    <option value="">{present || "None"}</option>
                    {(Object.keys(tiers) as Tier[])
                        .filter((one) => one !== present)
                        .map((one) => (
                            <option key={one}>{one}</option>
                        ))}
                </select>
            </label>
            {comesOut && (
                <label>
                    <span>Comes out</span>
                    <select
                        className="field"
                        value={priority}
                        onChange={({ target: { value } }) => change({ priority: value as ArchivePriority })}
                    >
                        {Object.entries(priorities).map(([id, words]) => (
                            <option key={id} value={id}>
                                {words}
                            </option>
                        ))}
                    </select>
                </label>
            )}
            {notes(summary, tier).map((note) => (
                <p key={note} className="muted">
                    {note}
                </p>
            ))}
        </>
    );
}
