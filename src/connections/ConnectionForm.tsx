/*
 * Shows the form of a connection tab and turns edits into a new draft. The draft lives in the
 * tab's state, while typed secrets and the current trial are kept outside it under the tab's id.
 * Rows report partial changes, which are merged into the draft and may drop a trial result that no
 * longer fits. A complete address can change draft and secrets at once. The diagnosis of a trial
 * appears with the fields, and a remedy chosen there edits the draft and starts the next trial.
 */
import { useEffect, useState, type ClipboardEvent, type ReactNode } from "react";
import type { Remedy } from "../../backend/connection-diagnostics/connectionDiagnosticsServiceTypes.ts";
import { readAddress, type Address } from "../../backend/connections/readAddress.ts";
import type { ConnectionSecrets, SavedConnection } from "../../backend/connections/savedConnection.ts";
import { engineIds, engines, type EngineId } from "../../language/engines.ts";
import { AssistantRows } from "../assistant/AssistantRows.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { setTabSubject, writeTabText } from "../stores/workspaceStore.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import {
    currentDraft,
    isComplete,
    isThisComputer,
    nameOf,
    serverText,
    tlsOf,
    withAddress,
    withServer,
    type ConnectionDraft,
    type ConnectionFormState,
} from "./connectionDraft.ts";
import { connectDraft, saveDraft, setSecrets, stopTrial, tryDraft, useFormWork } from "./connectionForms.ts";
import { useConnection, useConnectionStore } from "./connectionStore.ts";
import { DiagnosisView } from "./DiagnosisView.tsx";
import { ChoiceRow, FileRow, Row, SecretRow, TextRow } from "../pieces/formRows.tsx";
import { TrialButton } from "../pieces/TrialButton.tsx";
import { ProxyRow } from "./ProxyRow.tsx";
import { LoginScript } from "./LoginScript.tsx";
import { whyNotEnough } from "./readOnlyLogin.ts";
import { TunnelRows } from "./TunnelRows.tsx";
import "./connections.css";

/**
 * The type check demands a label for each possible value of tls, so a new mode doesn't compile
 * until it is described here.
 */
const encryption = {
    verify: "Encrypt and verify the server",
    encrypt: "Encrypt without verifying the server",
    off: "None",
} as const satisfies Record<NonNullable<SavedConnection["tls"]>, string>;

/** Engines that support a time zone for sessions. */
const withTimeZone: ReadonlySet<EngineId> = new Set(["pgsql", "mysql", "oracle"]);

interface Part {
    draft: ConnectionDraft;
    /**
     * Takes only the settings that differ. A key that is present with the value undefined clears
     * that setting, which is why the text rows turn an emptied field into undefined instead of
     * saving an empty text.
     */
    change: (changes: Partial<ConnectionDraft>) => void;
}

/** Also accepts a complete address: immediately when it is pasted, or once it has been typed. */
function ServerRow({
    draft,
    change,
    onAddress,
    leftOut,
}: Part & { onAddress: (text: string) => boolean; leftOut: Address["leftOut"] }): ReactNode {
    // The raw text while the user is typing, otherwise undefined, and then the field shows the
    // server of the draft. Without it, the field would show the draft's own way of writing the
    // server, which could change the text under the cursor.
    const [typed, setTyped] = useState<string>();
    // Ends the typing and offers the text as a complete address. After Enter the typed text is
    // already cleared, so leaving the field later doesn't read the same text a second time.
    const take = (): void => {
        if (typed !== undefined) {
            setTyped(undefined);
            onAddress(typed);
        }
    };
    return (
        <TextRow
            label="Server"
            data-focus
            value={typed ?? serverText(draft)}
            placeholder="localhost"
            hint={
                leftOut
                    ? `Not used as written: ${leftOut.map(({ what, why }) => `${what}. ${why}`).join(" ")}`
                    : "A name with or without a port, or a complete address"
            }
            onValue={(text) => {
                setTyped(text);
                // The draft follows each keystroke, so the buttons and the suggested name are up
                // to date before the field is left.
                change(withServer(draft, text));
            }}
            onBlur={take}
            // Enter connects without leaving the field.
            onKeyDown={({ key }) => key === "Enter" && take()}
            onPaste={(event: ClipboardEvent) => {
                // Only a text that was read as an address is kept from the browser, which would
                // otherwise insert it into the field as well. Any other text is pasted as usual
                // and arrives through onValue.
                if (onAddress(event.clipboardData.getData("text"))) {
                    event.preventDefault();
                    // Text typed before the paste would otherwise keep hiding the server that the
                    // address has just put into the draft.
                    setTyped(undefined);
                }
            }}
        />
    );
}

