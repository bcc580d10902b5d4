/*
 * Runs the import in two steps inside one dialog. First, pasted text or a file goes to the
 * backend, which answers with an offer or, for an encrypted file, asks for the passphrase. The
 * offer then replaces the first step with a list, in which planOf has matched the found
 * connections with the saved ones and the user ticks what to take. Ticks are positions in that
 * plan, and takenOf turns them into what is sent back along with the offer's id. Going back drops
 * the offer but keeps the pasted text.
 */
import { Dialog } from "radix-ui";
import { useEffect, useMemo, useRef, useState, type ReactNode } from "react";
import { CONNECTION_IMPORT_CHANNELS, type ConnectionImportRequests, type Offer } from "../../backend/connection-import/requests.ts";
import { backend } from "../backend/index.ts";
import { useConnectionStore } from "../connections/connectionStore.ts";
import { chooseFile } from "../files/chooseFile.ts";
import { nameOfPath } from "../files/paths.ts";
import { Icon } from "../pieces/Icon.tsx";
import { askValues } from "../pieces/questions.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { tell } from "../pieces/toasts.tsx";
import { ConnectionTicks } from "./ConnectionTicks.tsx";
import { planOf, takenOf } from "./importPlan.ts";
import { closeTransfer } from "./transferDialogs.ts";
import { TransferFrame, Waiting } from "./TransferFrame.tsx";

const requests = backend.client<ConnectionImportRequests>(CONNECTION_IMPORT_CHANNELS);

/** Asks for the passphrase until it is correct. Returns undefined if the user gives up. */
async function readFile(path: string): Promise<Offer | undefined> {
    // The first read goes without a passphrase, since only the answer tells whether one is needed.
    // A file that needs none skips the loop. Otherwise each passphrase given leads to another
    // read, and a wrong one comes back as "wrong", which changes the text of the next question.
    let read = await requests.readFile(path);
    while ("passphrase" in read) {
        const given = await askValues({
            title: `What is the passphrase of ${nameOfPath(path)}?`,
            text: read.passphrase === "wrong" ? "That passphrase is wrong." : "It was chosen when the connections were exported.",
            fields: [{ name: "passphrase", label: "Passphrase", isSecret: true }],
            stay: "Don't import",
            next: "Open the file",
        });
        if (!given) {
            // Undefined, unlike an error, lets the caller stop without showing a problem.
            return undefined;
        }
        read = await requests.readFile(path, given.get("passphrase"));
    }
    return read;
}

interface SourcesProps {
    /** The pasted text. */
    text: string;
    setText: (text: string) => void;
    /**
     * Gets the offer and where it came from, either a path or "the text", for the sentence above
     * the list.
     */
    onOffer: (offer: Offer, source: string) => void;
}

/** Lets the user choose a source for the import. */
function Sources({ text, setText, onOffer }: SourcesProps): ReactNode {
    const [usual, setUsual] = useState<string[]>([]);
    const [problem, setProblem] = useState<string>();
    const [isReading, setReading] = useState(false);
    // Runs when this step appears, so also after coming back from an offer. If it fails, the list
    // stays empty and its section isn't shown, while the other sources still work.
    useEffect(() => void requests.usualFiles().then(setUsual, () => {}), []);

    // Runs the work for a usual file, a chosen file or the pasted text. Meanwhile the buttons that
    // start a reading are disabled. The previous problem is cleared first, and an error from the
    // work is shown in the form.
    async function read(source: string, work: () => Promise<Offer | undefined>): Promise<void> {
        setReading(true);
        setProblem(undefined);
        try {
            const offer = await work();
            // There is no offer if the user gave up at the passphrase. This step then stays as it
            // is.
            if (offer) {
                onOffer(offer, source);
            }
        } catch (error) {
            setProblem((error as Error).message);
        }
        // Reached after success, failure and giving up alike, since the catch doesn't throw again.
        setReading(false);
    }
    // The file is chosen before read is called, so cancelling leaves an earlier problem in view.
    async function choose(): Promise<void> {
        const chosen = await chooseFile({ title: "Import connections from a file", verb: "Read" });
        if (chosen) {
            await read(chosen.path, () => readFile(chosen.path));
        }
    }
    return (
        <>
            <label className="pasted-connections">
                <span className="muted">
                    Paste connection strings, one per line, or the contents of pgpass, pg_service.conf, my.cnf or tnsnames.ora.
                </span>
                <textarea
                    className="field"
                    aria-label="Text with connections"
                    rows={5}
                    spellCheck={false}
                    value={text}
                    onChange={({ target }) => setText(target.value)}
                />
            </label>
            {usual.length > 0 && (
                <section aria-label="Found on this computer">
                    <p className="muted">Found on this computer:</p>
                    {usual.map((path) => (
                        <button
                            key={path}
                            type="button"
                            className="choice"
                            disabled={isReading}
                            onClick={() => void read(path, () => readFile(path))}
                        >
                            <Icon name="file" />
                            {path}
                        </button>
                    ))}
                </section>
            )}
            {problem !== undefined && (
                <p className="failed" role="alert">
                    {problem}
                </p>
            )}
            {isReading && <Waiting>Reading…</Waiting>}
            <footer>
                <button type="button" className="plain-button" disabled={isReading} onClick={() => void choose()}>
                    <Icon name="open" />
                    Choose a file…
                </button>
                <span className="push" />
                <Dialog.Close className="plain-button">Don't import</Dialog.Close>
                <button
                    type="button"
                    className="push-button"
                    disabled={isReading || text.trim() === ""}
                    onClick={() =>
                        void read("the text", async () => {
                            const offer = await requests.readText(text);
                            // Pasted contents have no path that readFile could read again with a
                            // passphrase, so they are refused here. The error is caught in read,
                            // which shows it in the form.
                            if ("passphrase" in offer) {
                                throw new Error("This is a file that was exported with a passphrase. Choose the file itself.");
                            }
                            return offer;
                        })
                    }
                >
                    Read the text
                </button>
            </footer>
        </>
    );
}

