/*
 * Shows the dialog that writes the ticked connections to a file, on request with their passwords
 * encrypted. Ticks are positions in a list that is fixed when the dialog opens, and they become
 * ids only for the request. Exporting needs at least one tick and, with passwords, a passphrase
 * typed twice. The file is chosen after that, then the request is sent, and the dialog closes only
 * if it succeeds.
 */
import { Dialog } from "radix-ui";
import { useState, type ReactNode } from "react";
import { CONNECTION_TRANSFER_CHANNELS, type ConnectionTransferRequests } from "../../backend/connection-transfer/requests.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { backend } from "../backend/index.ts";
import { TextRow } from "../pieces/formRows.tsx";
import { chooseFile } from "../files/chooseFile.ts";
import { counted } from "../pieces/shownTimes.ts";
import { tell } from "../pieces/toasts.tsx";
import { ConnectionTicks } from "./ConnectionTicks.tsx";
import { closeTransfer, exportable } from "./transferDialogs.ts";
import { TransferFrame, Waiting } from "./TransferFrame.tsx";

const requests = backend.client<ConnectionTransferRequests>(CONNECTION_TRANSFER_CHANNELS);

export default function ExportDialog({ chosen }: { chosen: SavedConnection[] }): ReactNode {
    // Passed as a function, so React uses it for the initial state only. The list then keeps its
    // order, which the ticked positions depend on.
    const [connections] = useState(exportable);
    // Starts with the connections that the dialog was opened for. If the list is A, B, C and C was
    // chosen, this gives position 2. A chosen connection that isn't in the list is left out.
    const [ticked, setTicked] = useState<ReadonlySet<number>>(
        () => new Set([...connections.keys()].filter((at) => chosen.some(({ id }) => id === connections[at]!.id))),
    );
    const [withPasswords, setWithPasswords] = useState(false);
    const [passphrase, setPassphrase] = useState("");
    const [again, setAgain] = useState("");
    const [isWriting, setWriting] = useState(false);
    // Two empty fields are equal too, so the first check keeps an empty passphrase from counting.
    const isTypedTwice = passphrase !== "" && passphrase === again;

    async function write(): Promise<void> {
        const file = await chooseFile({ title: "Export connections", verb: "Export", newName: "Connections.json" });
        // Without a file the dialog simply stays open with its ticks, and nothing is marked as
        // being written.
        if (!file) {
            return;
        }
        setWriting(true);
        try {
            const { outcome, withoutSecret } = await requests.exportTo({
                connections: [...ticked].map((at) => connections[at]!.id),
                passphrase: withPasswords ? passphrase : undefined,
                path: file.path,
                known: file.state?.stamp ?? null,
            });
            // Means that the file no longer matches the stamp sent as known. Throwing sends this
            // case through the same catch as other failures, so the dialog stays open and a file
            // can be chosen again.
            if ("found" in outcome) {
                throw new Error(`${file.path} has changed in the meantime. Choose a file again.`);
            }
            closeTransfer();
            tell(`${counted(ticked.size, "connection")} exported to ${file.path}.`);
            // The export has succeeded at this point. This second message names the connections
            // whose passwords are missing from the file.
            if (withoutSecret.length > 0) {
                tell(`Exported without passwords, since they aren't in the keyring: ${withoutSecret.join(", ")}.`, { failed: true });
            }
        } catch (error) {
            tell(`Nothing was exported: ${(error as Error).message}`, { failed: true });
            // Reset only here, since after a success the dialog has already been closed.
            setWriting(false);
        }
    }
    return (
        <TransferFrame title="Export connections">
            <ConnectionTicks connections={connections} ticked={ticked} setTicked={setTicked} />
            <label className="check">
                <input type="checkbox" checked={withPasswords} onChange={({ target }) => setWithPasswords(target.checked)} />
                With their passwords, encrypted with a passphrase
            </label>
            {withPasswords && (
                <div className="form">
                    <TextRow
                        label="Passphrase"
                        type="password"
                        autoFocus
                        value={passphrase}
                        onValue={setPassphrase}
                        hint="Anyone who has the file can try as many passphrases as they like, so use several words"
                    />
                    <TextRow
                        label="Repeat it"
                        type="password"
                        value={again}
                        onValue={setAgain}
                        hint={again !== "" && !passphrase.startsWith(again) && "The passphrases don't match"}
                    />
                </div>
            )}
            {isWriting && <Waiting>{withPasswords ? "Writing. Your keyring may ask to be unlocked." : "Writing…"}</Waiting>}
            <footer>
                <Dialog.Close className="plain-button">Don't export</Dialog.Close>
                <button
                    type="button"
                    className="push-button"
                    disabled={ticked.size === 0 || isWriting || (withPasswords && !isTypedTwice)}
                    onClick={() => void write()}
                >
                    Export {counted(ticked.size, "connection")}…
                </button>
            </footer>
        </TransferFrame>
    );
}
