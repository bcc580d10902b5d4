/*
 * Shows the assistant's settings: the switch, what it may use, how to connect an agent, and the
 * server's port and record. The page reads the server's state from a store and sends changes as
 * requests, so a control shows a new value when the store has it rather than when it is clicked.
 * told wraps these requests and turns a failure into a message. The chosen agent lives in the
 * tab's state, the port being typed in PortRow.
 */
import { useId, useState, type ReactNode } from "react";
import type { AssistantAccess } from "../../backend/connections/savedConnection.ts";
import type { McpServerState } from "../../backend/mcp-server/requests.ts";
import { Row } from "../pieces/formRows.tsx";
import { useConnectionStore } from "../connections/connectionStore.ts";
import { CommandButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { useStorageAccounts } from "../storage/storageAccounts.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { useFirstFocus } from "../workspace/useFirstFocus.ts";
import { AccessList } from "./AccessList.tsx";
import { agents, tokenVariable, type AgentId } from "./agents.ts";
import type { AssistantState } from "./assistantTab.tsx";
import { mcpServerRequests, useMcpServer } from "./mcpServer.ts";
import "./assistant.css";

/**
 * Waits for the work and shows its error as a failed toast, so callers can discard the returned
 * promise with void. Without done, success stays silent, which suits work whose result is visible
 * on the page or that shows its own message.
 */
async function told(work: Promise<unknown>, done?: string): Promise<void> {
    try {
        await work;
        if (done !== undefined) {
            tell(done);
        }
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}

/**
 * Fetches the token at the moment of the click, so it isn't kept in the page's state. A failed
 * request and a refused clipboard both reject, and told shows either.
 */
async function copyToken(): Promise<void> {
    await navigator.clipboard.writeText(await mcpServerRequests.token());
}

async function renewToken(): Promise<void> {
    const choice = await ask({
        title: "Create a new token?",
        text: "Agents that use the old token can't reach Pelquin until you give them the new one.",
        stay: "Keep the old one",
        choices: [{ id: "renew", label: "Create a new token", kind: "next" }],
    });
    // The token is replaced only after a choice was made. The message is shown here and not
    // through the done of told, which would also appear when the user keeps the old token.
    if (choice) {
        await mcpServerRequests.renewToken();
        tell("The old token no longer works.");
    }
}

const highestPort = 65_535;

function PortRow({ port }: McpServerState): ReactNode {
    // Undefined means that nothing is being typed, and the box shows the server's port. An empty
    // string is different: the box was cleared, which counts as invalid.
    const [typed, setTyped] = useState<string>();
    const wanted = Number(typed);
    // The pattern is needed because Number accepts more than digits: 1e3 would become 1000 and an
    // empty box 0. 70000 passes the pattern but fails the upper limit.
    const isPort = typed === undefined || (/^\d+$/.test(typed) && wanted >= 1 && wanted <= highestPort);
    // Runs on Enter and when the box loses focus. Enter clears typed, so the blur that follows
    // finds nothing to send. An invalid entry stays in the box with its hint until it is
    // corrected.
    const take = (): void => {
        if (typed !== undefined && isPort) {
            setTyped(undefined);
            // Typing the current port again sends nothing. Numbers are compared, so 08080 equals
            // 8080, and wanted still holds the typed number because setTyped takes effect at the
            // next render.
            if (wanted !== port) {
                void told(mcpServerRequests.set({ port: wanted }));
            }
        }
    };
    return (
        <Row label="Port" hint={isPort ? "Agents need the new address after a change" : `A port is a number from 1 to ${highestPort}`}>
            {(id) => (
                <input
                    id={id}
                    className="field port-field"
                    inputMode="numeric"
                    value={typed ?? port}
                    aria-invalid={!isPort}
                    onChange={({ target }) => setTyped(target.value.trim())}
                    onBlur={take}
                    onKeyDown={({ key }) => key === "Enter" && take()}
                />
            )}
        </Row>
    );
}

/**
 * Holds no choice of its own: agent comes from the tab's state, and choose writes it back there.
 */
function AgentSettings({ server, agent, choose }: { server: McpServerState; agent: AgentId; choose: (agent: AgentId) => void }): ReactNode {
    // Radio buttons that share a name exclude one another, so an instance needs a name that no
    // other group on the screen uses.
    const group = useId();
    const { place, text, needsToken } = agents[agent];
    // The same string is shown and copied, so what the user pastes is what the page displayed.
    const shown = text(server);
    return (
        <>
            <div className="segments" role="radiogroup" aria-label="Agent">
                {Object.entries(agents).map(([id, { name }]) => (
                    <label key={id}>
                        <input type="radio" name={group} checked={id === agent} onChange={() => choose(id as AgentId)} />
                        {name}
                    </label>
                ))}
            </div>
            <p>{place}</p>
            <pre className="sql-box">{shown}</pre>
            <p className="agent-buttons">
                <button
                    type="button"
                    className="plain-button"
                    onClick={() => void told(navigator.clipboard.writeText(shown), "Settings copied.")}
                >
                    <Icon name="copy" />
                    Copy the settings
                </button>
                {needsToken && (
                    <button
                        type="button"
                        className="plain-button"
                        onClick={() => void told(copyToken(), `Token copied. Put it in ${tokenVariable} and nowhere else.`)}
                    >
                        <Icon name="key" />
                        Copy the token
                    </button>
                )}
            </p>
            {needsToken && (
                <p className="muted">
                    The agent reads the token from the environment variable <code>{tokenVariable}</code>. Anyone who has it can do what you
                    allow above.{" "}
                    <button type="button" className="link" onClick={() => void told(renewToken())}>
                        Create a new one…
                    </button>
                </p>
            )}
        </>
    );
}

/** Returns the state of the server and what to do about it. */
function headline({ isOn, address, failure }: McpServerState, connections: number, accounts: number): { first: string; more: string } {
    // The order of the cases matters: a failure is reported before isOn is looked at, and an
    // address is mentioned only if the server is on without a failure.
    if (failure !== undefined) {
        return { first: "The assistant is switched on, but no agent can reach it.", more: failure };
    }
    if (!isOn) {
        return { first: "The assistant is switched off.", more: "No agent can see or do anything here." };
    }
    const more = address === undefined ? "Its server is starting." : `Agents on this computer reach it at ${address}.`;
    // A kind with a count of 0 is left out, which keeps the sentence correct: 2 connections and 1
    // storage account give two parts joined by "and", while 2 connections and no account give one
    // part without it.
    const opened = [
        ...(connections > 0 ? [counted(connections, "connection")] : []),
        ...(accounts > 0 ? [counted(accounts, "storage account")] : []),
    ];
    return opened.length === 0
        ? { first: "The assistant is on, but nothing is open to it yet.", more: `${more} Choose below what it may use.` }
        : { first: `The assistant may use ${opened.join(" and ")}.`, more };
}

/**
 * Counts read and ask alike, as any access that is set opens the place.
 */
const openOf = (places: readonly { assistant?: AssistantAccess }[]): number => places.filter(({ assistant }) => assistant).length;

export default function AssistantPage({ state, setState }: TabProps<AssistantState>): ReactNode {
    const own = useFirstFocus<HTMLDivElement>();
    const server = useMcpServer((known) => known.server);
    const { connections } = useConnectionStore();
    const { accounts } = useStorageAccounts();
    // The server's state isn't known yet. This return must stay below the hooks, because React
    // needs them in the same order at every render.
    if (!server) {
        return null;
    }
    const { first, more } = headline(server, openOf(connections), openOf(accounts));
    return (
        <div ref={own} className="assistant-page">
            <div className="bar" data-region="bar">
                <label className="check">
                    <input
                        type="checkbox"
                        data-focus
                        checked={server.isOn}
                        onChange={({ target }) => void told(mcpServerRequests.set({ isOn: target.checked }))}
                    />
                    Assistant on
                </label>
                <span className="push" />
                <CommandButton command="assistantRecord" icon="record">
                    What it did
                </CommandButton>
            </div>
            <div className="scroll" data-region="content">
                <h1 className="sentence selectable">
                    {first}
                    <small className={server.failure === undefined ? "muted" : "failed"}>{more}</small>
                </h1>
                <section>
                    <h2>What it may use</h2>
                    <p className="muted">
                        What it reads is sent to the company behind the agent. You see every change it wants to make first, and allow or
                        refuse it.
                    </p>
                    <AccessList />
                    <p className="muted">
                        Only this window can allow a change. But a program that runs under your name, such as an agent with a terminal, can
                        also read your files and use your other programs. Pelquin doesn&apos;t see that, so start only those that you trust.
                    </p>
                </section>
                <section className="selectable">
                    <h2>Connect an agent</h2>
                    <AgentSettings server={server} agent={state.agent} choose={(agent) => setState({ agent })} />
                </section>
                <section className="form">
                    <h2>Server and record</h2>
                    <PortRow {...server} />
                    <Row
                        label="Record"
                        hint={
                            server.keepsValues
                                ? "Anyone who can read your files can read the statements in it. Login passwords are left out."
                                : "Statements are kept with … instead of each text and number"
                        }
                    >
                        {(id) => (
                            <label className="check">
                                <input
                                    id={id}
                                    type="checkbox"
                                    checked={server.keepsValues}
                                    onChange={({ target }) => void told(mcpServerRequests.keepValues(target.checked))}
                                />
                                Keep complete statements, with their values
                            </label>
                        )}
                    </Row>
                </section>
            </div>
        </div>
    );
}
