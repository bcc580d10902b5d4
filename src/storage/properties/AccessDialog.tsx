import { Dialog } from "radix-ui";
import { useEffect, useState, type ReactNode } from "react";
import type { PublicAccess, ReadAcl } from "../../../backend/azure-storage/properties/resourceAclPort.ts";
import { ChoiceRow } from "../../pieces/formRows.tsx";
import { IconButton } from "../../pieces/buttons.tsx";
import { Icon } from "../../pieces/Icon.tsx";
import { Ring } from "../../pieces/Signs.tsx";
import { tell } from "../../pieces/toasts.tsx";
import {
    accessDraft,
    limitText,
    mostPolicies,
    newPolicy,
    policyNote,
    policyProblem,
    rebase,
    wantedAccess,
    withClock,
    type AccessDraft,
    type Limit,
    type PolicyDraft,
} from "./accessDraft.ts";
import { ClockChoice } from "./ClockChoice.tsx";
import { DialogFrame } from "./DialogFrame.tsx";
import { permissionLetters, withPermission } from "./permissionWords.ts";
import { propertyRequests } from "./propertyRequests.ts";
import { closeWhenDone } from "./storageDialogs.ts";
import type { Clock } from "./typedMoments.ts";
import { RefusedChange, type Refusal } from "./RefusedChange.tsx";

const publicAccesses: Record<PublicAccess, string> = {
    none: "Nobody",
    blob: "Anyone who knows a file's address",
    container: "Everybody, with the list of all files",
};

/** The others are shown where a policy has them. */
const usualLetters = "rlcwd";

interface PolicyProps {
    policy: PolicyDraft;
    draft: AccessDraft;
    clock: Clock;
    /** Nothing takes it away. */
    change: (policy: PolicyDraft | undefined) => void;
}

function PolicyFields({ policy, draft, clock, change }: PolicyProps): ReactNode {
    const problem = policyProblem(policy, draft, clock);
    const note = problem ?? policyNote(policy, clock);
    const time = (limit: Limit, label: string): ReactNode => (
        <label>
            <small>{label}</small>
            <input
                className="field"
                value={limitText(policy, limit, clock)}
                autoComplete="off"
                onChange={({ target: { value } }) => change({ ...policy, [limit]: value })}
            />
        </label>
    );
    return (
        <li className="policy" aria-label={policy.id || "New policy"}>
            <div className="policy-fields">
                <label>
                    <small>Name</small>
                    <input
                        className="field"
                        autoFocus={policy.before === undefined}
                        value={policy.id}
                        autoComplete="off"
                        spellCheck={false}
                        onChange={({ target: { value } }) => change({ ...policy, id: value })}
                    />
                </label>
                {time("startsOn", "From")}
                {time("expiresOn", "Until")}
                <IconButton icon="delete" label={`Remove ${policy.id || "this policy"}`} onClick={() => change(undefined)} />
            </div>
            <div className="sign-allows" role="group" aria-label="Allows">
                {permissionLetters
                    .filter(([letter]) => usualLetters.includes(letter) || policy.before?.permissions?.includes(letter))
                    .map(([letter, word]) => (
                        <label key={letter} className="check">
                            <input
                                type="checkbox"
                                checked={policy.permissions.includes(letter)}
                                onChange={({ target: { checked } }) =>
                                    change({ ...policy, permissions: withPermission(policy.permissions, letter, checked) })
                                }
                            />
                            {word.charAt(0).toUpperCase() + word.slice(1)}
                        </label>
                    ))}
            </div>
            {note !== undefined && <small className={problem === undefined || policy.id === "" ? "" : "failed"}>{note}</small>}
        </li>
    );
}

interface AccessProps {
    account: string;
    container: string;
    read: ReadAcl;
    /** Reads the list anew. */
    readAgain: () => Promise<ReadAcl | undefined>;
}

