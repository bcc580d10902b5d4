/*
 * Draws the form in which a storage account is added or changed, with access by signing in, by key
 * or by address. The draft shown is worked out from the tab's state and the saved account, and
 * edits to it go through put, which stores the next draft and ends a trial of the former one.
 * Typed secrets are kept apart from the draft, under the tab's id. Text that holds several values
 * at once goes through takeText, which replaces draft and secrets together. Saving and trying both
 * start from the draft as it stands.
 */
import { useEffect, useRef, useState, type ReactNode } from "react";
import { azureEnvironments, type AzureEnvironmentId } from "../../backend/azure-environments/azureEnvironments.ts";
import { readAccountText } from "../../backend/azure-storage/accounts/readAccountText.ts";
import type { StorageService } from "../../backend/azure-storage/accounts/storageAccount.ts";
import { ChoiceRow, SecretRow, TextRow } from "../pieces/formRows.tsx";
import { TrialButton } from "../pieces/TrialButton.tsx";
import { useConnectionStore } from "../connections/connectionStore.ts";
import { setTabSubject, writeTabText } from "../stores/workspaceStore.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import {
    addressText,
    changedWay,
    currentDraft,
    isComplete,
    nameOf,
    wayOf,
    ways,
    type AccountDraft,
    type AccountFormState,
    type Way,
} from "./accountDraft.ts";
import { saveDraft, saveOffered, setSecrets, stopTrial, tryDraft, useFormWork } from "./accountForms.ts";
import { azureRequests, useAzureSettings } from "./azureSettings.ts";
import { OfferedAccounts } from "./OfferedAccounts.tsx";
import { signatureHint } from "./signatureHint.ts";
import { SigningInView } from "./SigningInView.tsx";
import { useSigningIn } from "./signingIn.ts";
import { SignInRows } from "./SignInRows.tsx";
import { savedAccountOf, useStorageAccounts } from "./storageAccounts.ts";
import { TrialView } from "./TrialView.tsx";
import "../connections/connections.css";

/**
 * Gives the cloud row its choices, from id to name. Object.fromEntries forgets which keys it was
 * given, hence the cast.
 */
const clouds = Object.fromEntries(Object.entries(azureEnvironments).map(([id, { name }]) => [id, name])) as Record<
    AzureEnvironmentId,
    string
>;

/**
 * The Record type demands a label for each service, so a new service without one doesn't compile.
 */
const serviceNames: Record<StorageService, string> = {
    blob: "Containers at",
    dfs: "Data Lake at",
    file: "File shares at",
    queue: "Queues at",
    table: "Tables at",
};

/** A field that splits the text given to it into several values: immediately after pasting, or when it loses the focus. */
function TextToRead({ onText, value, onValue, ...row }: Parameters<typeof TextRow>[0] & { onText: (text: string) => boolean }): ReactNode {
    // The answer of onText matters for pasting alone; on leaving the field it is dropped. Both
    // handlers stand after the spread, so handlers of the same name from the caller would be
    // replaced.
    return (
        <TextRow
            {...row}
            data-focus
            value={value}
            onValue={onValue}
            onBlur={({ target }) => void onText(target.value)}
            onPaste={(event) => {
                // Once the text is taken, its values are already in the form, and the paste itself
                // is held back. Otherwise the browser pastes as usual and the text arrives through
                // onValue.
                if (onText(event.clipboardData.getData("text"))) {
                    event.preventDefault();
                }
            }}
        />
    );
}

