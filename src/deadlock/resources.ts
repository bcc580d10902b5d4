/*
 * Converts one resource element of the XML tree into a `DeadlockResource` with its owners and
 * waiters. Defects in the element don't stop the reading: they are added to the caller's
 * `warnings`, and a substitute is used or the entry is skipped. The resource's id is settled first
 * because the warnings about its participants quote it.
 */
import { readIntAttribute, readTextAttribute } from "./attributes.ts";
import type { DeadlockResource, LockParticipant } from "./report.ts";
import { deadlockResourceLabel, isLockKind, resourceKindOf } from "./resourceKinds.ts";
import { childrenNamed, firstChildNamed, type XmlTreeNode } from "./xmlTree.ts";

/**
 * A missing list gives an empty array without a warning; `readDeadlockResource` warns only if both
 * lists are missing.
 */
export function readParticipants(
    list: XmlTreeNode | undefined,
    childName: string,
    role: LockParticipant["role"],
    warnings: string[],
    resourceId: string,
): LockParticipant[] {
    const participants: LockParticipant[] = [];
    for (const { attributes } of list ? childrenNamed(list, childName) : []) {
        const processId = readTextAttribute(attributes.get("id"));
        if (processId === undefined) {
            warnings.push(`Resource "${resourceId}" has a <${childName}> without a process id; it was skipped.`);
            continue;
        }
        participants.push({
            processId,
            role,
            mode: readTextAttribute(attributes.get("mode")),
            requestType: readTextAttribute(attributes.get("requestType")),
            attributes: new Map(attributes),
        });
    }
    return participants;
}

/** How many levels deep the element with the table's name may be inside another one. */
const deepest = 3;

/**
 * Checks all direct children before descending, then searches branch by branch in document order.
 * A deep match in the first branch therefore wins over a shallower one in the second. With `depth`
 * running from 0 to 3, four levels below the resource are examined.
 */
function underlyingIn({ children }: XmlTreeNode, depth = 0): XmlTreeNode["attributes"] | undefined {
    const named = children.find(({ attributes }) => readTextAttribute(attributes.get("objectname")) !== undefined);
    if (named || depth === deepest) {
        return named?.attributes;
    }
    for (const child of children) {
        const found = underlyingIn(child, depth + 1);
        if (found) {
            return found;
        }
    }
    return undefined;
}

export function readDeadlockResource(element: XmlTreeNode, index: number, warnings: string[]): DeadlockResource {
    const { name, attributes } = element;
    const text = (attribute: string): string | undefined => readTextAttribute(attributes.get(attribute));
    const kind = resourceKindOf(name);
    let id = text("id");
    if (id === undefined) {
        // `index` starts at 0 but the warning counts from 1: a third resource named keylock gets
        // the id "keylock-2" and is reported as #3.
        id = `${name}-${index}`;
        warnings.push(`Resource #${index + 1} (<${name}>) has no id attribute; using "${id}".`);
    }
    const ownerList = firstChildNamed(element, "owner-list");
    const waiterList = firstChildNamed(element, "waiter-list");
    const owners = readParticipants(ownerList, "owner", "owner", warnings, id);
    const waiters = readParticipants(waiterList, "waiter", "waiter", warnings, id);
    if (kind === "unknown") {
        warnings.push(`Unknown resource element <${name}>; shown with partial interpretation.`);
    }
    // One list is enough, even if it has no entries.
    const hasLists = ownerList !== undefined || waiterList !== undefined;
    if (!hasLists) {
        warnings.push(`Resource "${id}" has no owner-list or waiter-list.`);
    }
    // `partial` is true for every kind that isn't a lock, and for locks without lists; the
    // wait-for graph derives no blocking from such resources. Spreading `false` adds nothing, so
    // known kinds have no `underlying` key.
    return {
        id,
        kind,
        rawTagName: name,
        partial: !isLockKind(kind) || !hasLists,
        label: deadlockResourceLabel(kind, attributes),
        dbId: readIntAttribute(attributes.get("dbid")),
        objectName: text("objectname"),
        indexName: text("indexname"),
        hobtId: text("hobtid"),
        mode: text("mode"),
        attributes: new Map(attributes),
        ...(kind === "unknown" && { underlying: underlyingIn(element) }),
        owners,
        waiters,
    };
}
