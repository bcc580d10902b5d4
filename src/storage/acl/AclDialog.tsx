/*
 * Lets the user change who can access a folder or file and, for a folder, carry the change on to
 * everything in it. The list is read first; Access then keeps it twice, as read for the state in
 * the service and as access for the user's edits. The difference between the two decides whether
 * saving is possible and which steps apply to the items below. The item's own list is saved
 * through ChangeForm, and only after that does changeBelow start on the rest.
 */
import { useEffect, useId, useState, type ReactNode } from "react";
import { accessListProblem, type ItemAccess } from "../../../backend/azure-storage/hns/accessList.ts";
import { aclRecursiveRequestProblem } from "../../../backend/azure-storage/hns/acl/aclStart.ts";
import { sameAccess } from "../../../backend/azure-storage/hns/hnsAclOps.ts";
import { isFolder, nameOf, type StorageHolder } from "../../../backend/azure-storage/storageItems.ts";
import { ChoiceRow, TextRow } from "../../pieces/formRows.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { counted as filesOf } from "../../pieces/shownTimes.ts";
import { storageFolders } from "../folder/folderLists.ts";
import { ChangeForm } from "../properties/ChangeForm.tsx";
import { DialogFrame, ReadFirst } from "../properties/DialogFrame.tsx";
import { entriesOf, rebase, stepsBelow, withDefaults, type Below } from "./aclDraft.ts";
import { AclRows } from "./AclRows.tsx";
import { changeBelow } from "./changeBelow.tsx";
import { lakeRequests } from "./lakeRequests.ts";
import "./storageAcl.css";

interface Place {
    holder: StorageHolder;
    path: string;
}

/**
 * The keys go to stepsBelow: "stay" gives no steps, "same" gives steps that remove or update just
 * the changed entries, and "whole" gives one step that sets the complete list.
 */
const belowWords: Record<Below, string> = {
    stay: "Leave their lists as they are",
    same: "Make the same changes in their lists",
    whole: "Replace their lists with this one",
};

/** Shows how many items are affected, so that nobody changes thousands of access lists by accident. */
function CountBelow({ holder, path }: Place): ReactNode {
    const [counted, setCounted] = useState<{ files: number; isWhole: boolean }>({ files: 0, isWhole: false });
    useEffect(() => {
        const counting = storageFolders.count(holder, [path]);
        // Each partial count replaces the one before. If counting fails, the rejection is ignored
        // and the last number stays with "so far", so it is not taken for the total.
        counting
            .onPart(({ files }) => setCounted({ files, isWhole: false }))
            .then(
                ({ files }) => setCounted({ files, isWhole: true }),
                () => {},
            );
        // Choosing "stay" again or closing the dialog removes this hint, and a long count should
        // not go on without it.
        return () => counting.cancel();
    }, [holder, path]);
    const files = filesOf(counted.files, "file");
    return counted.isWhole ? `${files}, and the folders between` : `${files} so far`;
}

function Access({ holder, path, found }: Place & { found: ItemAccess }): ReactNode {
    const group = useId();
    /** The access list in the service. */
    const [read, setRead] = useState(found);
    // Both states start with the same object, so edits must create a new one. Changing it in place
    // would change read as well, and nothing would count as changed.
    const [access, setAccess] = useState(found);
    // Picks which entries are shown and edited. Both sorts are in access.entries and are saved
    // together.
    const [isDefault, setDefault] = useState(false);
    const [below, setBelow] = useState<Below>("stay");
    const isOfFolder = isFolder(path);
    const isChanged = !sameAccess(read, access);
    // Worked out again on each render from the two lists, so an edit that is undone also
    // disappears from the steps.
    const steps = stepsBelow(read, access, below);
    // A problem in the list itself goes first. The limits for recursive changes matter only if
    // something below is to change.
    const problem =
        accessListProblem(access.entries) ?? (below === "stay" ? undefined : aclRecursiveRequestProblem({ folder: path, steps }));

    // isLeft means that the dialog was closed before the response arrived. The item itself has
    // been changed by then, but the items below are left alone, and the message says so if steps
    // had been chosen.
    function saved(isLeft: boolean): void {
        if (steps.length > 0 && !isLeft) {
            void changeBelow({ holder, folder: path, steps });
        } else {
            const stays = steps.length > 0 ? " Everything in it stays as it was." : "";
            tell(`Access to ${nameOf(path) || holder.name} has been changed.${stays}`);
        }
    }

    async function takePresent(): Promise<void> {
        const present = await lakeRequests.readAccess(holder, path);
        // Carries the user's changes over to the list that is now in the service. If the user
        // removed bob while somebody else set the owner to zoe, the result has zoe and no bob. The
        // read used here is still the old one, which rebase needs to tell the user's changes from
        // those of others.
        setAccess((now) => rebase(now, read, present));
        setRead(present);
    }

    // With "whole", an unchanged list may be saved too, since it still replaces the lists below.
    // Under the same conditions a problem is shown, so an untouched list brings no warning.
    return (
        <ChangeForm
            draft={access}
            save={() => lakeRequests.saveAccess(holder, path, read, access)}
            saved={saved}
            takePresent={takePresent}
            maySave={problem === undefined && (isChanged || below === "whole")}
            button={below === "stay" ? "Save" : "Save and change everything in it"}
        >
            <div className="form">
                <TextRow label="Owner" value={access.owner} onValue={(owner) => setAccess({ ...access, owner })} />
                <TextRow label="Owning group" value={access.group} onValue={(owners) => setAccess({ ...access, group: owners })} />
            </div>
            {isOfFolder && (
                <div className="acl-lists">
                    <div className="segments" role="radiogroup" aria-label="List">
                        {[false, true].map((one) => (
                            <label key={String(one)}>
                                <input type="radio" name={group} checked={isDefault === one} onChange={() => setDefault(one)} />
                                {one ? "New items in it" : "This folder"}
                            </label>
                        ))}
                    </div>
                    {isDefault && entriesOf(access, true).length > 0 && (
                        <button type="button" className="quiet-button" onClick={() => setAccess(withDefaults(access, false))}>
                            Go back to the default rights
                        </button>
                    )}
                </div>
            )}
            {isDefault && entriesOf(access, true).length === 0 ? (
                <p className="acl-usual">
                    New folders and files get the service's default rights.
                    <button type="button" className="plain-button" onClick={() => setAccess(withDefaults(access, true))}>
                        Start with this folder's rights
                    </button>
                </p>
            ) : (
                <AclRows access={access} isDefault={isDefault} isFolder={isOfFolder} change={setAccess} />
            )}
            {isOfFolder && (
                <div className="form">
                    <ChoiceRow
                        label="Everything in it"
                        choices={belowWords}
                        value={below}
                        onValue={setBelow}
                        hint={below !== "stay" && <CountBelow holder={holder} path={path} />}
                    />
                </div>
            )}
            {problem !== undefined && (isChanged || below === "whole") && <p className="warning">{problem}</p>}
        </ChangeForm>
    );
}

/** Shows and changes who can access a folder or file in a Data Lake. */
export default function AclDialog({ holder, path }: Place): ReactNode {
    // Access takes found as the initial value of its states, so it can be rendered only once the
    // list has been read. Where the path has no name of its own, the title shows the holder's.
    return (
        <DialogFrame title={`Who can access ${nameOf(path) || holder.name}?`} className="acl-dialog">
            <ReadFirst what="Reading its access list" read={() => lakeRequests.readAccess(holder, path)}>
                {(found) => <Access {...{ holder, path, found }} />}
            </ReadFirst>
        </DialogFrame>
    );
}
