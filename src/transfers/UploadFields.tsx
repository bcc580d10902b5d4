/*
 * Renders the collapsible option form of an upload and hands each edit to its caller as a complete
 * set of options. The component keeps its own copy of the options, which starts from the caller's
 * and goes out again with each change. Which blob types and tiers can be picked comes from the
 * backend for the given holder, so those two fields appear once the answer arrives. Metadata is
 * held twice: as the lines being typed, and as the record derived from them that goes into the
 * options.
 */
import { useEffect, useState, type ReactNode } from "react";
import type { Tier } from "../../backend/azure-storage/properties/propertiesPort.ts";
import type { StorageHolder } from "../../backend/azure-storage/storageItems.ts";
import type { IfThere } from "../../backend/azure-storage/transfers/transferManagerTypes.ts";
import type { BlobType, UploadOptions } from "../../backend/azure-storage/upload-options/blobTypesPort.ts";
import { UPLOAD_CHANNELS, type UploadOffer, type UploadRequests } from "../../backend/azure-storage/upload-options/requests.ts";
import { backend } from "../backend/index.ts";
import { Icon } from "../pieces/Icon.tsx";
import type { NewNamed } from "../storage/properties/changeDraft.ts";
import { NamedValues } from "../storage/properties/NamedValues.tsx";
import { tiers } from "../storage/properties/propertyNames.ts";
import "../storage/properties/storageProperties.css";

const uploadRequests = backend.client<UploadRequests>(UPLOAD_CHANNELS);

/**
 * The select lists these in the order written here. As the record is keyed by IfThere, a new value
 * there won't compile until it has a label.
 */
const takenNames: Record<IfThere, string> = {
    ask: "Ask when the others are done",
    replace: "Replace the existing file",
    skip: "Keep the existing file",
};

/**
 * Labels only. The types on offer come from the backend, so an entry here doesn't make a type
 * selectable.
 */
const blobTypes: Record<BlobType, string> = {
    block: "Block blob, the default",
    append: "Append blob, which only grows",
    page: "Page blob, for disks",
};

/** Summarizes the options that differ from the defaults while they are collapsed. */
function summaryOf({ ifThere, blobType, tier, contentType, metadata }: UploadOptions): string {
    // Only the metadata names go into the summary; their values are left out.
    const names = Object.keys(metadata);
    // The first part is there even for the defaults, which read "asks about existing files".
    // Append blobs with an owner in the metadata give "asks about existing files, append blobs,
    // owner".
    return [
        { ask: "asks about existing files", replace: "replaces existing files", skip: "keeps existing files" }[ifThere],
        ...(blobType === "block" ? [] : [`${blobType} blobs`]),
        ...(tier === undefined ? [] : [`tier ${tier}`]),
        ...(contentType === undefined ? [] : [contentType]),
        ...(names.length > 0 ? [names.join(", ")] : []),
    ].join(", ");
}

interface Props {
    holder: StorageHolder;
    /**
     * Read on the first render only, as the initial state. Passing other options later doesn't
     * change the fields.
     */
    start: UploadOptions;
    /**
     * Gets the whole options after each edit, not just the changed part. It isn't called on
     * mounting, so the caller has to begin with the same value it passes as `start`.
     */
    change: (options: UploadOptions) => void;
}

/** All options of an upload besides its files. None of them is required. */
export function UploadFields({ holder, start, change }: Props): ReactNode {
    const [options, setOptions] = useState(start);
    // Kept as lines beside the record in `options`, because a record can't hold a line whose name
    // is still empty, or two lines with the same name.
    const [added, setAdded] = useState<NewNamed[]>(Object.entries(start.metadata).map(([name, value]) => ({ name, value })));
    // Starts open if there is metadata already, for example when the form comes back after a
    // rejected upload, so that the entries are in sight.
    const [isOpen, setOpen] = useState(added.length > 0);
    // Empty lists hide the Kind and Tier fields. They stay hidden while the request runs and also
    // if it fails.
    const [offer, setOffer] = useState<UploadOffer>({ blobTypes: [], tiers: [] });
    // Asks again when another holder is passed, since the offer depends on it.
    useEffect(() => {
        // If the account can't be reached, the upload itself reports it.
        uploadRequests.offer(holder).then(setOffer, () => {});
    }, [holder]);
    // The one way to change an option: it updates the form and the caller together, so both hold
    // the same values.
    function set(changed: Partial<UploadOptions>): void {
        // A key given as undefined still overwrites the old value. That is how choosing another
        // kind clears the tier, and how an emptied content type returns to the default.
        const next = { ...options, ...changed };
        setOptions(next);
        change(next);
    }
    function setMetadata(lines: NewNamed[]): void {
        setAdded(lines);
        // Lines without a name are dropped here but stay on screen. If two lines share a name, the
        // later one wins.
        set({ metadata: Object.fromEntries(lines.filter(({ name }) => name !== "").map(({ name, value }) => [name, value])) });
    }
    // Undefined without a chosen tier, or if the tier has no text in `tiers`; the paragraph is
    // then left out.
    const note = options.tier && tiers[options.tier as Tier];
    // Tier is shown for block blobs only, and Kind only if there is more than one to choose from.
    // NamedValues gets no known values and empty handlers for changing and undoing, because an
    // upload can only add metadata.
    return (
        <section className="upload-options" aria-label="Upload options">
            <button type="button" className="quiet-button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
                <Icon name={isOpen ? "choose" : "unfold"} />
                Options
                <span className="muted">{summaryOf(options)}</span>
            </button>
            {isOpen && (
                <div className="upload-fields">
                    <div>
                        <label>
                            <span>Existing files</span>
                            <select
                                className="field"
                                value={options.ifThere}
                                onChange={({ target }) => set({ ifThere: target.value as IfThere })}
                            >
                                {Object.entries(takenNames).map(([id, words]) => (
                                    <option key={id} value={id}>
                                        {words}
                                    </option>
                                ))}
                            </select>
                        </label>
                        {offer.blobTypes.length > 1 && (
                            <label>
                                <span>Kind</span>
                                <select
                                    className="field"
                                    value={options.blobType}
                                    onChange={({ target }) => set({ blobType: target.value as BlobType, tier: undefined })}
                                >
                                    {offer.blobTypes.map((type) => (
                                        <option key={type} value={type}>
                                            {blobTypes[type]}
                                        </option>
                                    ))}
                                </select>
                            </label>
                        )}
                        {offer.tiers.length > 0 && options.blobType === "block" && (
                            <label>
                                <span>Tier</span>
                                <select
                                    className="field"
                                    value={options.tier ?? ""}
                                    onChange={({ target }) => set({ tier: target.value || undefined })}
                                >
                                    <option value="">The account's own</option>
                                    {offer.tiers.map((tier) => (
                                        <option key={tier}>{tier}</option>
                                    ))}
                                </select>
                            </label>
                        )}
                        <label>
                            <span>Content type</span>
                            <input
                                className="field"
                                value={options.contentType ?? ""}
                                placeholder="From each file's name"
                                autoComplete="off"
                                spellCheck={false}
                                onChange={({ target }) => set({ contentType: target.value.trim() || undefined })}
                            />
                        </label>
                        {note && <p className="muted">{note}</p>}
                    </div>
                    <NamedValues
                        title="Metadata"
                        known={{}}
                        files={0}
                        typed={{}}
                        added={added}
                        disabled={false}
                        change={() => {}}
                        undo={() => {}}
                        add={setMetadata}
                    />
                </div>
            )}
        </section>
    );
}
