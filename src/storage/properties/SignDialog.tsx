/*
 * Lets the user create a signed address for a file, folder, container, share or account, and puts
 * it on the clipboard. `SignDialog` first asks the backend how the target can be signed, and shows
 * either the reason why it can't or the form `Terms`. The form derives the terms from its fields
 * and the chosen stored policy on each render, and checks them at once, so the button is enabled
 * only for terms without a known problem. Submitting signs, copies, and closes the dialog. If that
 * fails, it stays open with its entries.
 */
import { Dialog } from "radix-ui";
import { useEffect, useState, type ReactNode } from "react";
import { SAS_CHANNELS, type SasChoices, type SasRequests } from "../../../backend/azure-storage/sas/requests.ts";
import type { SasTarget, SasTerms } from "../../../backend/azure-storage/sas/sasPort.ts";
import { sasPermissions, targetKind, termsProblem, type SasTargetKind } from "../../../backend/azure-storage/sas/sasRules.ts";
import { nameOf } from "../../../backend/azure-storage/storageItems.ts";
import { backend } from "../../backend/index.ts";
import { ChoiceRow, Row } from "../../pieces/formRows.tsx";
import { Ring } from "../../pieces/Signs.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { useAzureSettings } from "../azureSettings.ts";
import { useStorageAccount } from "../storageAccounts.ts";
import { ClockChoice } from "./ClockChoice.tsx";
import { DialogFrame } from "./DialogFrame.tsx";
import { permissionWords } from "./permissionWords.ts";
import { closeWhenDone, openSignedAddress } from "./storageDialogs.ts";
import { distanceOf, otherClock, readMoment, writeMoment, type Clock } from "./typedMoments.ts";

const requests = backend.client<SasRequests>(SAS_CHANNELS);

const whatOpens: Record<SasTargetKind, string> = {
    file: "can access the file",
    folder: "can access everything in the folder",
    container: "can access everything in the container",
    share: "can access everything in the share",
    account: "can access everything in the account",
};

/** 6 pm in six days. A sign-in can't sign for more than seven days. */
function usualEnd(): string {
    // Uses the local clock: at 9:30 on 28 January, the result is 3 February at 18:00, as `setDate`
    // carries over into the next month. Even just after midnight, the end is only about six days
    // and 18 hours away, so it stays below the limit.
    const end = new Date();
    end.setDate(end.getDate() + 6);
    end.setHours(18, 0, 0, 0);
    return writeMoment(end.getTime(), "own");
}

/**
 * Explains how the address could be revoked if no stored policy is chosen. The hint about a policy
 * is given only for something in a container or the container itself, and only if the key signs.
 */
function takenBack(signedBy: SasChoices["signedBy"], { holder }: SasTarget): string {
    if (signedBy === "signIn") {
        return "Can't be revoked before it expires.";
    }
    const byPolicy = holder?.kind === "container" ? " With a stored policy it could." : "";
    return `Can't be revoked before it expires, unless the account's key is regenerated.${byPolicy}`;
}

/**
 * A stored policy may fix the permissions, the end, both or neither. What it fixes is shown as
 * text, and the rest stays editable. The user's own entries are kept in state meanwhile, so they
 * reappear when the policy is deselected.
 */
