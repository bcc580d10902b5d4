/*
 * Draws the storage accounts and their contents as a tree and connects the nodes to menus, keys
 * and requests. The nodes are built from two stores, the saved accounts and the contents read so
 * far, while the app store remembers which nodes are open. Opening and closing go through one
 * callback that also starts or stops reading, so changing the open state alone would leave the
 * contents out of step.
 */
import { useCallback, useMemo, type KeyboardEvent, type ReactNode } from "react";
import { IconButton } from "../pieces/buttons.tsx";
import type { MenuEntries } from "../pieces/menus.tsx";
import { Tree } from "../pieces/Tree.tsx";
import { useSideFilter } from "../side/sideFilter.ts";
import { setNodeOpen, useAppStore } from "../stores/appStore.ts";
import { accountMenu, contentMenu, openAccountForm, removeAccount } from "./accountMenu.ts";
import { openContents, stopReading, useAccountContents } from "./accountContents.ts";
import { contentKinds } from "./contentKinds.ts";
import { useStorageAccounts } from "./storageAccounts.ts";
import { accountNode, type StorageNode } from "./storageNodes.tsx";
import "./storage.css";

/**
 * A node's own open action takes precedence over its content, and a node with neither stands for
 * the account.
 */
const menuOf = ({ account, content, open }: StorageNode): MenuEntries =>
    open
        ? [{ label: "Open", icon: "open", keys: "Enter", run: open }]
        : content
          ? contentMenu(account, content.kind, content.name)
          : accountMenu(account);

/**
 * Returns whether the key was handled. F2 and Delete act only on the account's own node, so Delete
 * on a container doesn't remove the whole account.
 */
function press({ account, content, open }: StorageNode, { key }: KeyboardEvent): boolean {
    const act = content || open ? undefined : { F2: () => openAccountForm(account), Delete: () => void removeAccount(account) }[key];
    act?.();
    return act !== undefined;
}

/** The storage accounts and their contents. No account is queried until the user opens it. */
export function StorageTree(): ReactNode {
    const { accounts } = useStorageAccounts();
    const { known } = useAccountContents();
    const { filter } = useSideFilter();
    const openNodes = useAppStore((state) => state.openNodes);
    // Rebuilt when accounts or contents change, but not when a node is opened or the filter is
    // typed.
    const roots = useMemo(() => accounts.map((account) => accountNode(account, known.get(account.id))), [accounts, known]);
    const isOpen = useMemo(() => {
        const open = new Set(openNodes);
        return (id: string) => open.has(id);
    }, [openNodes]);
    const setOpen = useCallback(({ id, account }: StorageNode, open: boolean) => {
        if (open) {
            // Requests only lists that are missing or have failed, so reopening an account doesn't
            // read complete lists again.
            openContents(account);
        } else {
            // Complete lists survive this. A list still being read is dropped and starts over at
            // the next opening.
            stopReading(account.id);
        }
        setNodeOpen(id, open);
    }, []);
    return (
        <section className="storage-tree">
            <header className="tree-head">
                <h2>Storage</h2>
                <IconButton icon="add" label="New storage account" onClick={() => openAccountForm()} />
            </header>
            {accounts.length === 0 ? (
                <p className="side-hint">Azure Storage accounts you add appear here.</p>
            ) : (
                <Tree
                    label="Storage accounts"
                    roots={roots}
                    isOpen={isOpen}
                    setOpen={setOpen}
                    filter={filter}
                    menuOf={menuOf}
                    choose={(node) => {
                        // For an account that is stored as open but has no children yet, !true ||
                        // true gives true, so choosing it loads the contents instead of closing
                        // it.
                        if (node.open) {
                            node.open();
                        } else if (node.content) {
                            // A kind needn't provide an open action, and choosing a node of such a
                            // kind does nothing.
                            contentKinds[node.content.kind].open?.(node.account.id, node.content.name);
                        } else {
                            // An account that was left open appears closed until its contents are requested.
                            setOpen(node, !isOpen(node.id) || node.children?.() === undefined);
                        }
                    }}
                    press={press}
                />
            )}
        </section>
    );
}
