/*
 * Shows the chosen content of a file with one main step and, unless it is deleted, tools to
 * delete, save or read it. The content's state picks the step: a deleted one is brought back, the
 * current one gets a snapshot, and an older one is made current. Each step carries its
 * explanation, its button and, where it can't be done, the reason, so the panel draws all three in
 * the same way. The work itself is done by the functions of `contentActions.ts`, and whether the
 * content is read is decided by the caller.
 */
import type { ReactNode } from "react";
import type { FileContent } from "../../backend/azure-storage/history/historyPort.ts";
import type { SoftDeletePolicy } from "../../backend/azure-storage/history/policy/softDeletePolicy.ts";
import { nameOf } from "../../backend/azure-storage/storageItems.ts";
import { sizeText } from "../files/fileFacts.ts";
import { Icon, type IconName } from "../pieces/Icon.tsx";
import { counted } from "../results/shownTimes.ts";
import {
    bringBackDeleted,
    bringBackFile,
    makeCurrent,
    makeSnapshot,
    removeContent,
    saveContent,
    type FilePlace,
} from "./contentActions.ts";
import { ContentReader } from "./ContentReader.tsx";
import { contentName, dayName, kindOf, listed } from "./contentWords.ts";

interface Props {
    place: FilePlace;
    contents: readonly FileContent[];
    /**
     * Has to be the very object from `contents`, not a copy: `returnOf` compares by identity, and
     * would otherwise name the chosen one among the others.
     */
    content: FileContent;
    /**
     * Without a number of days, or while the policy is undefined, the delete button's label ends
     * in an ellipsis.
     */
    policy: SoftDeletePolicy | undefined;
    /** Whether the panel shows what the content holds. */
    isRead: boolean;
    setRead: (isRead: boolean) => void;
    /** Whether somebody else's lease stands in the way of a change. */
    isBlocked: boolean;
    /** Chooses what the file holds now. */
    showFile: () => void;
}

/**
 * What the panel's main button does, together with the sentence that tells the user beforehand. A
 * `why` disables the button and becomes its hint.
 */
interface Step {
    text: string;
    button: string;
    run: () => unknown;
    /** Why it can't be done now. */
    why?: string;
}

/** With its time where both are of one day. */
const shortName = (one: FileContent, other: FileContent): string =>
    (dayName(one) === dayName(other) ? contentName(one) : dayName(one)).replace(/^./, (letter) => letter.toLowerCase());

/** All come back at once, so the others are named before. */
function returnOf(place: FilePlace, contents: readonly FileContent[], content: FileContent): Step {
    // With three deleted contents, the text names the other two, while the button of a version or
    // snapshot counts all three, since that is what comes back.
    const deleted = contents.filter((one) => one.deleted);
    const others = deleted.filter((one) => one !== content).map((one) => `the ${shortName(one, content)}`);
    // The deleted file itself is brought back by another action than its versions and snapshots,
    // and its button names the file instead of a count.
    const itself = kindOf(content) === "file";
    return {
        text: itself
            ? `${nameOf(place.path)} comes back with what it held${others.length === 0 ? "" : `, and with it ${listed(others)}`}.`
            : others.length === 0
              ? "It comes back as it was. Then it can be read or made the current one."
              : `The service brings back all deleted versions and snapshots of a file at once: this one and ${listed(others)}. Then each can be read or made the current one.`,
        button: itself ? "Bring back the file" : `Bring back ${counted(deleted.length, "deleted item")}`,
        run: () => void (itself ? bringBackFile(place) : bringBackDeleted(place)),
    };
}

/**
 * Offers to make an older version or snapshot the current content. If both reasons against it
 * apply, the archive is named, because it is spread last and overwrites the lease.
 */
