/*
 * Lets the user pick a file, several entries or a folder, and hands the choice to `answer`. Two
 * text fields steer it: one for the name of a new file, and one that either searches the folder or
 * takes a path. Keys, clicks and buttons end in a few shared functions, which open a folder, fill
 * in the name or look at the path on the disk before answering. The list is always the search
 * result, so the active entry is an index into that and not into the folder. Errors are shown in
 * the dialog, which stays open.
 */
import { Dialog } from "radix-ui";
import { Fragment, useEffect, useId, useMemo, useRef, useState, type KeyboardEvent, type MouseEvent, type ReactNode } from "react";
import type { FolderEntry } from "../../backend/files/requests.ts";
import { Icon } from "../pieces/Icon.tsx";
import { ask } from "../pieces/questions.tsx";
import { search } from "../pieces/search.ts";
import { useClearStuckBodyPointerEventsOnUnmount } from "../pieces/useClearStuckBodyPointerEventsOnUnmount.ts";
import { useReturningFocus } from "../pieces/useReturningFocus.ts";
import { isAsked, type AskedFile, type ChosenFile } from "./chooseFile.ts";
import { FileList } from "./FileList.tsx";
import { NewFolder } from "./NewFolder.tsx";
import { foldersAbove, isWholePath, nameOfPath, pathIn } from "./paths.ts";
import { Places } from "./Places.tsx";
import { useFolder } from "./useFolder.ts";
import { changeText, sizeText } from "./fileFacts.ts";
import { fileRequests } from "./fileRequests.ts";

/**
 * A slash or backslash anywhere, or a lone `~`, makes the text a path: `a/b` is one, `a.sql` and
 * `~a` are searches.
 */
const isPath = (typed: string): boolean => /[\\/]|^~$/.test(typed);

/** Asks before a file is replaced. */
async function mayReplace({ path, state }: ChosenFile): Promise<boolean> {
    // Without a state there is no file at this path, so nothing can be lost.
    if (!state) {
        return true;
    }
    const name = nameOfPath(path);
    const answer = await ask({
        title: `Replace ${name}?`,
        text: `It is ${sizeText(state.size)}, last changed ${changeText(state.modified)}. Everything in it will be lost.`,
        stay: "Keep it",
        choices: [{ id: "replace", label: `Replace ${name}`, kind: "danger" }],
    });
    // Whatever else comes back, the file is kept.
    return answer === "replace";
}