function Access({ account, container, read, readAgain }: AccessProps): ReactNode {
    const [draft, setDraft] = useState(() => accessDraft(read));
    const [clock, setClock] = useState<Clock>("own");
    const [failure, setFailure] = useState<Refusal>();
    const [isSaving, setSaving] = useState(false);
    const { publicAccess, policies } = draft;
    const isReadable = policies.every((policy) => policyProblem(policy, draft, clock) === undefined);
    const wanted = isReadable ? wantedAccess(draft, clock) : undefined;
    const isChanged = JSON.stringify(wanted) !== JSON.stringify({ publicAccess: read.publicAccess, policies: read.policies });
    const lost = read.policies.filter(({ id }) => !policies.some((policy) => policy.id.trim() === id)).map(({ id }) => id);

    const change = (at: number, policy: PolicyDraft | undefined): void =>
        setDraft({ ...draft, policies: policies.toSpliced(at, 1, ...(policy ? [policy] : [])) });

    async function save(): Promise<void> {
        setSaving(true);
        setFailure(undefined);
        const close = closeWhenDone();
        try {
            await propertyRequests.writeAcl(account, container, read, wanted!);
            close();
            tell(`Access to ${container} has been changed. It may take half a minute to take effect.`);
        } catch (error) {
            setFailure(error as Error);
            setSaving(false);
        }
    }

    async function takePresent(): Promise<void> {
        const present = await readAgain();
        if (present) {
            setDraft(rebase(draft, read, present));
            setFailure(undefined);
        }
    }

    return (
        <form
            onSubmit={(event) => {
                event.preventDefault();
                void save();
            }}
        >
            <div className="form">
                <ChoiceRow
                    label="Without signing in"
                    choices={publicAccesses}
                    value={publicAccess}
                    onValue={(value) => setDraft({ ...draft, publicAccess: value })}
                />
            </div>
            <div className="policies-head">
                <h3>Stored policies</h3>
                <small>Signed addresses can refer to them, and expire with them.</small>
                <ClockChoice
                    clock={clock}
                    choose={(next) => {
                        setDraft(withClock(draft, clock, next));
                        setClock(next);
                    }}
                />
            </div>
            <ul className="policies">
                {policies.map((policy, at) => (
                    <PolicyFields key={policy.key} {...{ policy, draft, clock }} change={(next) => change(at, next)} />
                ))}
            </ul>
            <button
                type="button"
                className="quiet-button"
                disabled={policies.length >= mostPolicies}
                data-hint={policies.length >= mostPolicies ? `A container has ${mostPolicies} at most.` : undefined}
                onClick={() => setDraft({ ...draft, policies: [...policies, newPolicy()] })}
            >
                <Icon name="add" />
                New policy
            </button>
            {lost.length > 0 && <p className="warning">Addresses that refer to {lost.join(", ")} stop working.</p>}
            {failure && <RefusedChange refusal={failure} takePresent={takePresent} />}
            <footer>
                <Dialog.Close type="button" className="plain-button">
                    Leave it as it is
                </Dialog.Close>
                <button type="submit" className="push-button" disabled={!wanted || !isChanged || isSaving}>
                    Save
                </button>
            </footer>
        </form>
    );
}

export default function AccessDialog({ account, container }: { account: string; container: string }): ReactNode {
    const [read, setRead] = useState<ReadAcl>();
    const [failure, setFailure] = useState<string>();

    async function readAcl(): Promise<ReadAcl | undefined> {
        try {
            const present = await propertyRequests.readAcl(account, container);
            setRead(present);
            return present;
        } catch (error) {
            setFailure((error as Error).message);
            return undefined;
        }
    }
    useEffect(() => {
        void readAcl();
        // eslint-disable-next-line react-hooks/exhaustive-deps
    }, [account, container]);

    return (
        <DialogFrame title={`Who can access ${container}?`} className="access-dialog">
            {failure === undefined ? (
                read ? (
                    <Access {...{ account, container, read }} readAgain={readAcl} />
                ) : (
                    <p className="dialog-waiting">
                        <Ring /> Reading who can access it
                    </p>
                )
            ) : (
                <>
                    <p>{failure}</p>
                    <footer>
                        <Dialog.Close className="plain-button">Stay</Dialog.Close>
                    </footer>
                </>
            )}
        </DialogFrame>
    );
}
