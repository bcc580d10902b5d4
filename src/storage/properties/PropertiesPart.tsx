/*
 * Shows the properties of the selected files in a panel and lets the user edit them for all of
 * these files at once. `PropertiesPart` reports the selection to the shared state of its tab,
 * where the files are read and summarised. Depending on how far that has come, it renders the
 * progress of the counting or the fields. Edits go into a draft in the same state, and
 * `PropertiesHead`, which reads that state too, turns the draft into a change and sends it. The
 * two components are therefore linked only by the tab.
 */
import { useEffect, type ReactNode } from "react";
import type { FileHeader, FileProperties } from "../../../backend/azure-storage/properties/propertiesPort.ts";
import { emptySummary, type Summary } from "../../../backend/azure-storage/properties/summary.ts";
import { sizeText } from "../../files/fileFacts.ts";
import { Ring } from "../../pieces/Signs.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import { shownMoment } from "../moments.ts";
import type { PanelPartProps } from "../folder/panelParts.tsx";
import { changeProblem, emptyDraft, typedOver, wantedChange, type ChangeDraft, type NamedKind } from "./changeDraft.ts";
import { followChanges } from "./changeRuns.tsx";
import {
    changeDraft,
    chooseProperties,
    dropDraft,
    readProperties,
    stopReadingProperties,
    useChosenProperties,
    type ChosenProperties,
} from "./chosenProperties.ts";
import { NamedValues, ValueField } from "./NamedValues.tsx";
import { headerNames } from "./propertyNames.ts";
import { propertyRequests } from "./propertyRequests.ts";
import { TierField } from "./TierField.tsx";
import "./storageProperties.css";

const titles: Record<NamedKind, string> = { metadata: "Metadata", tags: "Tags" };

const countedIn = ({ files, size }: Summary): string => `${counted(files, "file")}, ${sizeText(size)}`;

/**
 * Stands in for the fields while the files aren't counted. While reading, it shows the running
 * total and a way to stop. Otherwise it says why there is no result and offers to read, with
 * "Count the files" if no attempt was made and "Try again" after a stop or a failure.
 */
function Counting({ tab, chosen: { state, summary, failure } }: { tab: string; chosen: ChosenProperties }): ReactNode {
    const found = summary && countedIn(summary);
    if (state === "reading") {
        return (
            <p className="properties-counting">
                <Ring />
                {found ?? "Looking"}
                <button type="button" className="quiet-button" onClick={() => stopReadingProperties(tab)}>
                    Stop
                </button>
            </p>
        );
    }
    return (
        <div className="properties-counting">
            <p className={state === "failed" ? "failed" : undefined}>
                {state === "failed"
                    ? failure
                    : state === "stopped"
                      ? `Stopped after ${found ?? "nothing"}.`
                      : "The files haven't been counted yet."}
            </p>
            <button type="button" className="plain-button" onClick={() => void readProperties(tab)}>
                {state === "waits" ? "Count the files" : "Try again"}
            </button>
        </div>
    );
}

const kinds: Record<FileProperties["kind"], string> = { block: "Block blob", page: "Page blob", append: "Append blob" };

/** Shows the properties that can't be changed. */
function FileFacts({ file: { kind, size, created, contentHash } }: { file: FileProperties }): ReactNode {
    // The hash arrives as bytes and is shown as hexadecimal digits. The padding keeps two digits
    // for each byte: 10 becomes "0a", where a bare "a" would make the whole text shorter and
    // ambiguous.
    const facts = [
        ["Size", `${size.toLocaleString("en")} bytes`],
        ["Kind", kinds[kind]],
        ["Created", created && shownMoment(created)],
        ["MD5", contentHash && Array.from(contentHash, (byte) => byte.toString(16).padStart(2, "0")).join("")],
    ] as const;
    // Facts without a value are left out, so a file without a stored hash has no line for it.
    return facts.map(
        ([name, value]) =>
            value && (
                <div key={name}>
                    <span>{name}</span>
                    <span className="selectable">{value}</span>
                </div>
            ),
    );
}

/**
 * In both states the fields can be edited. Applying the change is stricter: the button in
 * `PropertiesHead` requires `whole`.
 */
const isKnown = ({ state }: ChosenProperties): boolean => state === "whole" || state === "anew";