export default function FileDialog({ title, verb, newName, takesFolder, takesMany, more, near, answer }: AskedFile): ReactNode {
    useClearStuckBodyPointerEventsOnUnmount();
    const id = useId();
    const field = useRef<HTMLInputElement>(null);
    const returnFocus = useReturningFocus();
    const { folder, problem, go, setProblem } = useFolder(near);
    const [name, setName] = useState(newName ?? "");
    const [typed, setTyped] = useState("");
    // An index into `found`, or -1 for none. Whatever changes the search or the folder has to set
    // it as well, or it would point at another entry.
    const [active, setActiveRow] = useState(-1);
    // The names of a selection made with Ctrl or Shift. It stays empty while just the active entry
    // is selected.
    const [marked, setMarked] = useState<ReadonlySet<string>>(new Set());
    /** Whether Enter was pressed before the folder was loaded. */
    const savesWhenListed = useRef(false);
    // An empty `newName` still asks for a new file. Only undefined means that the file must exist.
    const mayBeNew = newName !== undefined;

    const found = useMemo(() => {
        // Hidden entries appear once the search starts with a dot.
        const entries = (folder?.entries ?? [])
            .filter(({ kind, isHidden }) => kind !== "other" && (!isHidden || typed.startsWith(".")))
            .map((entry) => ({ ...entry, label: entry.name }));
        // While a path is being typed, the folder stays listed in full, as the path isn't meant to
        // match its entries.
        return search(entries, isPath(typed) ? "" : typed, Infinity);
    }, [folder, typed]);
    // Undefined if no entry is active, since nothing is at index -1.
    const chosen = found[active]?.item;
    /** Clears the rest of the selection, as in every list. */
    function setActive(at: number): void {
        setActiveRow(at);
        setMarked(new Set());
    }
    /** Extends the selection from the active entry to this one. */
    function reach(at: number): void {
        // With entry 2 active, reaching for 5 marks 2, 3, 4 and 5; the `+ 1` is needed because
        // `slice` leaves out its end. Earlier marks are kept, so going back to 4 doesn't unmark 5.
        // Without an active entry, only this one is marked.
        const from = active < 0 ? at : active;
        const names = found.slice(Math.min(from, at), Math.max(from, at) + 1).map(({ item }) => item.name);
        setMarked(new Set([...marked, ...names]));
        setActiveRow(at);
    }
    function click(at: number, { ctrlKey, metaKey, shiftKey }: MouseEvent): void {
        if (takesMany && shiftKey) {
            reach(at);
        } else if (takesMany && (ctrlKey || metaKey)) {
            const { name } = found[at]!.item;
            // The active entry is selected without being marked, so the first Ctrl+click has to
            // take it along. With `a` active, a Ctrl+click on `b` marks both, while one on `a`
            // itself leaves nothing selected.
            const next = new Set(marked.size === 0 && chosen ? [chosen.name] : marked);
            if (!next.delete(name)) {
                next.add(name);
            }
            setMarked(next);
            setActiveRow(next.has(name) ? at : -1);
        } else {
            setActive(at);
        }
    }
    // Needs at least one name, since the first becomes `path` and the rest `others`. The disk
    // isn't looked at here, so the null in `state` doesn't tell whether the files exist.
    function finishMany(names: readonly string[]): void {
        const [path, ...others] = names.map(pathOf);
        fileRequests.remember(path!).catch(() => {});
        answer({ path: path!, state: null, others });
    }
    // A whole path is returned without touching `folder`, so it works before the folder is loaded.
    // Any other name needs the loaded folder.
    const pathOf = (name: string): string => (isWholePath(name) ? name : pathIn(folder!.path, folder!.separator, name));

    /** After going up, the previous folder is active, so that one key goes back to it. */
    async function show(path: string): Promise<void> {
        setTyped("");
        setActive(-1);
        await go(path);
        // A click on a crumb or a place took the focus, but arrow keys and Enter are handled only
        // in the text fields.
        field.current?.focus();
    }
    function goUp(): void {
        if (folder?.parent) {
            void show(folder.parent);
        }
    }
    // Acts on what the disk has at this path. A folder is opened, a missing file is a problem
    // unless it may be new, and an existing one is answered at once or, if a new file was asked
    // for, after the user agreed to replace it. In `~/a.sql` only the tilde is replaced, with the
    // path of the first place, which has to be the home folder. The parameter hides the state of
    // the same name.
    async function finish(typed: string): Promise<void> {
        try {
            // Transfers need the path itself.
            const path = /^~[\\/]/.test(typed) ? (await fileRequests.places())[0]!.path + typed.slice(1) : typed;
            const state = await fileRequests.look(path);
            if (!isAsked(answer)) {
                // The dialog was closed while a slow disk was being read.
                return;
            }
            if (state?.kind === "folder") {
                await show(path);
            } else if (!state && !mayBeNew) {
                setProblem(`${path} doesn't exist.`);
            } else if (!mayBeNew || (await mayReplace({ path, state }))) {
                // Not waited for, and a failure is ignored: the file can be used even if its path
                // isn't remembered.
                fileRequests.remember(path).catch(() => {});
                answer({ path, state });
            }
        } catch (error) {
            setProblem((error as Error).message);
        }
    }
    function choose(entry: FolderEntry): void {
        if (entry.kind === "folder") {
            void show(pathOf(entry.name));
        } else if (mayBeNew) {
            // An existing file only lends its name, which can still be edited. Whether it may be
            // replaced is asked on saving.
            setName(entry.name);
            // With no entry active, the next Enter in the name field saves instead of choosing
            // this entry again.
            setActive(-1);
        } else {
            void finish(pathOf(entry.name));
        }
    }
    function save(): void {
        const wanted = name.trim();
        // With `export.csv` suggested, `june` is saved as `june.csv`, while `june.txt` stays as it
        // is. So does `v1.2`, as its `.2` counts as an extension.
        const ending = /\.\w+$/.exec(newName ?? "")?.[0] ?? "";
        if (wanted !== "" && (folder || isWholePath(wanted))) {
            const whole = /\.\w+$/.test(wanted) ? wanted : wanted + ending;
            void finish(pathOf(whole));
        }
        // A plain name can't be placed before the folder is known, so the wish is kept for the
        // effect below. Once there is a folder, this line clears it.
        savesWhenListed.current = !folder;
    }
    // Makes up for an Enter that came too early. A whole path is left out, as `save` has already
    // passed it on without a folder. `save` also resets the flag, so opening another folder later
    // doesn't save again.
    useEffect(() => {
        if (folder && savesWhenListed.current && !isWholePath(name.trim())) {
            save();
        }
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- only the folder's arrival counts
    }, [folder]);
    // The order matters: marked entries win over the active one, and that wins over what was
    // typed. A relative path such as `sub/a.sql` has to wait for the folder, a whole one doesn't.
    function enter(isInName: boolean): void {
        if (marked.size > 0) {
            finishMany([...marked]);
        } else if (chosen) {
            choose(chosen);
        } else if (isInName) {
            save();
        } else if (isWholePath(typed) || (isPath(typed) && folder)) {
            void finish(pathOf(typed));
        }
    }
    // Stays within the list: with 5 entries, Page Down from entry 0 asks for 12 and gets 4. An
    // empty list has no active entry.
    const move = (to: number): void => setActive(found.length === 0 ? -1 : Math.max(0, Math.min(to, found.length - 1)));

    function press(event: KeyboardEvent<HTMLInputElement>, isInName: boolean): void {
        const page = 12;
        const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
        // Applies only if there is an entry to reach in that direction.
        if (takesMany && event.shiftKey && step !== undefined && found[active + step]) {
            event.preventDefault();
            reach(active + step);
            return;
        }
        const steps: Record<string, () => void> = {
            ArrowDown: () => move(active + 1),
            // In the name field, going up from the first entry leaves the list, so that Enter
            // saves the typed name again. In the search field the first entry stays active. With
            // Alt, the key opens the parent folder.
            ArrowUp: () => (event.altKey ? goUp() : isInName && active <= 0 ? setActive(-1) : move(active - 1)),
            PageDown: () => move(active + page),
            PageUp: () => move(active - page),
            Enter: () => enter(isInName),
        };
        // Only an empty search field gives Backspace this meaning; otherwise it deletes text as
        // usual.
        if (event.key === "Backspace" && !isInName && typed === "") {
            goUp();
        } else if (steps[event.key] && !event.nativeEvent.isComposing) {
            // Keeps the arrow keys from moving the caret. Keys pressed while an input method is
            // composing don't get here, since Enter then confirms the composed text.
            event.preventDefault();
            steps[event.key]!();
        }
    }
    /** Typing a folder's name and a separator opens the folder, as in a terminal. */
    function type(text: string): void {
        // `Docs/` gives `docs`, which is compared without regard to case. `a/b/` doesn't match, as
        // the only separator must be at the end, and stays in the field as a path.
        const inside = /^([^\\/]+)[\\/]$/.exec(text)?.[1]?.toLowerCase();
        const entry = inside && folder?.entries.find((one) => one.kind === "folder" && one.name.toLowerCase() === inside);
        if (entry) {
            void show(pathOf(entry.name));
        } else {
            setTyped(text);
            // The first match of a search is active at once, so that Enter takes it. For a path
            // none is, or Enter would choose an entry instead of going to the path.
            setActive(text.trim() === "" || isPath(text) ? -1 : 0);
        }
    }
    // Opens the new folder right away. The result tells the naming form whether it can close;
    // after a failure it stays, with the reason shown in the dialog.
    async function makeFolder(wanted: string): Promise<boolean> {
        try {
            await fileRequests.makeFolder(pathOf(wanted));
            await show(pathOf(wanted));
            return true;
        } catch (error) {
            setProblem((error as Error).message);
            return false;
        }
    }

    // Shared by both text fields. The focus stays in them, and screen readers learn of the active
    // row through its id, which must be built just as in `FileList`.
    const list = {
        role: "combobox",
        "aria-expanded": true,
        "aria-controls": id,
        "aria-activedescendant": chosen ? `${id}-${active}` : undefined,
    } as const;
    // Its button is disabled until the folder is loaded, so `folder` is set here.
    function takeFolder(): void {
        fileRequests.remember(folder!.path).catch(() => {});
        answer({ path: folder!.path, state: null });
    }
    // The name on the button, which is disabled if this is empty and nothing is marked. A folder
    // counts only where many can be taken, because otherwise choosing it opens it and answers
    // nothing.
    const target = mayBeNew ? name.trim() : chosen && (takesMany || chosen.kind === "file") ? chosen.name : "";
    return (
        <Dialog.Root open onOpenChange={(open) => open || answer(undefined)}>
            <Dialog.Portal>
                <Dialog.Overlay className="overlay" />
                <Dialog.Content
                    className="dialog file-dialog"
                    aria-describedby={undefined}
                    onEscapeKeyDown={(event) => {
                        // Escape first cancels the new folder.
                        if ((event.target as Element).closest(".new-folder")) {
                            // Keeps the dialog open. The form's own key handler closes the form.
                            event.preventDefault();
                        }
                    }}
                    onOpenAutoFocus={(event) => {
                        // Replaces the dialog's own choice of focus. `field` is the name field if
                        // the file may be new, or else the search field.
                        event.preventDefault();
                        field.current!.focus();
                        // Selects the name without its extension.
                        field.current!.setSelectionRange(0, /\.\w+$/.exec(name)?.index ?? name.length);
                    }}
                    onCloseAutoFocus={returnFocus}
                >
                    <Dialog.Title>{title}</Dialog.Title>
                    {mayBeNew && (
                        <input
                            {...list}
                            className="field"
                            aria-label="Name of the file"
                            ref={field}
                            value={name}
                            onChange={(event) => setName(event.target.value)}
                            onKeyDown={(event) => press(event, true)}
                        />
                    )}
                    <div className="file-place">
                        <span className="crumbs">
                            {folder
                                && foldersAbove(folder.path, folder.separator).map((crumb, at) => (
                                    <Fragment key={crumb.path}>
                                        {at > 1 && <Icon name="unfold" />}
                                        <button type="button" onClick={() => void show(crumb.path)}>
                                            {crumb.name}
                                        </button>
                                    </Fragment>
                                ))}
                        </span>
                        <label className="search">
                            <Icon name="search" />
                            <input
                                {...list}
                                aria-label="Find in this folder, or type a path"
                                placeholder="Find, or a path"
                                ref={mayBeNew ? undefined : field}
                                value={typed}
                                onChange={(event) => type(event.target.value)}
                                onKeyDown={(event) => press(event, false)}
                            />
                        </label>
                    </div>
                    <div className="file-room">
                        <Places go={(path) => void show(path)} />
                        <FileList id={id} found={found} active={active} marked={marked} click={click} choose={choose} />
                        {folder && found.length === 0 && (
                            <p className="file-none">{typed === "" ? "This folder is empty." : `Nothing here matches "${typed}".`}</p>
                        )}
                    </div>
                    {problem !== undefined && (
                        <p className="failed" role="alert">
                            {problem}
                        </p>
                    )}
                    {more}
                    <footer>
                        <NewFolder make={makeFolder} />
                        <span className="push" />
                        <Dialog.Close className="plain-button">Don't {verb.toLowerCase()}</Dialog.Close>
                        {takesFolder && (
                            <button
                                type="button"
                                className={takesFolder === "only" ? "push-button" : "plain-button"}
                                disabled={!folder}
                                onClick={takeFolder}
                            >
                                {verb} {takesFolder === "only" ? "into" : "the folder"} {folder && (nameOfPath(folder.path) || folder.path)}
                            </button>
                        )}
                        {takesFolder !== "only" && (
                            <button
                                type="button"
                                className="push-button"
                                disabled={target === "" && marked.size === 0}
                                onClick={() =>
                                    takesMany
                                        ? finishMany(marked.size > 0 ? [...marked] : [target])
                                        : mayBeNew
                                          ? save()
                                          : chosen && choose(chosen)
                                }
                            >
                                {marked.size > 1 ? `${verb} ${marked.size} items` : `${verb} ${target}`.trim()}
                            </button>
                        )}
                    </footer>
                </Dialog.Content>
            </Dialog.Portal>
        </Dialog.Root>
    );
}
