/*
 * Builds the object tree's nodes for a storage account from the lists that have been read so far.
 * `accountNode` makes the account's own node and takes its children from `childrenOf`, which
 * combines the pages of each list, nodes for failures and, for signed-in accounts, an entry for
 * disks. Nothing is requested while building; only refreshing a node or opening the disks starts
 * something. Contents arrive in pages, so the same account is built repeatedly, and the nodes of
 * known pages are reused.
 */
import type { StorageContent } from "../../backend/azure-storage/accounts/requests.ts";
import type { StorageAccount } from "../../backend/azure-storage/accounts/storageAccount.ts";
import type { Failure } from "../../desktop/requests.ts";
import { openDisks } from "../disks/disksTab.tsx";
import { nodeIdOf } from "../objectTree/nodeIds.ts";
import { Icon } from "../pieces/Icon.tsx";
import { EngineSign, Ring } from "../pieces/Signs.tsx";
import type { Children, TreeNode } from "../pieces/treeRows.ts";
import { readContents, type AccountContents, type ContentList } from "./accountContents.ts";
import { contentKinds } from "./contentKinds.ts";

export interface StorageNode extends TreeNode {
    account: StorageAccount;
    /** The content that the node stands for. Undefined for the account itself, and for a list that can't be read. */
    content?: { kind: StorageContent; name: string };
    /** Opens an item that isn't part of the account's own contents. */
    open?: () => void;
}

/** Cached, because lists are long and arrive page by page. */
const pageNodes = new WeakMap<readonly string[], StorageNode[]>();

function nodesOf(account: StorageAccount, kind: StorageContent, page: readonly string[]): StorageNode[] {
    const known = pageNodes.get(page);
    // The nodes hold the account object, so they are only reused for that same object, and an
    // edited account gets new ones. An empty page has no first node and is simply mapped again.
    if (known?.[0]?.account === account) {
        return known;
    }
    const { icon, note } = contentKinds[kind];
    const nodes = page.map((name): StorageNode => ({
        id: nodeIdOf("storage", account.id, kind, name),
        label: name,
        sign: <Icon name={icon} />,
        note,
        account,
        content: { kind, name },
    }));
    pageNodes.set(page, nodes);
    return nodes;
}

/** Some types of accounts don't have all services, and a signed address may be for a different one. That isn't an error worth reporting. */
export const isAbsent = ({ code }: Failure): boolean => code === "ENOTFOUND" || code === "AuthorizationServiceMismatch";

function failedNode(account: StorageAccount, kind: StorageContent, { message }: Failure): StorageNode {
    return {
        id: nodeIdOf("storage", account.id, kind),
        label: contentKinds[kind].name,
        sign: <Icon name="failed" />,
        marks: (
            <small className="failed" data-hint={message}>
                {message}
            </small>
        ),
        account,
    };
}

/** Signed-in users can also see the disks of their subscriptions. */
const disksNode = (account: StorageAccount): StorageNode => ({
    id: nodeIdOf("storage", account.id, "disks"),
    label: "Managed disks",
    sign: <Icon name="drive" />,
    account,
    open: () => openDisks(account),
});

function childrenOf(account: StorageAccount, contents: AccountContents | undefined): Children | undefined {
    // An address for a single item shows just that item, whatever has been read.
    if (account.only) {
        return nodesOf(account, account.only.kind, [account.only.name]);
    }
    // Goes by the order of `contentKinds`, so the groups keep their places no matter which list
    // arrives first.
    const lists = (Object.keys(contentKinds) as StorageContent[]).flatMap((kind): [StorageContent, ContentList][] => {
        const list = contents?.[kind];
        return list ? [[kind, list]] : [];
    });
    // Nothing has been read or has failed yet, which differs from an empty array, the sign of an
    // empty account.
    if (lists.length === 0) {
        return undefined;
    }
    const failures = lists.flatMap(([, { failure }]) => failure ?? []);
    const beside = account.signIn === undefined ? [] : [disksNode(account)];
    // If every list failed, the account as a whole counts as failed and one message stands for
    // all. A signed-in account still has its disks, so there the failure becomes a node beside
    // them. This comes before the filter for absent services, so an account where all are absent
    // shows a failure instead of looking empty.
    if (failures.length === lists.length) {
        const [[kind]] = lists as [[StorageContent, ContentList]];
        return beside.length === 0 ? { failure: failures[0]!.message } : [failedNode(account, kind, failures[0]!), ...beside];
    }
    // Pages that arrived before a failure stay visible, followed by the failure. If containers
    // were read and queues are absent, only the containers appear.
    const nodes = lists.flatMap(([kind, { pages, failure }]) => [
        ...pages.flatMap((page) => nodesOf(account, kind, page)),
        ...(failure && !isAbsent(failure) ? [failedNode(account, kind, failure)] : []),
    ]);
    const all = [...nodes, ...beside];
    // Counts as loading only while there is nothing to show. As soon as one node exists, including
    // the one for disks, the nodes are shown and the account's ring tells that more are coming.
    return all.length === 0 && lists.some(([, { isWhole }]) => !isWhole) ? "loading" : all;
}

export const accountNodeId = (account: string): string => nodeIdOf("storage", account);

export function accountNode(account: StorageAccount, contents: AccountContents | undefined): StorageNode {
    const children = childrenOf(account, contents);
    const isComing = Object.values(contents ?? {}).some((list) => list && !list.isWhole);
    return {
        id: accountNodeId(account.id),
        label: account.name,
        sign: <EngineSign engine="azure" />,
        marks: isComing && children !== "loading" && <Ring label="More are coming" />,
        note: Array.isArray(children) && children.length === 0 ? "empty" : undefined,
        children: () => children,
        refresh: () => readContents(account),
        account,
    };
}
