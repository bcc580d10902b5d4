/*
 * Builds the page of one file: a bar with its place, a sentence about its lease or deletion, the
 * list of its contents and a panel for the selected one. The tab's state only remembers the place,
 * the key of the selection and whether the content is being read, while contents, lease and delete
 * policy come from hooks. Context menu, deletion and panel work on the bundle that `given` makes
 * for the content they concern. Until there are contents to list, a message takes the place of
 * everything below the bar.
 */
import { Fragment, type ReactNode } from "react";
import type { FileContent } from "../../../backend/azure-storage/history/historyPort.ts";
import { folderOf, foldersTo, nameOf } from "../../../backend/azure-storage/storageItems.ts";
import { CommandButton } from "../../pieces/buttons.tsx";
import { FailedNotice } from "../../pieces/FailedNotice.tsx";
import { Icon } from "../../pieces/Icon.tsx";
import { openMenu } from "../../pieces/menus.tsx";
import { Ring } from "../../pieces/Signs.tsx";
import { Split } from "../../pieces/Split.tsx";
import { openFolder } from "../folder/openFolder.ts";
import { AccountLabel } from "../AccountLabel.tsx";
import { useStorageAccount } from "../storageAccounts.ts";
import type { TabProps } from "../../tabs/tabKind.ts";
import { bringBackFile, type FilePlace } from "./contentActions.ts";
import { ContentPanel } from "./ContentPanel.tsx";
import { contentMenu, removeGiven, type ContentGiven } from "./contentSteps.ts";
import { ContentTable } from "./ContentTable.tsx";
import { countText } from "./contentWords.ts";
import { changePolicy, policyText, useDeletePolicy } from "./deletePolicies.ts";
import { contentKey, readFile, useFileContents, useFileRead } from "./fileContents.ts";
import type { FileTabState } from "./fileTab.tsx";
import { useHeldLease } from "./heldLeases.ts";
import { LeaseSentence } from "./LeaseSentence.tsx";
import "./file.css";

/** The path from the container to the file. */
function Way({ holder, path }: FilePlace): ReactNode {
    return (
        <nav className="crumbs" aria-label="Place">
            {foldersTo(folderOf(path)).map((folder) => (
                <Fragment key={folder}>
                    <Icon name="unfold" />
                    <button type="button" className="link" onClick={() => openFolder(holder, folder)}>
                        {folder === "" ? holder.name : nameOf(folder)}
                    </button>
                </Fragment>
            ))}
            <Icon name="unfold" />
            <b>{nameOf(path)}</b>
        </nav>
    );
}

/**
 * Shows how long deleted items are kept, as a button that changes it. The policy is handed in
 * because the page also needs it to decide how a deletion proceeds.
 */
function Policy({ account, known }: { account: string; known: ReturnType<typeof useDeletePolicy> }): ReactNode {
    // The account may not be in the list of known accounts, in which case its identifier serves as
    // the name.
    const name = useStorageAccount(account)?.name ?? account;
    // Nothing is shown until the policy has been read, so changePolicy always gets a policy to
    // start from.
    const { policy } = known ?? {};
    return (
        policy && (
            <button
                type="button"
                className="status-position"
                data-hint="Change how long the account keeps deleted items"
                onClick={() => void changePolicy(account, name, policy)}
            >
                {policyText(policy)}
            </button>
        )
    );
}

/** A deleted file has no lease, but it may be possible to restore it. */
function Sentence({ place, contents }: { place: FilePlace; contents: readonly FileContent[] }): ReactNode {
    // A file counts as deleted when none of its contents is the current one, even if older
    // versions or snapshots can still be read.
    const present = contents.find(({ isCurrent }) => isCurrent);
    return (
        <h1 className="sentence asks selectable">
            {present ? (
                <LeaseSentence item={place} state={present.lease} read={() => void readFile(place.holder, place.path)} />
            ) : (
                <>
                    {nameOf(place.path)} is deleted.
                    <button type="button" className="plain-button" onClick={() => void bringBackFile(place)}>
                        Restore it
                    </button>
                    <small className="muted">
                        It comes back with its last content
                        {contents.some(({ deleted }) => deleted) && ", and so do all of its deleted versions and snapshots"}.
                    </small>
                </>
            )}
        </h1>
    );
}

/**
 * Chooses between waiting, failure, an empty result and the actual page, in this order. All its
 * hooks run before the first return, since React needs them in the same order on each rendering.
 */