function Protection({ draft, change }: Part): ReactNode {
    // Has a value only if the box is ticked and the engine has an entry in whyNotEnough. The
    // reason is then shown inside LoginScript, next to the boxes.
    const gap = draft.readOnly ? whyNotEnough[draft.engine] : undefined;
    return (
        <Row label="Protection">
            {(id) => (
                <>
                    <label className="check">
                        <input
                            id={id}
                            type="checkbox"
                            checked={draft.readOnly ?? false}
                            onChange={({ target }) => change({ readOnly: target.checked })}
                        />
                        Read only
                    </label>
                    <label className="check">
                        <input
                            type="checkbox"
                            checked={draft.production ?? false}
                            onChange={({ target }) => change({ production: target.checked })}
                        />
                        Production
                    </label>
                    {gap !== undefined && <LoginScript connection={draft}>{gap}</LoginScript>}
                </>
            )}
        </Row>
    );
}

/** Explains what it means that the connection isn't encrypted. */
function whyNoEncryption({ engine, host = "", port, tunnel }: ConnectionDraft): string {
    // The tunnel has to be checked first. With one, a host such as localhost is reached from the
    // SSH server, so the answer for this computer would be wrong.
    if (tunnel) {
        return "The tunnel encrypts everything up to the SSH server";
    }
    if (isThisComputer(host)) {
        return "Not needed: nothing leaves this computer";
    }
    // A missing port counts as the default one. Oracle without a port or with 1521 gets the
    // sentence about its default port; Oracle on 1600, or another engine on 1521, gets only
    // "Others on the network can read everything".
    const isUsual = engine === "oracle" && (port ?? 1521) === 1521;
    return `${isUsual ? "Oracle doesn't encrypt on its default port: others" : "Others"} on the network can read everything`;
}