function Terms({ target, choices, name }: { target: SasTarget; choices: SasChoices; name: string }): ReactNode {
    const { signedBy, policies } = choices;
    const kind = targetKind(target);
    // All permissions are kept in one string. Ticking a box appends its letters and clearing it
    // cuts the same letters out, so their order follows the clicks: unticking and ticking "r"
    // again in "rw" gives "wr".
    const [allowed, setAllowed] = useState("r");
    // The function itself is passed, so React calls it only for the first render and typing isn't
    // overwritten by a new default.
    const [until, setUntil] = useState(usualEnd);
    const [clock, setClock] = useState<Clock>("own");
    const [policyId, setPolicyId] = useState("");
    const [isSigning, setSigning] = useState(false);
    const account = useStorageAccount(target.account);
    const user = useAzureSettings(({ signIns }) => signIns.find(({ id }) => id === account?.signIn)?.user);

    const policy = policies.find(({ id }) => id === policyId);
    const expiresOn = readMoment(until, clock);
    // Leaves out whatever the policy sets, as Azure refuses a signature that repeats a field of
    // its stored policy. With a policy that has only permissions, the terms consist of the typed
    // end and the policy's id.
    const terms: SasTerms = {
        ...(!policy?.permissions && { permissions: allowed }),
        ...(policy?.expiresOn === undefined && expiresOn !== undefined && { expiresOn }),
        ...(policy && { policy: policy.id }),
    };
    // Blank text isn't reported as unreadable but goes to `termsProblem` as terms without an end.
    // If the policy sets the end, the typed text doesn't matter, so even an invalid one must not
    // block the form.
    const isUnreadable = until.trim() !== "" && expiresOn === undefined && policy?.expiresOn === undefined;
    const problem = isUnreadable ? "This isn't a valid time. Write it like 2027-01-07 18:00." : termsProblem(terms, signedBy, policy);
    const policyEnd = policy?.expiresOn === undefined ? undefined : Date.parse(policy.expiresOn);

    // Keeps the moment and rewrites its text: 18:00 in a zone two hours ahead of UTC becomes 16:00
    // when switching to UTC. Text that can't be read as a time is left as typed, and is then read
    // by the new clock.
    function changeClock(next: Clock): void {
        setClock(next);
        if (expiresOn !== undefined) {
            setUntil(writeMoment(expiresOn, next));
        }
    }

    async function make(): Promise<void> {
        setSigning(true);
        // Called while this dialog is still the open one. The function it returns runs only after
        // the address has been copied.
        const close = closeWhenDone();
        try {
            // Deliberately not awaited here: waiting would delay the access to the clipboard
            // beyond the click. If signing fails, the promise in the clipboard item is rejected
            // and the write fails with it, so both kinds of failure reach the `catch`.
            const address = requests.sign(target, terms);
            // The clipboard can only be accessed right after the click, so it is given a promise.
            await navigator.clipboard.write([
                new ClipboardItem({ "text/plain": address.then((text) => new Blob([text], { type: "text/plain" })) }),
            ]);
            close();
            tell(`Copied the signed address for ${name}.`);
        } catch (error) {
            // Only a failure enables the button again. After success the dialog closes, and a
            // second address isn't wanted.
            setSigning(false);
            tell(`No address was created: ${(error as Error).message}`, { failed: true });
        }
    }

    // The keys are the values that `policyId` can take. The first entry signs without a policy, by
    // key or sign-in, and the others always use the key, since a stored policy can't be combined
    // with a sign-in.
    const signers = {
        "":
            signedBy === "key"
                ? `The key of ${account?.name ?? "the account"}`
                : user === undefined
                  ? "Your sign-in"
                  : `Your sign-in, ${user}`,
        ...Object.fromEntries(policies.map(({ id }) => [id, `The key, with the stored policy ${id}`])),
    };
    return (
        <form
            onSubmit={(event) => {
                // Without this, the browser would submit the form itself and reload the page.
                event.preventDefault();
                void make();
            }}
        >
            <div className="form">
                <div className="form-row">
                    <span className="form-label">Allows</span>
                    {policy?.permissions ? (
                        <span className="sign-fixed">{permissionWords(policy.permissions)}, as set by the policy</span>
                    ) : (
                        <div className="sign-allows" role="group" aria-label="Allows">
                            {sasPermissions[kind].map(({ letters, label }) => (
                                <label key={letters} className="check">
                                    <input
                                        type="checkbox"
                                        checked={allowed.includes(letters)}
                                        onChange={({ target: { checked } }) =>
                                            setAllowed(checked ? allowed + letters : allowed.replace(letters, ""))
                                        }
                                    />
                                    {label}
                                </label>
                            ))}
                        </div>
                    )}
                </div>
                {policyEnd === undefined ? (
                    <Row
                        label="Until"
                        hint={problem ? <span className="failed">{problem}</span> : expiresOn && otherClock(expiresOn, clock)}
                    >
                        {(id) => (
                            <div className="sign-until">
                                <input
                                    id={id}
                                    className="field"
                                    autoFocus
                                    autoComplete="off"
                                    value={until}
                                    aria-invalid={problem !== undefined}
                                    onChange={({ target: { value } }) => setUntil(value)}
                                />
                                <ClockChoice clock={clock} choose={changeClock} />
                            </div>
                        )}
                    </Row>
                ) : (
                    <div className="form-row">
                        <span className="form-label">Until</span>
                        <div>
                            <span className="sign-fixed">
                                {writeMoment(policyEnd, "own")}, {distanceOf(policyEnd)}, as set by the policy
                            </span>
                            {problem && <small className="failed">{problem}</small>}
                        </div>
                    </div>
                )}
                <ChoiceRow
                    label="Signed by"
                    choices={signers}
                    value={policyId}
                    onValue={setPolicyId}
                    hint={policy ? `Can be revoked by removing the policy ${policy.id}.` : takenBack(signedBy, target)}
                />
            </div>
            <footer>
                <Dialog.Close type="button" className="plain-button">
                    Don't create one
                </Dialog.Close>
                <button type="submit" className="push-button" disabled={problem !== undefined || isSigning}>
                    Create and copy it
                </button>
            </footer>
        </form>
    );
}

export default function SignDialog({ target }: { target: SasTarget }): ReactNode {
    const [choices, setChoices] = useState<SasChoices>();
    const [failure, setFailure] = useState<string>();
    useEffect(() => {
        requests.choices(target).then(setChoices, (error: Error) => setFailure(error.message));
    }, [target]);
    const account = useStorageAccount(target.account)?.name ?? "the account";
    // The most specific name wins: that of the path, then that of its holder, and the account's
    // only if the target has no holder.
    const name = target.holder ? (target.path ? nameOf(target.path) : target.holder.name) : account;
    // A failed request and an answer that names a problem are shown alike. Only the answer can
    // bring `instead`, another target for which an address can be created, so after a failed
    // request there is just the button to close.
    const problem = failure ?? choices?.problem;
    return (
        <DialogFrame title={`Create a signed address for ${name}`}>
            {problem === undefined ? (
                <>
                    <p>Anyone who has it {whatOpens[targetKind(target)]} without signing in.</p>
                    {choices ? (
                        <Terms target={target} choices={choices} name={name} />
                    ) : (
                        <p className="dialog-waiting">
                            <Ring /> Asking the account who can sign
                        </p>
                    )}
                </>
            ) : (
                <>
                    <p>{problem}</p>
                    <footer>
                        <Dialog.Close className="plain-button">Stay</Dialog.Close>
                        {choices?.instead && (
                            <button type="button" className="push-button" onClick={() => openSignedAddress(choices.instead!)}>
                                Create one for {choices.instead.holder!.name}…
                            </button>
                        )}
                    </footer>
                </>
            )}
        </DialogFrame>
    );
}
