/*
 * Parses a report into a tree of elements and enforces the limits on depth and number of elements.
 * `parseReportXml` first has the text read into plain entries, then `buildXmlTree` converts them
 * while one shared state counts elements and holds the first error. Syntax errors and exceeded
 * limits come back as refusals. The lookups at the end find direct children by name.
 */
import { DEFAULT_DEADLOCK_LIMITS, type DeadlockLimits } from "./limits.ts";
import { refused, type Outcome, type OutcomeError } from "./outcome.ts";
import { readXmlEntries, XmlSyntaxError, type XmlEntry } from "./xmlReader.ts";

export interface XmlTreeNode {
    /** In the original spelling. */
    name: string;
    attributes: ReadonlyMap<string, string>;
    /** Only elements, in document order. */
    children: XmlTreeNode[];
    /** The element's own text, untrimmed. */
    text: string;
}

/**
 * One object is passed through the whole recursion, so the count covers the complete document and
 * not a single branch.
 */
export interface TreeBuildState {
    /** The number of elements read so far. */
    elements: number;
    limits: Pick<DeadlockLimits, "maxDepth" | "maxNodes">;
    /** The first limit that was reached. Nothing is read after that. */
    error?: OutcomeError;
}

export function buildXmlTree(entries: readonly XmlEntry[] | undefined, depth: number, state: TreeBuildState): XmlTreeNode[] {
    const nodes: XmlTreeNode[] = [];
    const { maxDepth, maxNodes } = state.limits;
    for (const entry of entries ?? []) {
        // An error set deep in the recursion ends the loops of all the outer levels here.
        if (state.error) {
            break;
        }
        if (typeof entry === "string") {
            continue;
        }
        // The root has depth 1, so with a limit of 3 an element on the third level is accepted and
        // one on the fourth refused.
        if (depth > maxDepth) {
            state.error = { kind: "too_deep", message: `XML nesting exceeds ${maxDepth} levels.` };
            break;
        }
        state.elements++;
        if (state.elements > maxNodes) {
            state.error = { kind: "too_many_nodes", message: `XML contains more than ${maxNodes} elements.` };
            break;
        }
        const { name, attributes } = entry;
        // Text inside child elements isn't included: `a` in <a>x<b>y</b>z</a> gets "xz".
        const text = entry.children.filter((child) => typeof child === "string").join("");
        nodes.push({ name, attributes, children: buildXmlTree(entry.children, depth + 1, state), text });
    }
    return nodes;
}

function readEntries(text: string, maxElements: number): Outcome<{ entries: XmlEntry[] }> {
    try {
        return { ok: true, entries: readXmlEntries(text, maxElements) };
    } catch (error) {
        // Covers thrown values that aren't errors as well as errors with an empty message.
        const reason = (error instanceof Error && error.message) || "Unknown XML parse error";
        const place = error instanceof XmlSyntaxError ? ` at line ${error.line}, column ${error.column}` : "";
        return refused({ kind: "invalid_xml", message: `Invalid XML${place}: ${reason}` });
    }
}

export function parseReportXml(text: string, limits: DeadlockLimits = DEFAULT_DEADLOCK_LIMITS): Outcome<{ root: XmlTreeNode[] }> {
    // One element more than allowed is enough to notice that the limit is exceeded.
    const read = readEntries(text, limits.maxNodes + 1);
    if (!read.ok) {
        return read;
    }
    const state: TreeBuildState = { elements: 0, limits };
    const root = buildXmlTree(read.entries, 1, state);
    // A tree cut short by a limit is discarded, so callers never get a partial one.
    return state.error ? refused(state.error) : { ok: true, root };
}

/** Upper and lower case don't matter in element names. */
export const isNamed = (node: XmlTreeNode, name: string): boolean => node.name.toLowerCase() === name.toLowerCase();

export const childrenNamed = (node: XmlTreeNode, name: string): XmlTreeNode[] => node.children.filter((child) => isNamed(child, name));

export const firstChildNamed = (node: XmlTreeNode, name: string): XmlTreeNode | undefined =>
    node.children.find((child) => isNamed(child, name));
