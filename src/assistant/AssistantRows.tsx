/*
 * Draws the part of a connection's form that concerns the assistant. The rows unfold in steps: a
 * chosen access reveals the user for its own login, unless the engine is sqlite, and a user
 * reveals the password and the test. The draft and the secrets belong to the caller, which gets
 * edits through change and onSecrets; the one thing kept here is whether the script is open.
 */
import { useState, type ReactNode } from "react";
import type { ConnectionSecrets } from "../../backend/connections/savedConnection.ts";
import type { ConnectionDraft } from "../connections/connectionDraft.ts";
import { Row, SecretRow, TextRow } from "../pieces/formRows.tsx";
import { LoginScript } from "../connections/LoginScript.tsx";
import { AccessChoice } from "./AccessChoice.tsx";
import { leftOpen } from "./leftOpen.ts";

interface Props {
    draft: ConnectionDraft;
    /**
     * Takes just the fields that change and leaves it to the caller to merge them into the draft.
     */
    change: (changes: Partial<ConnectionDraft>) => void;
    secrets: ConnectionSecrets;
    /**
     * Takes the whole object, unlike change, so the other secrets have to be spread into it or
     * they would be lost.
     */
    onSecrets: (secrets: ConnectionSecrets) => void;
    /** Whether a password is already saved for the assistant's login. */
    hasPassword: boolean | undefined;
    whyNoKeyring: string | undefined;
    /** Tests the assistant's own login. */
    test: () => void;
}

/** The fields of a connection for the assistant: what it may do, and with which login. */
export function AssistantRows({ draft, change, secrets, onSecrets, hasPassword, whyNoKeyring, test }: Props): ReactNode {
    // An emptied user is passed on as undefined, which stands for the user's own login, as the
    // placeholder says. The password row and the test disappear with it.
    const { engine, assistant, assistantUser, readOnly } = draft;
    // Lives in this component and not in the rows it controls, so the script is open again if the
    // access is switched off and back on.
    const [showsScript, setShowsScript] = useState(false);
    // leftOpen and LoginScript get the draft rather than a saved connection, so both follow edits
    // that haven't been saved.
    return (
        <>
            <Row label="Assistant" hint={leftOpen(draft)}>
                {(id) => <AccessChoice id={id} access={assistant} readOnly={readOnly} choose={(chosen) => change({ assistant: chosen })} />}
            </Row>
            {assistant && engine !== "sqlite" && (
                <>
                    <TextRow
                        label="Its user"
                        value={assistantUser}
                        placeholder="Yours"
                        hint={
                            <>
                                A login that may only read.{" "}
                                <button type="button" className="link" onClick={() => setShowsScript(!showsScript)}>
                                    {showsScript ? "Hide how to make one" : "How to make one"}
                                </button>
                            </>
                        }
                        onValue={(user) => change({ assistantUser: user || undefined })}
                    />
                    {showsScript && (
                        <div className="form-row assistant-script">
                            <div>
                                <LoginScript connection={draft}>
                                    Someone with the right to create logins can run this. Choose the password yourself.
                                </LoginScript>
                            </div>
                        </div>
                    )}
                    {assistantUser && (
                        <>
                            <SecretRow
                                label="Its password"
                                typed={secrets.assistantPassword}
                                isKept={hasPassword}
                                onValue={(assistantPassword) => onSecrets({ ...secrets, assistantPassword })}
                                whyNoKeyring={whyNoKeyring}
                                withoutKeyring="it is forgotten when you quit Pelquin"
                            />
                            <div className="form-row assistant-script">
                                <div>
                                    <button type="button" className="plain-button" onClick={test}>
                                        Test its login
                                    </button>
                                </div>
                            </div>
                        </>
                    )}
                </>
            )}
        </>
    );
}