function Content({ state, setState }: TabProps<FileTabState>): ReactNode {
    const { holder, path } = state;
    const { contents, failure } = useFileContents(holder, path);
    const known = useDeletePolicy(holder.account);
    // Tells whether the lease is held from here. It is needed for `isBlocked`, because the
    // contents only say that there is a lease, not whose it is.
    const isOurs = useHeldLease({ holder, path }).lease !== undefined;
    const name = nameOf(path);
    // A failure replaces the page only if there is nothing to show yet. Once contents are there,
    // they stay, and a failed refresh is reported in the footer.
    if (!contents) {
        return failure === undefined ? (
            <p className="opening muted" role="status">
                <Ring /> Reading the history of {name}
            </p>
        ) : (
            <FailedNotice why={failure}>
                <CommandButton command="readFile" icon="refresh" kind="next">
                    Try again
                </CommandButton>
            </FailedNotice>
        );
    }
    // An empty list differs from undefined: the read has succeeded and found neither the file nor
    // any history.
    const [first] = contents;
    if (!first) {
        return (
            <p className="notice" data-region="content">
                There is no file {name} in {holder.name}, and no earlier versions are kept.
            </p>
        );
    }
    // The selection is kept as a key, so it still fits after the contents were read again. If
    // nothing is chosen, or the chosen content is gone from the list, the first row is selected.
    const content = contents.find((one) => contentKey(one) === state.chosen) ?? first;
    const place: FilePlace = { holder, path };
    // One leased content is enough to block the file, unless the lease is held from here.
    const isBlocked = !isOurs && contents.some(({ lease }) => lease !== undefined);
    // Takes the content as a parameter because the context menu and a deletion can concern a row
    // that isn't the selected one. All other parts are the same for each row.
    const given = (of: FileContent): ContentGiven => ({
        place,
        contents,
        content: of,
        policy: known?.policy,
        isRead: state.isRead === true,
        // Selects the content in the same step. Otherwise, opening an unselected row would show
        // the bytes of the row selected before.
        setRead: (isRead) => setState({ ...state, chosen: contentKey(of), isRead }),
        isBlocked,
        // Without a chosen key, the fallback above selects the first row.
        showFile: () => setState({ ...state, chosen: undefined }),
    });
    const list = (
        <div className="file-contents" data-region="content">
            <ContentTable
                contents={contents}
                chosen={contents.indexOf(content)}
                choose={(chosen) => setState({ ...state, chosen: contentKey(chosen) })}
                open={(opened) => given(opened).setRead(true)}
                offer={(event, of) => openMenu(event, contentMenu(given(of)))}
                remove={(removed) => {
                    // Nothing happens for the current content and for deleted ones. The menu
                    // offers no deletion for them either, and removeGiven relies on getting a
                    // content that isn't deleted yet.
                    if (!removed.isCurrent && !removed.deleted) {
                        removeGiven(given(removed));
                    }
                }}
            />
        </div>
    );
    // List and panel are made once and placed in one of two layouts. The layouts have different
    // parent elements, so React mounts both parts anew when `isRead` changes, and what must
    // outlast that belongs in the tab's state.
    const panel = <ContentPanel {...given(content)} />;
    return (
        <>
            <Sentence place={place} contents={contents} />
            {state.isRead ? (
                <Split name="fileContent" direction="column" sized="last" size={320} least={120} label="Height of the content">
                    {list}
                    {panel}
                </Split>
            ) : (
                <>
                    {list}
                    {panel}
                </>
            )}
            <footer className="script-status">
                <span>{countText(contents)}</span>
                {failure !== undefined && (
                    <span className="failed" role="alert" data-hint={failure}>
                        <Icon name="failed" /> Can't be refreshed: {failure}
                    </span>
                )}
                {holder.kind === "container" && <Policy account={holder.account} known={known} />}
            </footer>
        </>
    );
}

export default function FilePage(props: TabProps<FileTabState>): ReactNode {
    const { state } = props;
    // The result isn't used here: the contents reach the page through useFileContents in
    // `Content`.
    useFileRead(state.holder, state.path);
    // The bar stays outside `Content`, so refreshing remains possible while the contents are
    // missing or couldn't be read.
    return (
        <div className="file-page">
            <div className="bar" data-region="bar">
                <AccountLabel account={state.holder.account} />
                <Way holder={state.holder} path={state.path} />
                <span className="push" />
                <CommandButton command="signFile" icon="relation">
                    Signed address…
                </CommandButton>
                <CommandButton command="readFile" icon="refresh" />
            </div>
            <Content {...props} />
        </div>
    );
}