function Fields({ tab, chosen }: { tab: string; chosen: ChosenProperties }): ReactNode {
    const { draft } = chosen;
    // Before the first result, an empty summary lets the fields appear at once, disabled, instead
    // of leaving a gap.
    const summary = chosen.summary ?? emptySummary();
    const { files, only } = summary;
    const disabled = !isKnown(chosen);
    // Zero files is only meaningful once reading has finished. Before that, it just means that
    // nothing has been found yet.
    if (isKnown(chosen) && files === 0) {
        return <p className="muted">{summary.gone > 0 ? "It is no longer there. Refresh the folder." : "It contains no files."}</p>;
    }

    // Takes the name out of the draft altogether. Setting it to null would instead mark the value
    // for removal, and an empty text would count as a new value.
    const undo = (kind: NamedKind, name: string): void => {
        const { [name]: _, ...others } = draft[kind];
        changeDraft(tab, { [kind]: others });
    };

    return (
        <div className="properties">
            <section className="named-values" aria-label="Tier and headers">
                <TierField {...{ summary, draft, disabled }} change={(changes) => changeDraft(tab, changes)} />
                {(Object.keys(headerNames) as FileHeader[]).map((header) => (
                    <label key={header}>
                        <span>{headerNames[header]}</span>
                        <ValueField
                            name={headerNames[header]}
                            {...{ files, disabled }}
                            shared={summary.headers[header]}
                            typed={draft.headers[header]}
                            change={(text) =>
                                changeDraft(tab, { headers: typedOver(draft.headers, header, text, summary.headers[header], files) })
                            }
                        />
                    </label>
                ))}
                {only && <FileFacts file={only} />}
            </section>
            <div className="named-groups">
                {(Object.keys(titles) as NamedKind[]).map((kind) =>
                    kind === "tags" && !summary.tags && !disabled ? (
                        <section key={kind} className="named-values" aria-label={titles[kind]}>
                            <h3>{titles[kind]}</h3>
                            <p className="muted">The account has none, or doesn't show them to you.</p>
                        </section>
                    ) : (
                        <NamedValues
                            key={kind}
                            title={titles[kind]}
                            known={summary[kind] ?? {}}
                            typed={draft[kind]}
                            added={draft.added[kind]}
                            {...{ files, disabled }}
                            change={(name, text) =>
                                changeDraft(tab, { [kind]: typedOver(draft[kind], name, text, summary[kind]?.[name], files) })
                            }
                            undo={(name) => undo(kind, name)}
                            add={(added) => changeDraft(tab, { added: { ...draft.added, [kind]: added } })}
                        />
                    ),
                )}
                {summary.hasMoreNames && <p className="muted">There are more names than these.</p>}
            </div>
        </div>
    );
}

/**
 * Remembers by identity which drafts have been sent. Because it lives outside the component, the
 * mark survives when the head is rendered anew, and because it is weak, it doesn't keep discarded
 * drafts in memory.
 */
const applied = new WeakSet<ChangeDraft>();

/** Describes the pending changes, with a button to apply them. */
export function PropertiesHead({ tab }: PanelPartProps): ReactNode {
    const chosen = useChosenProperties(tab);
    const change = chosen && wantedChange(chosen.draft);
    // With nothing to apply, the head has room for the total. It is shown only if a path ending in
    // a slash, a folder, is selected, because only then does the count tell more than the
    // selection itself.
    if (!change) {
        const hasCounted = chosen?.state === "whole" && chosen.items.paths.some((path) => path.endsWith("/"));
        return hasCounted && <small>{countedIn(chosen.summary!)}</small>;
    }
    const { items, summary, state } = chosen;
    const problem = changeProblem(change);

    async function run(): Promise<void> {
        if (applied.has(chosen!.draft)) {
            // A second click would try to change the same files again, and fail because they have changed.
            return;
        }
        // Set before waiting for the request, so that a second click during it already finds the
        // mark.
        applied.add(chosen!.draft);
        try {
            // The number of files and the etags come from the summary the user was looking at, so
            // the request describes the state on which the change was based.
            await propertyRequests.change(items, change!, summary?.files, summary?.etags);
            // Passes the `chosen` from the time of the click, since the user may have selected
            // other files during the request.
            dropDraft(tab, chosen!);
        } catch (error) {
            // Without this, the draft would stay marked after a failure and further clicks on the
            // button would do nothing.
            applied.delete(chosen!.draft);
            tell(`Nothing was changed: ${(error as Error).message}`, { failed: true });
        }
    }

    return (
        <>
            {problem !== undefined && (
                <small className="failed properties-problem" data-hint={problem}>
                    {problem}
                </small>
            )}
            <button type="button" className="plain-button" onClick={() => changeDraft(tab, emptyDraft)}>
                Leave it as it is
            </button>
            <button type="button" className="push-button" disabled={problem !== undefined || state !== "whole"} onClick={() => void run()}>
                Change {counted(summary?.files ?? 0, "file")}
            </button>
        </>
    );
}

/** Shows and changes the properties of the selected files. */
export function PropertiesPart({ tab, holder: { account, name: container }, items }: PanelPartProps): ReactNode {
    const chosen = useChosenProperties(tab);
    // The joined etags change when the same paths come back with new versions, for example from
    // "a,b" to "a,c". The paths alone wouldn't show that.
    useEffect(() => {
        const paths = items.map(({ path }) => path);
        chooseProperties(tab, { account, container, paths }, items.map(({ etag }) => etag).join());
    }, [tab, account, container, items]);
    // `followChanges` itself is the effect: it runs once when the panel appears, and if it returns
    // a function, React calls that when the panel goes.
    useEffect(followChanges, []);
    if (!chosen) {
        return null;
    }
    // If only files are selected, their disabled fields are shown while reading. With a folder
    // among them, reading can take long, so `Counting` appears with its total and its Stop button
    // until the result is known.
    const isCounted = isKnown(chosen) || (chosen.state === "reading" && !chosen.items.paths.some((path) => path.endsWith("/")));
    return isCounted ? <Fields tab={tab} chosen={chosen} /> : <Counting tab={tab} chosen={chosen} />;
}
