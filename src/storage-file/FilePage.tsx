/*
 * Draws the tab of one stored file: a bar with the account, the path and a refresh command, and
 * below it the contents kept for the file. FilePage calls useFileRead, and Content takes the
 * outcome from useFileContents, so both have to name the same holder and path. Content then shows
 * waiting, a failure, an empty finding or the table. The choice is held in the tab's state as a
 * key, and the table changes it through setState.
 */
import { Fragment, type ReactNode } from "react";
import { nameOf } from "../../backend/azure-storage/storageItems.ts";
import { CommandButton } from "../pieces/buttons.tsx";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { AccountLabel } from "../storage/AccountLabel.tsx";
import type { TabProps } from "../tabs/tabKind.ts";
import { ContentTable } from "./ContentTable.tsx";
import { contentName, countText } from "./contentWords.ts";
import { contentKey, useFileContents, useFileRead } from "./fileContents.ts";
import type { FileTabState } from "./fileTab.tsx";
import "./file.css";

/** From the container down to the file. */
function Way({ state: { holder, path } }: { state: FileTabState }): ReactNode {
    // For "2026/12/a.txt" this gives "2026" and "12"; a path without a slash gives no folders, so
    // the container is followed directly by the file. Folders at different depths may share a
    // name, which is why the index is the key below.
    const folders = path.split("/").slice(0, -1);
    return (
        <nav className="crumbs" aria-label="Place">
            {[holder.name, ...folders].map((name, at) => (
                <Fragment key={at}>
                    <Icon name="unfold" />
                    <span>{name}</span>
                </Fragment>
            ))}
            <Icon name="unfold" />
            <b>{nameOf(path)}</b>
        </nav>
    );
}

/**
 * Contents are looked at before the failure. If reading again fails, the earlier contents stay on
 * the screen and the failure goes into the status line; the large notice is for a failure with
 * nothing to show.
 */
function Content({ state, setState }: TabProps<FileTabState>): ReactNode {
    const { holder, path } = state;
    const { contents, failure } = useFileContents(holder, path);
    const name = nameOf(path);
    if (!contents) {
        // Neither contents nor a failure means that the reading is still going on.
        return failure === undefined ? (
            <p className="opening muted" role="status">
                <Ring /> Reading the history of {name}
            </p>
        ) : (
            <FailedNotice why={failure}>
                <CommandButton command="signFile" icon="relation">
                    Signed address…
                </CommandButton>
                <CommandButton command="readFile" icon="refresh" kind="next">
                    Try again
                </CommandButton>
            </FailedNotice>
        );
    }
    // An empty list comes from a reading that found nothing, while undefined above means that
    // there is no result yet.
    const [first] = contents;
    if (!first) {
        return (
            <p className="notice" data-region="content">
                There is no file {name} in {holder.name}, and nothing is kept of it.
            </p>
        );
    }
    // A missing choice, or a key that no longer matches, falls back to the first content. The
    // result is an element of the list itself, so indexOf below finds it.
    const content = contents.find((one) => contentKey(one) === state.chosen) ?? first;
    return (
        <>
            <div className="file-contents" data-region="content">
                <ContentTable
                    contents={contents}
                    chosen={contents.indexOf(content)}
                    choose={(chosen) => setState({ ...state, chosen: contentKey(chosen) })}
                />
            </div>
            <section className="panel" data-region="panel" aria-label="The chosen content">
                <div className="panel-head">
                    <h2>{contentName(content)}</h2>
                </div>
            </section>
            <footer className="script-status">
                <span>{countText(contents)}</span>
                {failure !== undefined && (
                    <span className="failed" role="alert" data-hint={failure}>
                        <Icon name="failed" /> Not read again: {failure}
                    </span>
                )}
            </footer>
        </>
    );
}

export default function FilePage(props: TabProps<FileTabState>): ReactNode {
    const { state } = props;
    useFileRead(state.holder, state.path);
    return (
        <div className="file-page">
            <div className="bar" data-region="bar">
                <AccountLabel account={state.holder.account} />
                <Way state={state} />
                <span className="push" />
                <CommandButton command="readFile" icon="refresh" />
            </div>
            <Content {...props} />
        </div>
    );
}
