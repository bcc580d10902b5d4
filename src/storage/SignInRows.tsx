/*
 * Renders the form rows that decide which identity an Azure account uses: a list of the stored
 * sign-ins for the environment and, while none of them is chosen, the fields and buttons for a new
 * one. New and repeated sign-ins both pass through the same function, which waits for the result
 * and reports its id to the parent. The parent owns the chosen id. Only the typed app registration
 * is held here, until a sign-in begins and the settings receive it.
 */
import { useState, type ReactNode } from "react";
import type { AzureEnvironmentId } from "../../backend/azure-environments/azureEnvironments.ts";
import type { AppRegistration, SignInOrder, SignInWay } from "../../backend/azure-environments/signIn.ts";
import { Row, TextRow } from "../pieces/formRows.tsx";
import { azureRequests, useAzureSettings } from "./azureSettings.ts";
import { tellFailure } from "./folder/folderChanges.ts";
import { signIn, useSigningIn } from "./signingIn.ts";

const whatAnAppIs =
    "Signing in with the browser or a code needs an app of your company. An administrator of Microsoft Entra registers it for desktop"
    + " programs, with http://localhost as its redirect address and permissions for Azure Storage and Azure's management."
    + " Enter its id here. The command-line tool doesn't need one.";

/**
 * The order of the keys is the order of the buttons. The Record type makes the compiler demand a
 * label whenever a way is added.
 */
const ways: Record<SignInWay, string> = {
    browser: "With the browser",
    deviceCode: "With a code",
    commandLine: "With the az tool's sign-in",
};

interface Props {
    tabId: string;
    environment: AzureEnvironmentId;
    /** The id of the chosen sign-in. */
    chosen: string | undefined;
    /**
     * Receives undefined when the user signs out or picks "Somebody else", which brings up the
     * rows for a new sign-in.
     */
    choose: (signIn: string | undefined) => void;
}

/** The ways to sign in for the first time. */
function NewSignIn({
    tabId,
    environment,
    begin,
}: Pick<Props, "tabId" | "environment"> & { begin: (order: SignInOrder) => Promise<void> }): ReactNode {
    const known = useAzureSettings(({ apps }) => apps[environment]);
    const [typed, setTyped] = useState<Partial<AppRegistration>>({});
    // Typed fields win over the saved app, even when they are empty: with a saved client "a1" and
    // a typed client "", the field stays empty instead of jumping back to "a1". The defaults apply
    // only where neither source has a value.
    const { client = "", tenant = "" } = { ...known, ...typed };
    const signingIn = useSigningIn(tabId);
    // A failed attempt remains in the state with its message. It must not count as under way, or
    // the buttons would stay disabled and the user couldn't try again.
    const isUnderWay = signingIn !== undefined && signingIn.failure === undefined;

    async function beginAs(way: SignInWay): Promise<void> {
        // A blank app id gives no app at all, whatever the directory says. A blank directory
        // leaves the tenant key out: " a1 " and " " become { client: "a1" }.
        const app = client.trim() === "" ? undefined : { client: client.trim(), ...(tenant.trim() !== "" && { tenant: tenant.trim() }) };
        // The app goes to the settings before the sign-in starts, so the user needn't type it
        // again if the sign-in fails or is cancelled. Because of the await, the sign-in begins
        // only after the settings have accepted it.
        await azureRequests.setApp(environment, app);
        await begin({ environment, way, app });
    }
    return (
        <>
            <TextRow
                label="App id"
                value={client}
                hint={client.trim() === "" ? whatAnAppIs : undefined}
                onValue={(value) => setTyped({ ...typed, client: value })}
            />
            {client.trim() !== "" && (
                <TextRow
                    label="Directory"
                    value={tenant}
                    placeholder="Any company's"
                    hint="Its id or domain, if the app is for one company only"
                    onValue={(value) => setTyped({ ...typed, tenant: value })}
                />
            )}
            <Row label="Sign in">
                {() => (
                    <span className="row-buttons">
                        {(Object.keys(ways) as SignInWay[]).map((way) => (
                            <button
                                key={way}
                                type="button"
                                className="plain-button"
                                disabled={isUnderWay || (way !== "commandLine" && client.trim() === "")}
                                onClick={() => void beginAs(way)}
                            >
                                {ways[way]}
                            </button>
                        ))}
                    </span>
                )}
            </Row>
        </>
    );
}

/** Lets the user choose an existing sign-in for the account, or sign in now. */
export function SignInRows({ tabId, environment, chosen, choose }: Props): ReactNode {
    // The filter is applied to the selector's result and not inside the selector, because it makes
    // a new array each time, which a store hook that compares by identity would take for a change.
    const signIns = useAzureSettings((settings) => settings.signIns).filter((one) => one.environment === environment);
    // This is also undefined if the chosen sign-in is gone or belongs to another environment. The
    // list then falls back to "Somebody else", and the rows for a new sign-in appear.
    const current = signIns.find(({ id }) => id === chosen);

    // The order is either put together from the app fields or, for signing in again, the stored
    // sign-in itself.
    async function begin(order: SignInOrder): Promise<void> {
        const done = await signIn(tabId, order);
        // Without a result the previous choice stays as it was.
        if (done) {
            choose(done.id);
        }
    }
    // The key on NewSignIn discards the typed app fields when the environment changes, since apps
    // are stored per environment. The empty option value stands for no sign-in and is turned into
    // undefined before it reaches the parent.
    return (
        <>
            {signIns.length > 0 && (
                <Row
                    label="Signed in as"
                    hint={
                        current && (
                            <>
                                <button type="button" className="link" onClick={() => void begin(current)}>
                                    Sign in again
                                </button>
                                {" or "}
                                <button
                                    type="button"
                                    className="link"
                                    onClick={() => {
                                        // The choice is cleared first, so the account doesn't
                                        // refer to a sign-in that is about to be removed.
                                        choose(undefined);
                                        void tellFailure(() => azureRequests.signOut(current.id));
                                    }}
                                >
                                    sign out
                                </button>
                            </>
                        )
                    }
                >
                    {(id) => (
                        <select
                            id={id}
                            className="field"
                            value={current?.id ?? ""}
                            onChange={({ target }) => choose(target.value || undefined)}
                        >
                            {signIns.map(({ id: one, user }) => (
                                <option key={one} value={one}>
                                    {user}
                                </option>
                            ))}
                            <option value="">Somebody else</option>
                        </select>
                    )}
                </Row>
            )}
            {!current && <NewSignIn key={environment} tabId={tabId} environment={environment} begin={begin} />}
        </>
    );
}
