/*
 * Decides which actions a content offers and how they are worded, without carrying them out. One
 * main step depends on whether the content is deleted, an older one or the current one, and the
 * tools for deleting, saving and reading are added to it. The context menu is built from the same
 * step and tools, so a condition changed here applies there too. An action that isn't possible
 * right now stays visible with a reason in `why`.
 */
import type { FileContent } from "../../../backend/azure-storage/history/historyPort.ts";
import type { SoftDeletePolicy } from "../../../backend/azure-storage/history/policy/softDeletePolicy.ts";
import { nameOf } from "../../../backend/azure-storage/storageItems.ts";
import { sizeText } from "../../files/fileFacts.ts";
import type { IconName } from "../../pieces/Icon.tsx";
import type { MenuEntries } from "../../pieces/menus.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import {
    bringBackDeleted,
    bringBackFile,
    makeCurrent,
    makeSnapshot,
    removeContent,
    saveContent,
    type FilePlace,
} from "./contentActions.ts";
import { contentName, dayName, kindOf, listed } from "./contentWords.ts";

export interface ContentGiven {
    place: FilePlace;
    contents: readonly FileContent[];
    /** The selected content. */
    content: FileContent;
    /**
     * Undefined if it isn't known, and then a deletion asks first.
     */
    policy: SoftDeletePolicy | undefined;
    /** Whether the panel shows the content itself. */
    isRead: boolean;
    setRead: (isRead: boolean) => void;
    /** Whether somebody else's lease prevents changes. */
    isBlocked: boolean;
    /** Selects the file's current content. */
    showFile: () => void;
}

/** The main action for the selected content, and what it does. */
export interface Step {
    text: string;
    button: string;
    run: () => Promise<unknown>;
    /** Why the action isn't available right now. */
    why?: string;
}

/** Includes the time if both are from the same day. */
const shortName = (one: FileContent, other: FileContent): string =>
    (dayName(one) === dayName(other) ? contentName(one) : dayName(one)).replace(/^./, (letter) => letter.toLowerCase());

/** Restoring affects all deleted contents at once, so the others are listed first. */
function returnOf(place: FilePlace, contents: readonly FileContent[], content: FileContent): Step {
    // Includes the content itself, as the button counts everything that returns. With three
    // deleted items it says three, while the text names the two others.
    const deleted = contents.filter((one) => one.deleted);
    // Compares objects, so `content` has to be taken from `contents` itself. An equal copy would
    // be listed among the others.
    const others = deleted.filter((one) => one !== content).map((one) => `the ${shortName(one, content)}`);
    // A deleted file and a deleted version or snapshot need different requests, and this decides
    // both the wording and the request.
    const itself = kindOf(content) === "file";
    return {
        text: itself
            ? `${nameOf(place.path)} comes back with its last content${others.length === 0 ? "" : `, together with ${listed(others)}`}.`
            : others.length === 0
              ? "It comes back as it was. Then it can be read or made the current one."
              : `The service brings back all deleted versions and snapshots of a file at once: this one and ${listed(others)}. Then each can be read or made the current one.`,
        button: itself ? "Restore the file" : `Restore ${counted(deleted.length, "deleted item")}`,
        run: () => (itself ? bringBackFile(place) : bringBackDeleted(place)),
    };
}

function promotionOf({ place, contents, content, isBlocked, showFile }: ContentGiven): Step {
    // Undefined if the file itself is deleted. Then the text speaks of the file coming back, and
    // no content has to be kept.
    const present = contents.find(({ isCurrent }) => isCurrent);
    // A current content without a version can't remain as one, so the text promises a snapshot
    // instead.
    const stays = present?.version === undefined ? "Its current content is kept as a snapshot" : "Its current content is kept as a version";
    const holds = `the content of this ${kindOf(content)} (${sizeText(content.size)})`;
    // If both reasons apply, the later spread replaces the earlier one, so the archive is named
    // and not the lease.
    return {
        text: present
            ? `${nameOf(place.path)} gets ${holds}. ${stays} (${sizeText(present.size)}).`
            : `${nameOf(place.path)} comes back with ${holds}.`,
        button: "Make it the current one",
        // The file's current content is only selected after a success. After a failure, the
        // selection stays where it was.
        run: async () => (await makeCurrent(place, content, present)) && showFile(),
        ...(isBlocked && { why: "Somebody else holds the file's lease" }),
        ...(content.tier === "Archive" && { why: "It is in the archive, and has to be moved to another tier first" }),
    };
}

/** Undefined for a file in a share, which has no earlier contents. */
export function stepOf(props: ContentGiven): Step | undefined {
    const { place, contents, content } = props;
    // Checked first, because a deleted content has to be restored before anything else can be done
    // with it.
    if (content.deleted) {
        return returnOf(place, contents, content);
    }
    if (!content.isCurrent) {
        return promotionOf(props);
    }
    return place.holder.kind === "share"
        ? undefined
        : {
              text: "A snapshot keeps the file's current content, whatever happens to the file later.",
              button: "Take a snapshot",
              // `isBlocked` isn't considered here, as a snapshot leaves the file's content
              // unchanged.
              run: () => makeSnapshot(place),
          };
}

/** Further actions for a content. */
export interface Tool {
    icon: IconName;
    label: string;
    /** Why the action isn't available right now. */
    why?: string;
    run: () => void;
}

/**
 * The count is taken before the deletion. The content must not be deleted yet, or it would count
 * as one of the others and prevent the offer to undo.
 */
export const removeGiven = ({ place, contents, content, policy }: ContentGiven): void =>
    void removeContent(place, content, policy, contents.filter((one) => one.deleted).length);

export function toolsOf(given: ContentGiven): Tool[] {
    const { place, content, policy, isRead, setRead } = given;
    // Nothing can be read, saved or deleted here until the content is restored, which is the main
    // step's job.
    if (content.deleted) {
        return [];
    }
    // False for other tiers, and spreading false adds nothing. Deleting doesn't get this reason,
    // so it remains possible in the archive.
    const archived = content.tier === "Archive" && { why: "It is in the archive, and can't be read from there" };
    // The current content can't be deleted here, only older ones. The dots in "Delete…" announce a
    // question and follow the same condition as in removeContent.
    return [
        ...(content.isCurrent
            ? []
            : [{ icon: "delete", label: policy?.days === undefined ? "Delete…" : "Delete", run: () => removeGiven(given) } as const]),
        { icon: "export", label: "Save", ...archived, run: () => void saveContent(place, content) },
        { icon: "view", label: isRead ? "Stop reading" : "Read", ...archived, run: () => setRead(!isRead) },
    ];
}

/** The same actions as a context menu. */
export function contentMenu(given: ContentGiven): MenuEntries {
    const step = stepOf(given);
    // The main step comes first, set off by null from the tools. These are reversed, so an older
    // content has Read, Save, Delete, with the deletion last. The long reasons are replaced by a
    // word or two for the menu.
    return [
        ...(step
            ? [
                  {
                      icon: "undo" as const,
                      label: step.button,
                      ...(step.why !== undefined && { why: "not now" }),
                      // The menu doesn't wait for the step to finish.
                      run: () => void step.run(),
                  },
                  null,
              ]
            : []),
        ...toolsOf(given)
            .toReversed()
            .map(({ why, ...tool }) => ({ ...tool, ...(why !== undefined && { why: "archived" }) })),
    ];
}
