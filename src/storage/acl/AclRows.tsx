/*
 * Shows the entries of an access list as a table with a checkbox for each right, and below it the
 * inputs for a new user or group. The list is not kept here: an edit makes a new ItemAccess with a
 * function of aclDraft and passes it to change, and the result comes back through the access prop.
 * Only the kind and id of an entry that is still being typed are local state.
 */
import { useId, useState, type ReactNode } from "react";
import { entryKey, type AclEntry, type ItemAccess } from "../../../backend/azure-storage/hns/accessList.ts";
import { IconButton } from "../../pieces/buttons.tsx";
import { Icon } from "../../pieces/Icon.tsx";
import { entriesOf, leftByMask, letters, withNamed, withoutEntry, withRight, type Right } from "./aclDraft.ts";

interface RowsProps {
    access: ItemAccess;
    /** Whether these are the default entries for new items. */
    isDefault: boolean;
    isFolder: boolean;
    /**
     * Expects the complete new access, with the owners and the entries that are not shown, and not
     * just the changed entry.
     */
    change: (access: ItemAccess) => void;
}

const unnamed: Record<AclEntry["subject"], string> = { user: "Owner", group: "Owning group", mask: "Mask", other: "All others" };
/**
 * Only users and groups can be named by an id. This is what the non-null assertion in whoOf relies
 * on.
 */
const named: Partial<Record<AclEntry["subject"], string>> = { user: "User", group: "Group" };

/** The third permission has a different meaning for folders and files. */
const wordsOf = (isFolder: boolean): Record<Right, string> => ({ r: "Read", w: "Write", x: isFolder ? "Enter" : "Run" });

/**
 * An empty id marks the entries that belong to the item itself. A user entry with id "" is shown
 * as "Owner", and one with id "bob" as "User" with "bob" beside it.
 */
function whoOf({ subject, id }: AclEntry): { word: string; detail: string } {
    return id === ""
        ? { word: unnamed[subject], detail: subject === "mask" ? "the maximum for groups and named users" : "" }
        : { word: named[subject]!, detail: id };
}

/** "The mask allows only read and enter" */
function maskNote(left: string, words: Record<Right, string>): string {
    // For a folder, "-wx" becomes "write and enter". In "---" no letter is found, so the other
    // sentence is used.
    const rights = letters.filter((letter) => left.includes(letter)).map((letter) => words[letter].toLowerCase());
    return rights.length === 0 ? "The mask removes all of it" : `The mask allows only ${rights.join(" and ")}`;
}

function NewEntry({ access, isDefault, change }: RowsProps): ReactNode {
    const group = useId();
    const [subject, setSubject] = useState<"user" | "group">("user");
    const [id, setId] = useState("");
    // Trimmed and in lower case, so that the same id typed with capitals or blanks around it is
    // recognized as a duplicate.
    const who = { isDefault, subject, id: id.trim().toLowerCase() };
    // The new entry has no rights yet, so it is compared by its key. An existing entry counts as a
    // duplicate whatever its rights are.
    const isThere = access.entries.some((entry) => entryKey(entry) === entryKey(who));
    const problem = who.id === "" ? "Type an object id first." : isThere ? "It is already in the list." : undefined;

    function add(): void {
        // The disabled button does not stop the Enter key, which also calls this function, so the
        // check is needed here too.
        if (problem === undefined) {
            change(withNamed(access, who));
            // The kind stays selected, so several users or groups can be added one after the
            // other.
            setId("");
        }
    }

    return (
        <div className="acl-new">
            <div className="segments" role="radiogroup" aria-label="Kind">
                {(["user", "group"] as const).map((one) => (
                    <label key={one}>
                        <input type="radio" name={group} checked={subject === one} onChange={() => setSubject(one)} />
                        {named[one]}
                    </label>
                ))}
            </div>
            <input
                className="field"
                autoFocus
                aria-label="Object id"
                placeholder="Object id in Microsoft Entra"
                value={id}
                autoComplete="off"
                spellCheck={false}
                onChange={({ target: { value } }) => setId(value)}
                onKeyDown={(event) => {
                    if (event.key === "Enter") {
                        // Enter in a text field can submit a surrounding form. Here it should only
                        // add the entry.
                        event.preventDefault();
                        add();
                    }
                }}
            />
            <button type="button" className="quiet-button" disabled={problem !== undefined} data-hint={problem} onClick={add}>
                <Icon name="add" />
                Add
            </button>
        </div>
    );
}

/** An access list with a checkbox for each permission. */
export function AclRows(props: RowsProps): ReactNode {
    const { access, isDefault, isFolder, change } = props;
    const entries = entriesOf(access, isDefault);
    const words = wordsOf(isFolder);
    // Looks only at the entries shown, so a user named among the default entries does not hold the
    // mask of the folder's own list.
    const namesAnybody = entries.some(({ id }) => id !== "");
    return (
        <>
            <table className="acl-rows">
                <thead>
                    <tr>
                        <th scope="col">Who</th>
                        {letters.map((letter) => (
                            <th key={letter} scope="col">
                                {words[letter]}
                            </th>
                        ))}
                        <td />
                    </tr>
                </thead>
                <tbody>
                    {entries.map((entry) => {
                        const { word, detail } = whoOf(entry);
                        // Is undefined if the mask takes nothing away. An entry "r-x" under the
                        // mask "rw-" gives "r--", and the note then says "only read".
                        const left = leftByMask(entry, access);
                        // Named entries can always go. The mask can go once nobody is named any
                        // more, as named entries need one; the owner, the owning group and all
                        // others have to stay.
                        const canGo = entry.id !== "" || (entry.subject === "mask" && !namesAnybody);
                        return (
                            <tr key={entryKey(entry)}>
                                <th scope="row">
                                    {word} <small className="selectable">{detail}</small>
                                    {left !== undefined && <small className="acl-masked">{maskNote(left, words)}</small>}
                                </th>
                                {letters.map((letter) => (
                                    <td key={letter}>
                                        <input
                                            type="checkbox"
                                            aria-label={`${words[letter]}: ${word} ${detail}`.trim()}
                                            checked={entry.rights.includes(letter)}
                                            onChange={({ target: { checked } }) => change(withRight(access, entry, letter, checked))}
                                        />
                                    </td>
                                ))}
                                <td>
                                    {canGo && (
                                        <IconButton
                                            icon="delete"
                                            label={`Remove ${detail && entry.id !== "" ? detail : word}`}
                                            onClick={() => change(withoutEntry(access, entry))}
                                        />
                                    )}
                                </td>
                            </tr>
                        );
                    })}
                </tbody>
            </table>
            <NewEntry {...props} />
        </>
    );
}