export default function ConnectionForm({ id, state, setState }: TabProps<ConnectionFormState>): ReactNode {
    const { secrets, trial } = useFormWork(id);
    // Undefined until a connection with the draft's id has been saved. The title, the hints about
    // kept passwords and the base of the next change depend on it.
    const saved = useConnection(state.draft.id);
    // Worked out from the tab's state and the connection as it is saved now. The code below has to
    // use this draft and not state.draft, because each change spreads it into the next state.
    const draft = currentDraft(state, saved);
    const [leftOut, setLeftOut] = useState<Address["leftOut"]>();
    const whyNoKeyring = useConnectionStore((state) => state.whyNoKeyring);
    const { engine } = draft;
    const isFile = engine === "sqlite";
    const title = saved?.name ?? "New connection";
    /** The test result is now outdated. A problem stays visible while the user fixes it. */
    const outdateTrial = (): void => {
        // A trial that still runs has no diagnosis and is stopped as well, since it tests settings
        // that have just changed. Only a finished trial with a problem is left alone.
        if (trial && !trial.diagnosis?.problem) {
            stopTrial(id);
        }
    };
    const change = (changes: Partial<ConnectionDraft>): void => {
        // The saved connection is stored along with the draft as its base, so the two always have
        // to be set together, here and in applyRemedy.
        setState({ draft: { ...draft, ...changes }, base: saved });
        // Closed tabs can only be reopened if they have a text.
        writeTabText(id, () => title);
        // Changes without an engine count as the same engine. If the kind really changes, even a
        // visible problem goes, because it was about another kind of server. The radio buttons
        // also clear port and tls in the same change, so no values chosen for the former engine
        // remain.
        if ((changes.engine ?? engine) === engine) {
            outdateTrial();
        } else {
            stopTrial(id);
        }
    };
    const changeSecrets = (changed: ConnectionSecrets): void => {
        // Secrets go to the work of this tab and not through setState, so they never become part
        // of the draft.
        setSecrets(id, changed);
        outdateTrial();
    };
    // The tab is named after the saved connection and not after the name being typed, so its
    // subject changes once a new name is saved.
    useEffect(() => setTabSubject(id, title), [id, title]);
    const part = { draft, change };

    // Reads a text as a complete address and spreads its parts over draft and secrets. The server
    // field calls it on paste, on Enter and when it is left; the file field calls it when it is
    // left. A text that is no address changes nothing.
    function takeAddress(text: string): boolean {
        const address = readAddress(text, engine);
        if (address) {
            const changed = withAddress(draft, secrets, address);
            // This also runs if the field is left unchanged.
            if (JSON.stringify(changed.draft) !== JSON.stringify(draft)) {
                change(changed.draft);
            }
            // Doesn't go through changeSecrets, which would drop the trial result each time the
            // field is left without a change.
            setSecrets(id, changed.secrets);
            // Replaces the hint of the address before. It is kept only in this component, since it
            // explains the last address and is no setting.
            setLeftOut(address.leftOut);
        }
        // Tells the paste handler whether the text has been used; the other callers ignore it.
        return address !== undefined;
    }

    function applyRemedy({ change: changes, trustedHostKey }: Remedy): void {
        // The new draft is kept in a variable because the draft of this render stays as it was
        // after setState. Trying that one would repeat the settings that have just failed.
        const fixed = { ...draft, ...changes };
        setState({ draft: fixed, base: saved });
        // The host key is handed to the trial as an option and isn't written into the draft here.
        void tryDraft(id, fixed, { trustedHostKey });
    }

    // A trial without a diagnosis is still running. Connect is disabled meanwhile, but Save isn't.
    const isTrying = trial !== undefined && trial.diagnosis === undefined;
    // The mode in effect. The draft's own tls can be undefined, for example right after another
    // kind was chosen.
    const mode = tlsOf(draft);
    return (
        <div className="scroll" data-region="content">
            <form
                className="connect-form"
                onSubmit={(event) => {
                    // Without this the browser would submit the form itself and load the page
                    // anew. Enter in a text field arrives here too, as Connect is the form's
                    // submit button. While that button is disabled, browsers don't submit on Enter
                    // either, so its condition also holds for the keyboard.
                    event.preventDefault();
                    void connectDraft(id, draft);
                }}
            >
                <section className="form">
                    <div className="form-row">
                        <span className="form-label">Kind</span>
                        <div className="segments" role="radiogroup" aria-label="Kind">
                            {engineIds.map((kind) => (
                                <label key={kind}>
                                    <input
                                        type="radio"
                                        name={`kind ${id}`}
                                        checked={kind === engine}
                                        onChange={() => change({ engine: kind, port: undefined, tls: undefined })}
                                    />
                                    {engines[kind].name}
                                </label>
                            ))}
                        </div>
                    </div>
                    {isFile ? (
                        <FileRow
                            label="File"
                            title="Choose the SQLite database"
                            data-focus
                            value={draft.file}
                            hint="The full path of a SQLite database"
                            onValue={(file) => change({ file })}
                            onBlur={({ target }) => void takeAddress(target.value)}
                        />
                    ) : (
                        <>
                            <ServerRow {...part} onAddress={takeAddress} leftOut={leftOut} />
                            <TextRow
                                label={engine === "oracle" ? "Service" : "Database"}
                                value={draft.database}
                                onValue={(database) => change({ database: database || undefined })}
                            />
                            <TextRow label="User" value={draft.user} onValue={(user) => change({ user: user || undefined })} />
                            <SecretRow
                                label="Password"
                                typed={secrets.password}
                                isKept={saved?.hasPassword}
                                onValue={(password) => changeSecrets({ ...secrets, password })}
                                whyNoKeyring={whyNoKeyring}
                            />
                            {engine === "oracle" && (
                                <TextRow
                                    label="Schema"
                                    value={draft.schema}
                                    placeholder="The user's own"
                                    hint="Where scripts start"
                                    onValue={(schema) => change({ schema: schema.toUpperCase() || undefined })}
                                />
                            )}
                        </>
                    )}
                    <TextRow
                        label="Name"
                        value={draft.name}
                        placeholder={nameOf({ ...draft, name: "" })}
                        onValue={(name) => change({ name: name || undefined })}
                    />
                    <Protection {...part} />
                    <AssistantRows
                        {...part}
                        secrets={secrets}
                        onSecrets={changeSecrets}
                        hasPassword={saved?.hasAssistantPassword}
                        whyNoKeyring={whyNoKeyring}
                        test={() => void tryDraft(id, draft, { isAssistant: true })}
                    />
                    {!isFile && (
                        <details className="more">
                            <summary>
                                <Icon name="unfold" />
                                Encryption, tunnel, proxy{withTimeZone.has(engine) && ", time zone"}
                            </summary>
                            <div className="form">
                                <ChoiceRow
                                    label="Encryption"
                                    choices={encryption}
                                    value={mode}
                                    hint={mode === "off" ? whyNoEncryption(draft) : undefined}
                                    onValue={(tls) => change({ tls })}
                                />
                                {mode === "verify" && (
                                    <>
                                        <TextRow
                                            label="Certificate name"
                                            value={draft.serverName}
                                            placeholder={draft.host}
                                            hint="As written in the server's certificate"
                                            onValue={(serverName) => change({ serverName: serverName || undefined })}
                                        />
                                        <FileRow
                                            label="Authority"
                                            title="Choose the authority's certificate"
                                            value={draft.authorities?.startsWith("-----") ? "One that you have trusted" : draft.authorities}
                                            readOnly={draft.authorities?.startsWith("-----")}
                                            placeholder="This computer's own"
                                            hint={
                                                draft.authorities?.startsWith("-----") ? (
                                                    <button
                                                        type="button"
                                                        className="link"
                                                        onClick={() => change({ authorities: undefined })}
                                                    >
                                                        Stop trusting it
                                                    </button>
                                                ) : (
                                                    "The certificate of the authority that issued the server's"
                                                )
                                            }
                                            onValue={(authorities) => change({ authorities: authorities || undefined })}
                                        />
                                    </>
                                )}
                                <TunnelRows
                                    tunnel={draft.tunnel}
                                    onTunnel={(tunnel) => change({ tunnel })}
                                    secrets={secrets}
                                    onSecrets={changeSecrets}
                                    whyNoKeyring={whyNoKeyring}
                                />
                                <ProxyRow />
                                {withTimeZone.has(engine) && (
                                    <TextRow
                                        label="Time zone"
                                        value={draft.timeZone}
                                        placeholder="The server's"
                                        hint={`Europe/Berlin or +02:00`}
                                        onValue={(timeZone) => change({ timeZone: timeZone || undefined })}
                                    />
                                )}
                            </div>
                        </details>
                    )}
                    <footer>
                        <button
                            type="submit"
                            className={trial?.diagnosis?.problem ? "plain-button" : "push-button"}
                            disabled={isTrying || !isComplete(draft)}
                        >
                            Connect
                        </button>
                        <TrialButton
                            isTrying={isTrying}
                            isComplete={isComplete(draft)}
                            start={() => void tryDraft(id, draft)}
                            stop={() => stopTrial(id)}
                        />
                        <button
                            type="button"
                            className="plain-button"
                            disabled={!isComplete(draft)}
                            onClick={() => void saveDraft(id, draft)}
                        >
                            Save
                        </button>
                    </footer>
                </section>
                {trial && <DiagnosisView trial={trial} onRemedy={applyRemedy} />}
            </form>
        </div>
    );
}
