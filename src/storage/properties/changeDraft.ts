import type { WantedChange } from "../../../backend/azure-storage/properties/requests.ts";
import type { ArchivePriority, FileHeader, Tier } from "../../../backend/azure-storage/properties/propertiesPort.ts";
import { changesProblem } from "../../../backend/azure-storage/properties/propertyRules.ts";
import type { Shared } from "../../../backend/azure-storage/properties/summary.ts";

export type NamedKind = "metadata" | "tags";

/** A new line for metadata or a tag. */
export interface NewNamed {
    name: string;
    value: string;
}

/** The values that the user has changed. All others stay as they are, even if the files differ. */
export interface ChangeDraft {
    headers: Partial<Record<FileHeader, string | null>>;
    metadata: Record<string, string | null>;
    tags: Record<string, string | null>;
    added: Record<NamedKind, NewNamed[]>;
    tier?: Tier;
    priority: ArchivePriority;
}

export const emptyDraft: ChangeDraft = {
    headers: {},
    metadata: {},
    tags: {},
    added: { metadata: [], tags: [] },
    tier: undefined,
    priority: "Standard",
};

/** Records a value that the user has entered. If it is the same as before, there is no change. An empty text removes the value. */
export function typedOver<Values extends Partial<Record<string, string | null>>>(
    values: Values,
    name: string,
    text: string | null,
    shared: Shared | undefined,
    files: number,
): Values {
    const { [name]: _, ...others } = values;
    // The field is empty if only some of the files have the value.
    const shown = shared?.files === files ? (shared.value ?? "") : "";
    return (text === shown ? others : { ...others, [name]: text === "" ? null : text }) as Values;
}

const withAdded = (values: Record<string, string | null>, added: readonly NewNamed[]): Record<string, string | null> => ({
    ...values,
    ...Object.fromEntries(added.filter(({ name, value }) => name !== "" || value !== "").map(({ name, value }) => [name.trim(), value])),
});

const filled = <Values extends object>(values: Values): Values | undefined => (Object.keys(values).length > 0 ? values : undefined);

/** Undefined if there is nothing to change. */
export function wantedChange({ headers, metadata, tags, added, tier, priority }: ChangeDraft): WantedChange | undefined {
    const properties = filled({
        ...(filled(headers) && { headers }),
        ...(filled(withAdded(metadata, added.metadata)) && { metadata: withAdded(metadata, added.metadata) }),
        ...(filled(withAdded(tags, added.tags)) && { tags: withAdded(tags, added.tags) }),
    });
    return filled({ ...(properties && { properties }), ...(tier && { tier: { tier, priority } }) });
}

export const changeProblem = (change: WantedChange | undefined): string | undefined => changesProblem(change?.properties ?? {});