export default function AccountForm({ id, state, setState }: TabProps<AccountFormState>): ReactNode {
    const saved = useStorageAccounts((accounts) => savedAccountOf(state.draft.id, accounts));
    const draft = currentDraft(state, saved);
    const { secrets, trial } = useFormWork(id);
    const signingIn = useSigningIn(id);
    // A draft can name a sign-in that isn't among the known ones; it then counts as not signed in.
    const isSignedIn = useAzureSettings(({ signIns }) => signIns.some((one) => one.id === draft.signIn));
    // While this holds, the rows for account and name are left out. Past it, the draft's sign-in
    // has been found among the known ones, which is why OfferedAccounts can take it as set.
    const isOnlySigningIn = draft.access === "signIn" && !isSignedIn;
    const whyNoKeyring = useConnectionStore((state) => state.whyNoKeyring);
    // What stands in the address field while it is being typed, since half an address can't be
    // split into a draft. When undefined, the field shows the draft's own address.
    const [typed, setTyped] = useState<string>();
    const title = saved?.name ?? "New storage account";
    const way = wayOf(draft);
    // Signing in takes minutes, and the user may change the form in the meantime.
    const latest = useRef(draft);
    // The choose callback given to SignInRows reads this ref. A sign-in that ends later is thus
    // added to the draft of that moment, not to the one from the render in which the callback was
    // made, which would undo the edits in between.
    useEffect(() => {
        latest.current = draft;
    }, [draft]);
    useEffect(() => setTabSubject(id, title), [id, title]);

    // The outcome of a trial holds for the values it was started with, so a change to the draft or
    // the key ends it. Without a trial there is nothing to do.
    function outdateTrial(): void {
        if (trial) {
            stopTrial(id);
        }
    }

    function put(next: AccountDraft): void {
        // The saved account is stored along with the draft as its base, and currentDraft above is
        // given both again at the next render.
        setState({ draft: next, base: saved });
        // A closed tab can only be reopened if it has a text.
        writeTabText(id, () => title);
        outdateTrial();
    }
    // Builds on the draft of this render. Two calls in one event wouldn't add up, as the second
    // would start from the old draft and lose the first one's changes; fields that change together
    // belong in one call.
    const change = (changes: Partial<AccountDraft>): void => put({ ...draft, ...changes });

    function takeText(text: string): boolean {
        // From here on the field shows the draft's address again, even if the text can't be read.
        // After a paste that wasn't taken, onValue sets the typed text anew.
        setTyped(undefined);
        const given = readAccountText(text);
        // If the address hasn't changed, the draft stays as it is.
        if (!given || text === addressText(draft)) {
            // Leaving the field untouched hands in the very same text. Going on would replace the
            // secrets and end a trial although nothing was edited.
            return false;
        }
        // Apart from id, name and assistant, everything comes from the text, so endpoints or a
        // sign-in of the former draft don't linger. The account from the text is spread last and
        // wins where both have a field.
        put({ id: draft.id, name: draft.name, assistant: draft.assistant, ...given.account });
        setSecrets(id, given.secrets);
        return true;
    }

    function choose(next: Way): void {
        // The draft and the secrets for the new way come from one result and are set together, so
        // that they match.
        const changed = changedWay(draft, next);
        put(changed.draft);
        setSecrets(id, changed.secrets);
    }

    function changeCloud(environment: AzureEnvironmentId): void {
        // Read once through getState, as a handler needs no subscription. The first sign-in known
        // for the cloud is taken over; if there is none, signIn becomes undefined and the form
        // goes back to just signing in.
        const known = useAzureSettings.getState().signIns.find((one) => one.environment === environment);
        // With the other ways only the environment changes, as spreading false adds nothing. When
        // signing in, the endpoints go too, since they belong to an account of the former cloud.
        change({ environment, ...(way === "signIn" && { signIn: known?.id, endpoints: undefined }) });
        void azureRequests.use(environment);
    }

    // Used in two places that exclude each other: when signing in, and with a key as long as the
    // draft has no endpoints.
    const cloudRow = <ChoiceRow label="Cloud" choices={clouds} value={draft.environment} onValue={changeCloud} />;
    // A trial that has found something or failed is over, but it stays so that TrialView can show
    // how it ended.
    const isTrying = trial !== undefined && !trial.found && !trial.failure;
    // OfferedAccounts has the sign-in and whether one is under way in its key, so it is mounted
    // anew when either changes. A draft with endpoints gets a row for each, except with an
    // address. At the bottom, a running sign-in takes the place of the trial.
    return (
        <div className="scroll" data-region="content">
            <form
                className="connect-form"
                onSubmit={(event) => {
                    // Keeps the browser from submitting the form itself and loading the page anew.
                    // Enter in a text field leads here too, but not while Save is disabled for an
                    // incomplete draft.
                    event.preventDefault();
                    void saveDraft(id, draft);
                }}
            >
                <section className="form">
                    <div className="form-row">
                        <span className="form-label">Access</span>
                        <div className="segments" role="radiogroup" aria-label="Access">
                            {Object.entries(ways).map(([one, words]) => (
                                <label key={one}>
                                    <input type="radio" name={`way ${id}`} checked={one === way} onChange={() => choose(one as Way)} />
                                    {words}
                                </label>
                            ))}
                        </div>
                    </div>
                    {way === "signIn" && (
                        <>
                            {cloudRow}
                            <SignInRows
                                tabId={id}
                                environment={draft.environment}
                                chosen={draft.signIn}
                                choose={(signIn) => put({ ...latest.current, signIn })}
                            />
                        </>
                    )}
                    {way === "address" ? (
                        <TextToRead
                            label="Address"
                            value={typed ?? addressText(draft)}
                            placeholder="https://shopfiles.blob.core.windows.net/invoices?sv=…"
                            hint={signatureHint(secrets.signature, saved?.hasSecret)}
                            onValue={setTyped}
                            onText={takeText}
                        />
                    ) : isOnlySigningIn ? undefined : (
                        <>
                            <TextToRead
                                label="Account"
                                value={draft.account}
                                hint="Its name, or a connection string to paste"
                                // The endpoints belong to the previously chosen account.
                                onValue={(account) => change({ account, ...(way === "signIn" && { endpoints: undefined }) })}
                                onText={takeText}
                            />
                            {way === "signIn" ? (
                                <OfferedAccounts
                                    // Signing in again may give access to more accounts.
                                    key={`${draft.signIn} ${signingIn === undefined}`}
                                    signIn={draft.signIn!}
                                    typed={draft.account}
                                    choose={({ name, endpoints }) => change({ account: name, endpoints })}
                                    addAll={(offered) => void saveOffered(id, draft, offered)}
                                />
                            ) : (
                                <SecretRow
                                    label="Key"
                                    typed={secrets.key}
                                    isKept={saved?.access === "key" && saved.hasSecret}
                                    onValue={(key) => {
                                        // Undefined is passed on as no key at all, not as a key
                                        // without a value.
                                        setSecrets(id, key === undefined ? {} : { key });
                                        // The key isn't part of the draft and doesn't pass through
                                        // put, so the trial has to be ended here.
                                        outdateTrial();
                                    }}
                                    whyNoKeyring={whyNoKeyring}
                                />
                            )}
                        </>
                    )}
                    {way !== "address"
                        && Object.entries(draft.endpoints ?? {}).map(([service, endpoint]) => (
                            <TextRow
                                key={service}
                                label={serviceNames[service as StorageService]}
                                value={endpoint}
                                onValue={(address) => change({ endpoints: { ...draft.endpoints, [service]: address } })}
                            />
                        ))}
                    {way === "key" && !draft.endpoints && cloudRow}
                    {!isOnlySigningIn && (
                        <TextRow
                            label="Name"
                            value={draft.name}
                            placeholder={nameOf({ ...draft, name: "" })}
                            onValue={(name) => change({ name: name || undefined })}
                        />
                    )}
                    <footer>
                        <button type="submit" className="push-button" disabled={!isComplete(draft)}>
                            Save
                        </button>
                        <TrialButton
                            isTrying={isTrying}
                            isComplete={isComplete(draft)}
                            start={() => void tryDraft(id, draft)}
                            stop={() => stopTrial(id)}
                        />
                    </footer>
                </section>
                {signingIn ? <SigningInView tabId={id} state={signingIn} /> : trial && <TrialView trial={trial} />}
            </form>
        </div>
    );
}
