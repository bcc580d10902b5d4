/*
 * Lets the user change who can read a container without signing in, and edit its stored policies.
 * The dialog first reads the present settings and then edits a draft of them, while the settings
 * as last read are kept beside it. Comparing the two shows whether there is anything to save and
 * which policies would be lost. If the settings are read again, the draft is moved onto the new
 * ones, so that edits are kept.
 */
import { useState, type ReactNode } from "react";
import type { PublicAccess, ReadAcl } from "../../../backend/azure-storage/properties/resourceAclPort.ts";
import { ChoiceRow } from "../../pieces/formRows.tsx";
import { IconButton } from "../../pieces/buttons.tsx";
import { Icon } from "../../pieces/Icon.tsx";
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
import { ChangeForm } from "./ChangeForm.tsx";
import { ClockChoice } from "./ClockChoice.tsx";
import { DialogFrame, ReadFirst } from "./DialogFrame.tsx";
import { permissionLetters, withPermission } from "./permissionWords.ts";
import { propertyRequests } from "./propertyRequests.ts";
import type { Clock } from "./typedMoments.ts";

const publicAccesses: Record<PublicAccess, string> = {
    none: "Nobody",
    blob: "Anyone who knows a file's address",
    container: "Everybody, with the list of all files",
};

/** Other permissions are only shown if a policy has them. */
const usualLetters = "rlcwd";

/**
 * A row has no state of its own. It receives the whole draft as well, because whether a policy is
 * valid is judged together with the draft it belongs to.
 */
interface PolicyProps {
    policy: PolicyDraft;
    draft: AccessDraft;
    /**
     * The clock that the texts of both time fields are written in.
     */
    clock: Clock;
    /** Called with undefined to remove the policy. */
    change: (policy: PolicyDraft | undefined) => void;
}

/**
 * One policy as a row of fields. Each edit passes a complete new policy to `change`, and nothing
 * is modified in place.
 */
function PolicyFields({ policy, draft, clock, change }: PolicyProps): ReactNode {
    const problem = policyProblem(policy, draft, clock);
    // A problem hides the ordinary note. It is styled as a failure only once the policy has a
    // name, so a row that was just added doesn't start out with an error.
    const note = problem ?? policyNote(policy, clock);
    // Both time fields share this. `limit` is also the property that is replaced, and the text is
    // stored as typed, so a half-written time stays in the field.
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

interface Place {
    account: string;
    container: string;
}

/**
 * Holds the form's state. `found` only provides the initial values: later readings come in through
 * `takePresent`.
 */
function Access({ account, container, found }: Place & { found: ReadAcl }): ReactNode {
    /** The access settings in the service. */
    const [read, setRead] = useState(found);
    // Passed as a function, so the draft is built on the first render only and not on each
    // keystroke.
    const [draft, setDraft] = useState(() => accessDraft(found));
    const [clock, setClock] = useState<Clock>("own");
    const { publicAccess, policies } = draft;
    // A single policy with a problem blocks saving altogether, as the access settings are written
    // as a whole.
    const isReadable = policies.every((policy) => policyProblem(policy, draft, clock) === undefined);
    // Undefined while a policy can't be read, so `maySave` has to check for it before `save` can
    // use it.
    const wanted = isReadable ? wantedAccess(draft, clock) : undefined;
    // Compares the settings as text, so both sides need their properties in the same order. An
    // undefined `wanted` counts as changed here, which is why `maySave` tests it separately.
    const isChanged = JSON.stringify(wanted) !== JSON.stringify({ publicAccess: read.publicAccess, policies: read.policies });
    // Policies that the service has but the draft no longer names. Renaming counts as losing: if
    // "team" becomes "staff", "team" is listed, because addresses refer to a policy by its name.
    // Spaces around a typed name are ignored.
    const lost = read.policies.filter(({ id }) => !policies.some((policy) => policy.id.trim() === id)).map(({ id }) => id);

    // Replaces the policy at this index, or removes it if there is none to put in its place. The
    // other policies keep their order.
    const change = (at: number, policy: PolicyDraft | undefined): void =>
        setDraft({ ...draft, policies: policies.toSpliced(at, 1, ...(policy ? [policy] : [])) });

    // Reads the settings again and carries the user's edits over to them. `read` is still the old
    // state here, which `rebase` needs to tell the user's edits from changes made elsewhere.
    async function takePresent(): Promise<void> {
        const present = await propertyRequests.readAcl(account, container);
        // Uses the draft at the time of the update, as the user may have typed while the request
        // was running.
        setDraft((now) => rebase(now, read, present));
        // From now on, changes and lost policies are judged against the new settings, and the next
        // save passes these along.
        setRead(present);
    }

    return (
        <ChangeForm
            draft={draft}
            save={async () => void (await propertyRequests.writeAcl(account, container, read, wanted!))}
            saved={() => tell(`Access to ${container} has been changed. It may take half a minute to take effect.`)}
            takePresent={takePresent}
            maySave={wanted !== undefined && isChanged}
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
                        // The typed times are converted from the old clock to the new one. Both
                        // states change in the same render, so the texts are never read with the
                        // wrong clock.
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
        </ChangeForm>
    );
}

/**
 * The form is rendered with the settings that were read, so its state can start from them
 * directly.
 */
export default function AccessDialog({ account, container }: Place): ReactNode {
    return (
        <DialogFrame title={`Who can access ${container}?`} className="access-dialog">
            <ReadFirst what="Reading who can access it" read={() => propertyRequests.readAcl(account, container)}>
                {(found) => <Access {...{ account, container, found }} />}
            </ReadFirst>
        </DialogFrame>
    );
}