/** Lets the user choose from the connections that were found. */
function Offered({ offer, source, goBack }: { offer: Offer; source: string; goBack: () => void }): ReactNode {
    // The state when the file was read, so that connections saved in the meantime don't move the rows.
    const saved = useRef(useConnectionStore.getState().connections).current;
    // Kept between renders, since ticks and notes refer to rows by their position in the plan.
    const plan = useMemo(() => planOf(offer, saved), [offer, saved]);
    // Connections that are already saved start unticked. If the second of three has a twin, the
    // set starts with positions 0 and 2, so importing right away doesn't include the second.
    const [ticked, setTicked] = useState<ReadonlySet<number>>(() => new Set([...plan.keys()].filter((at) => !plan[at]!.twin)));
    // One choice covers all ticked twins; it can't be made row by row.
    const [twins, setTwins] = useState<"both" | "replace">("replace");
    // Only decides the wording about passwords, which is shown if at least one found connection
    // has secrets.
    const whyNoKeyring = useConnectionStore((state) => state.whyNoKeyring);
    const [isTaking, setTaking] = useState(false);
    // The choice between replacing and keeping both is shown only if this is above 0. With the
    // three rows above, it appears once the second is ticked.
    const twinsTicked = [...ticked].filter((at) => plan[at]!.twin).length;

    async function take(): Promise<void> {
        setTaking(true);
        try {
            // Passes the same saved list that the plan was made from, so that the twins are still
            // those the user saw, even if connections have been saved since.
            await requests.take(offer.id, takenOf(offer, plan, ticked, twins, saved));
            closeTransfer();
            tell(`${counted(ticked.size, "connection")} imported.`);
        } catch (error) {
            tell(`Nothing was imported: ${(error as Error).message}`, { failed: true });
            // After a failure the list stays with its ticks, so the user can try again. After a
            // success the dialog is closed and needs no reset.
            setTaking(false);
        }
    }
    return (
        <>
            <p className="muted">
                {plan.length === 0 ? `No connections were found in ${source}.` : `Found in ${source}.`}
                {plan.some(({ hasSecrets }) => hasSecrets)
                    && (whyNoKeyring
                        ? " This computer has no keyring, so the passwords are kept only until you quit Pelquin."
                        : " Passwords go into this computer's keyring.")}
            </p>
            {plan.length > 0 && (
                <ConnectionTicks
                    connections={plan.map(({ connection }) => connection)}
                    notes={plan.map(({ connection, twin, hasSecrets }) => (
                        <span key={connection.id} className="push muted">
                            {[hasSecrets && "With password", twin && `Already saved as ${twin.name}`].filter(Boolean).join(". ")}
                        </span>
                    ))}
                    ticked={ticked}
                    setTicked={setTicked}
                />
            )}
            {twinsTicked > 0 && (
                <label className="twins">
                    {twinsTicked === 1 ? "The existing connection" : `The ${twinsTicked} existing connections`}
                    <select className="field" value={twins} onChange={({ target }) => setTwins(target.value as typeof twins)}>
                        <option value="replace">{`${twinsTicked === 1 ? "is" : "are"} ${offer.format === "exported" ? "replaced" : "changed"}`}</option>
                        <option value="both">{twinsTicked === 1 ? "stays next to the new one" : "stay next to the new ones"}</option>
                    </select>
                </label>
            )}
            {offer.leftOut.length > 0 && (
                <details className="left-out" open={plan.length === 0}>
                    <summary>
                        <Icon name="unfold" />
                        Not imported: {offer.leftOut.length.toLocaleString("en")}
                    </summary>
                    <ul>
                        {offer.leftOut.map(({ line, what, why }, at) => (
                            <li key={at}>
                                <b>
                                    {line !== undefined && `Line ${line}: `}
                                    {what}
                                </b>{" "}
                                {why}
                            </li>
                        ))}
                    </ul>
                </details>
            )}
            {isTaking && <Waiting>Saving. Your keyring may ask to be unlocked.</Waiting>}
            <footer>
                <button type="button" className="quiet-button" disabled={isTaking} onClick={goBack}>
                    <Icon name="back" />
                    Choose another source
                </button>
                <span className="push" />
                <Dialog.Close className="plain-button">Don't import</Dialog.Close>
                <button type="button" className="push-button" disabled={ticked.size === 0 || isTaking} onClick={() => void take()}>
                    Import {counted(ticked.size, "connection")}
                </button>
            </footer>
        </>
    );
}

export default function ImportDialog(): ReactNode {
    // Kept here rather than in Sources, which is removed while an offer is shown. The user thus
    // finds the text again after going back, whereas the ticks made in Offered are lost.
    const [text, setText] = useState("");
    // Decides which step is shown: while it is undefined, the user is choosing a source.
    const [found, setFound] = useState<{ offer: Offer; source: string }>();
    return (
        <TransferFrame title="Import connections">
            {found ? (
                <Offered {...found} goBack={() => setFound(undefined)} />
            ) : (
                <Sources text={text} setText={setText} onOffer={(offer, source) => setFound({ offer, source })} />
            )}
        </TransferFrame>
    );
}
