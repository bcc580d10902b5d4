/*
 * Draws the bar above a folder's list, with the account, the way to the folder, the search field
 * and the buttons of commands. Clicks on the way go through `goInto`, which makes the next state
 * from the current one, and `showFolder`, which gets that state for the tab. The buttons come from
 * `folderCommands`, so a command with a `button` appears here without a change to this component.
 */
import { Fragment, type ReactNode } from "react";
import { foldersTo } from "../../../backend/azure-storage/storageItems.ts";
import { CommandButton, IconButton } from "../../pieces/buttons.tsx";
import { Icon } from "../../pieces/Icon.tsx";
import { MenuButton } from "../../pieces/menus.tsx";
import { AccountLabel } from "../AccountLabel.tsx";
import { folderCommands } from "./folderCommands.ts";
import { folderIn, goInto, type FolderState } from "./folderState.ts";
import { folderTitle } from "./itemWords.ts";
import { showFolder } from "./openFolder.ts";
import { SearchField } from "./SearchField.tsx";

/** As many folders as fit into a small window. The others are in a menu. */
const mostShown = 4;

function Way({ id, state }: { id: string; state: FolderState }): ReactNode {
    const folder = folderIn(state);
    const nameIn = (path: string): string => folderTitle(state.holder, path);
    const goTo = (path: string): void => showFolder(id, goInto(state, path), folder);
    const way = foldersTo(folder);
    // Keeps the first folder and the last two, and folds those between. With six folders this is
    // `slice(1, -2)`, so the second, third and fourth go into the menu. With four or fewer,
    // nothing is folded.
    const folded = way.length > mostShown ? way.slice(1, 2 - mostShown) : [];
    return (
        <nav className="crumbs" aria-label="Folder">
            {way.map((path) => {
                // The first folded folder is the place of the menu that lists all of them. The
                // others draw nothing.
                if (folded.includes(path) && path !== folded[0]) {
                    return null;
                }
                return (
                    <Fragment key={path}>
                        <Icon name="unfold" />
                        {path === folded[0] ? (
                            <MenuButton entries={() => folded.map((one) => ({ label: nameIn(one), icon: "folder", run: () => goTo(one) }))}>
                                <IconButton icon="more" label="The folders between" />
                            </MenuButton>
                        ) : path === folder ? (
                            <b>{nameIn(path)}</b>
                        ) : (
                            <button type="button" className="link" onClick={() => goTo(path)}>
                                {nameIn(path)}
                            </button>
                        )}
                    </Fragment>
                );
            })}
        </nav>
    );
}

/**
 * The key of `SearchField` contains `state.at` and the folder. When either changes, React mounts a
 * new field, so text typed for another folder isn't carried over in the component's own state.
 */
export function FolderBar({ id, state }: { id: string; state: FolderState }): ReactNode {
    return (
        <div className="bar" data-region="bar">
            <AccountLabel account={state.holder.account} />
            <CommandButton command="folderBack" icon="back" />
            <CommandButton command="folderForward" icon="forward" />
            <Way id={id} state={state} />
            <span className="push" />
            <SearchField key={`${state.at} ${folderIn(state)}`} id={id} state={state} />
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
