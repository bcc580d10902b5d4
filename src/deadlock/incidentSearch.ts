/*
 * Finds the incidents of a document twice: as elements of the parsed tree, with the time of the
 * event around them, and as slices of the raw text. Both searches take only outermost deadlock
 * elements in document order, which lets a caller pair the results by position.
 */
import { readTextAttribute } from "./attributes.ts";
import type { DeadlockLimits } from "./limits.ts";
import { scanMarkup } from "./markupScan.ts";
import { refused, type Outcome } from "./outcome.ts";
import type { WrapperKind } from "./report.ts";
import { childrenNamed, firstChildNamed, isNamed, type XmlTreeNode } from "./xmlTree.ts";

export interface FoundIncident {
    element: XmlTreeNode;
    /** The time of the surrounding event. */
    timestamp?: string;
}

function reportWrapperKind([first]: readonly XmlTreeNode[]): WrapperKind {
    if (!first || isNamed(first, "deadlock")) {
        return "deadlock";
    }
    if (isNamed(first, "deadlock-list")) {
        return "deadlock-list";
    }
    // Any other root counts as a list of events, whatever its name.
    return isNamed(first, "event") ? "xe-event" : "xe-event-list";
}

function readEventTimestamp(event: XmlTreeNode): string | undefined {
    const own = readTextAttribute(event.attributes.get("timestamp"));
    if (own !== undefined) {
        return own;
    }
    // Without a usable attribute, the time is taken from a data element named "timestamp". One
    // with a blank value is passed over in favour of the next.
    for (const data of childrenNamed(event, "data")) {
        if (data.attributes.get("name")?.toLowerCase() === "timestamp") {
            const value = readTextAttribute(firstChildNamed(data, "value")?.text);
            if (value !== undefined) {
                return value;
            }
        }
    }
    return undefined;
}

/** Returns false if there are more than `max`. */
function collectDeadlockElements(node: XmlTreeNode, timestamp: string | undefined, found: FoundIncident[], max: number): boolean {
    if (isNamed(node, "deadlock")) {
        // Checked before adding, so with a maximum of 3 the fourth incident returns false.
        if (found.length >= max) {
            return false;
        }
        found.push({ element: node, timestamp });
        return true;
    }
    // An event without a time of its own passes on that of an outer event.
    const inherited = (isNamed(node, "event") ? readEventTimestamp(node) : undefined) ?? timestamp;
    // every() stops at the first false, which ends the whole walk as soon as the limit is
    // exceeded.
    return node.children.every((child) => collectDeadlockElements(child, inherited, found, max));
}

export function findDeadlockIncidents(
    root: readonly XmlTreeNode[],
    { maxIncidents }: Pick<DeadlockLimits, "maxIncidents">,
): Outcome<{ wrapper: WrapperKind; incidents: FoundIncident[] }> {
    const incidents: FoundIncident[] = [];
    if (!root.every((node) => collectDeadlockElements(node, undefined, incidents, maxIncidents))) {
        return refused({
            kind: "too_many_incidents",
            message: `The document lists more than ${maxIncidents} deadlock incidents; split it before importing.`,
        });
    }
    if (incidents.length === 0) {
        return refused({
            kind: "no_deadlock",
            message:
                "No <deadlock> element found. Expected a SQL Server deadlock report (.xdl), a <deadlock-list>, or an Extended Events xml_deadlock_report event.",
        });
    }
    return { ok: true, wrapper: reportWrapperKind(root), incidents };
}

/** The outermost `deadlock` elements in the raw text; undefined unless there are exactly `count` of them. */
export function sliceIncidentXml(text: string, count: number): string[] | undefined {
    const slices: string[] = [];
    let openStart = -1;
    let depth = 0;
    scanMarkup(text, ({ name, closing, selfClosing, start, end }) => {
        // Comments and CDATA sections arrive without a name, so a deadlock tag quoted inside them
        // is ignored here.
        if (name !== "deadlock") {
            return;
        }
        if (selfClosing) {
            // At a greater depth the element is already part of the outer slice:
            // <deadlock><deadlock/></deadlock> gives one slice.
            if (depth === 0) {
                slices.push(text.slice(start, end));
            }
        } else if (closing) {
            if (openStart >= 0 && depth === 1) {
                slices.push(text.slice(openStart, end));
                openStart = -1;
            }
            // A stray closing tag must not make the depth negative, or the next opening tag
            // wouldn't count as outermost.
            depth = Math.max(0, depth - 1);
        } else {
            if (depth === 0) {
                openStart = start;
            }
            depth++;
        }
    });
    // With a different count the positions can't be trusted, and an incident might get the text of
    // another.
    return slices.length === count ? slices : undefined;
}