function promotionOf({ place, contents, content, isBlocked, showFile }: Props): Step {
    // Undefined when the file has no current content, for example because it is deleted. Then
    // nothing is replaced, and the text says that the file comes back.
    const present = contents.find(({ isCurrent }) => isCurrent);
    // What is replaced stays in either case. A current content without a version number has no
    // version to stay as, so the text promises a snapshot.
    const stays = present?.version === undefined ? "What it holds now stays as a snapshot" : "What it holds now stays as a version";
    const holds = `what this ${kindOf(content)} holds (${sizeText(content.size)})`;
    return {
        text: present
            ? `${nameOf(place.path)} gets ${holds}. ${stays} (${sizeText(present.size)}).`
            : `${nameOf(place.path)} comes back with ${holds}.`,
        button: "Make it the current one",
        // The view moves to the file's current content only if `makeCurrent` reports success.
        // Otherwise the chosen content stays in view.
        run: async () => (await makeCurrent(place, content, present)) && showFile(),
        ...(isBlocked && { why: "Somebody else holds the file's lease" }),
        ...(content.tier === "Archive" && { why: "It lies in the archive, and has to be moved to another tier first" }),
    };
}

/**
 * A `why` disables the button and takes the place of the hint, so the user learns the reason where
 * the explanation would be. Without a hint the label serves as one, which matters when the text is
 * left out.
 */
interface ToolProps {
    icon: IconName;
    label: string;
    hint?: string;
    why?: string;
    run: () => void;
}

/** Where there is little room, only its picture is left. */
const Tool = ({ icon, label, hint = label, why, run }: ToolProps): ReactNode => (
    <button type="button" className="quiet-button" aria-label={label} disabled={why !== undefined} data-hint={why ?? hint} onClick={run}>
        <Icon name={icon} />
        <span>{label}</span>
    </button>
);

/** What the chosen content is, and what will happen to it. */
export function ContentPanel(props: Props): ReactNode {
    const { place, contents, content, policy, isRead, setRead } = props;
    const { deleted, isCurrent, tier } = content;
    // Deletion is tested first, so a content that is both deleted and current is brought back and
    // gets no snapshot. Somebody else's lease disables only the step from `promotionOf`.
    const step: Step = deleted
        ? returnOf(place, contents, content)
        : isCurrent
          ? {
                text: "A snapshot keeps what the file holds now, whatever happens to the file later.",
                button: "Take a snapshot",
                run: () => void makeSnapshot(place),
            }
          : promotionOf(props);
    // Saving and reading both need the bytes, so the archive disables both. It also hides the
    // reader if `isRead` is still set from a content chosen before.
    const isArchived = tier === "Archive";
    const why = isArchived ? "It lies in the archive, and can't be read from there" : undefined;
    return (
        <section className="panel content-panel" data-region="panel" aria-label="The chosen content">
            <div className="panel-head">
                <h2>
                    {contentName(content)}
                    {deleted && ", deleted"}
                </h2>
                <span className="push" />
                {!deleted && (
                    <>
                        {!isCurrent && (
                            <Tool
                                icon="delete"
                                label={policy?.days === undefined ? "Delete…" : "Delete"}
                                run={() => void removeContent(place, content, policy, contents.filter((one) => one.deleted).length)}
                            />
                        )}
                        <Tool
                            icon="export"
                            label="Save"
                            hint="Save it in your downloads"
                            why={why}
                            run={() => void saveContent(place, content)}
                        />
                        <Tool icon="view" label={isRead ? "Stop reading" : "Read"} why={why} run={() => setRead(!isRead)} />
                    </>
                )}
                <button
                    type="button"
                    className={isCurrent ? "plain-button" : "push-button"}
                    disabled={step.why !== undefined}
                    data-hint={step.why}
                    onClick={() => void step.run()}
                >
                    {step.button}
                </button>
            </div>
            <p className="content-step">{step.text}</p>
            {isRead && !deleted && !isArchived && (
                <ContentReader place={place} content={content} present={contents.find((one) => one.isCurrent)} />
            )}
        </section>
    );
}
