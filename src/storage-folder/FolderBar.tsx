/*
 * Draws the bar above a folder's list, with the way from the container down to the current folder.
 * The folder is derived from the state by folderIn. A click on a folder above it builds the next
 * state with goInto and hands it to showFolder, along with the folder being left. The buttons at
 * the end come from folderCommands: an entry with a `button` appears here without a change to this
 * component.
 */
import { Fragment, type ReactNode } from "react";
import { foldersTo, nameOf } from "../../backend/azure-storage/storageItems.ts";
import { CommandButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { AccountLabel } from "../storage/AccountLabel.tsx";
import { folderCommands } from "./folderCommands.ts";
import { folderIn, goInto, type FolderState } from "./folderState.ts";
import { showFolder } from "./openFolder.ts";
import { SearchField } from "./SearchField.tsx";

export function FolderBar({ id, state }: { id: string; state: FolderState }): ReactNode {
    const { holder } = state;
    // It is also part of the search field's key, next to state.at. When either changes, React
    // mounts a new field, and the local state of the old one is gone.
    const folder = folderIn(state);
    return (
        <div className="bar" data-region="bar">
            <AccountLabel account={holder.account} />
            <CommandButton command="folderBack" icon="back" />
            <CommandButton command="folderForward" icon="forward" />
            <nav className="crumbs" aria-label="Folder">
                {foldersTo(folder).map((path) => {
                    // The empty path is the top of the container and has no name of its own, so
                    // the container's name stands in.
                    const name = path === "" ? holder.name : nameOf(path);
                    return (
                        <Fragment key={path}>
                            <Icon name="unfold" />
                            {path === folder ? (
                                <b>{name}</b>
                            ) : (
                                <button type="button" className="link" onClick={() => showFolder(id, goInto(state, path), folder)}>
                                    {name}
                                </button>
                            )}
                        </Fragment>
                    );
                })}
            </nav>
            <span className="push" />
            <SearchField key={`${state.at} ${folder}`} id={id} state={state} />
            {Object.entries(folderCommands).map(
                ([command, { button }]) =>
                    button && (
                        <CommandButton key={command} command={command} icon={button.icon}>
                            {button.word}
                        </CommandButton>
                    ),
            )}
        </div>
    );
}
