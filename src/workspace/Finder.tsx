import { Dialog } from "radix-ui";
import { useId, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { Icon, type IconName } from "../pieces/Icon.tsx";
import { search } from "../pieces/search.ts";
import { useClearStuckBodyPointerEventsOnUnmount } from "../pieces/useClearStuckBodyPointerEventsOnUnmount.ts";
import { activateTab, renameTab, titleOf, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { restoredTab } from "../tabs/restoredTab.ts";
import { commandsNow } from "./commands.ts";
import { shownKeys } from "./keys.ts";
import { closeList, useOpenList, type ListId } from "./lists.ts";

interface Entry {
    id: string;
    label: string;
    icon?: IconName;
    keys?: string;
    run: () => void;
}

const mostShown = 200;

const commandEntries = (): Entry[] =>
    commandsNow()
        .filter(({ applies, id }) => applies && id !== "commands")
        .map(({ id, label, keys, run }) => ({ id, label, keys: keys.map(shownKeys).join(" or "), run }));

const tabEntries = (): Entry[] =>
    useWorkspaceStore.getState().tabs.map((tab) => {
        const restored = restoredTab(tab);
        return {
            id: tab.id,
            label: titleOf(tab),
            icon: restored.kind ? restored.kind.icon : undefined,
            run: () => activateTab(tab.id),
        };
    });

const lists: Record<Exclude<ListId, "name">, { label: string; hint: string; entries: () => Entry[] }> = {
    commands: { label: "Commands", hint: "Find a command", entries: commandEntries },
    tabs: { label: "Open tabs", hint: "Find a tab", entries: tabEntries },
};

const marked = (label: string, marks: number[]): ReactNode =>
    marks.length === 0 ? label : [...label].map((letter, at) => (marks.includes(at) ? <b key={at}>{letter}</b> : letter));

/** The focus stays in the field, which names the active entry. */
function List({ list, choose }: { list: Exclude<ListId, "name">; choose: (run: () => void) => void }): ReactNode {
    const { label, hint, entries } = lists[list];
    const [all] = useState(entries);
    const [typed, setTyped] = useState("");
    const [active, setActive] = useState(0);
    const found = useMemo(() => search(all, typed, mostShown), [all, typed]);
    const id = useId();

    function go(to: number): void {
        const next = (to + found.length) % found.length;
        setActive(next);
        document.getElementById(`${id}-${next}`)?.scrollIntoView({ block: "nearest" });
    }
    function press(event: KeyboardEvent): void {
        const steps: Record<string, () => void> = {
            ArrowDown: () => go(active + 1),
            ArrowUp: () => go(active - 1),
            PageDown: () => go(Math.min(active + 10, found.length - 1)),
            PageUp: () => go(Math.max(active - 10, 0)),
            Enter: () => choose(found[active]!.item.run),
        };
        // An Enter that ends a word of an input method chooses nothing.
        if (steps[event.key] && found.length > 0 && !event.nativeEvent.isComposing) {
            event.preventDefault();
            steps[event.key]!();
        }
    }
    return (
        <>
            <Dialog.Title className="only-spoken">{label}</Dialog.Title>
            <input
                role="combobox"
                aria-label={hint}
                aria-expanded="true"
                aria-autocomplete="list"
                aria-controls={id}
                aria-activedescendant={found.length > 0 ? `${id}-${active}` : undefined}
                placeholder={hint}
                value={typed}
                onKeyDown={press}
                onChange={({ target }) => {
                    setTyped(target.value);
                    setActive(0);
                }}
            />
            <div role="listbox" id={id} aria-label={label}>
                {found.map(({ item, marks }, at) => (
                    <div
                        key={item.id}
                        id={`${id}-${at}`}
                        role="option"
                        aria-selected={at === active}
                        onPointerMove={() => setActive(at)}
                        onClick={() => choose(item.run)}
                    >
                        {item.icon && <Icon name={item.icon} />}
                        <span>{marked(item.label, marks)}</span>
                        {item.keys && <kbd>{item.keys}</kbd>}
                    </div>
                ))}
            </div>
            {found.length === 0 && <p role="status">Nothing fits "{typed}".</p>}
        </>
    );
}

function Name({ done }: { done: () => void }): ReactNode {
    const { activeId, getTab } = useWorkspaceStore.getState();
    const tab = getTab(activeId!)!;
    return (
        <form
            onSubmit={(event) => {
                event.preventDefault();
                renameTab(tab.id, String(new FormData(event.currentTarget).get("name")));
                done();
            }}
        >
            <Dialog.Title className="only-spoken">Rename {titleOf(tab)}</Dialog.Title>
            <input
                name="name"
                aria-label="Name of the tab"
                placeholder="Named after its content"
                defaultValue={titleOf(tab)}
                onFocus={({ target }) => target.select()}
            />
        </form>
    );
}

function OpenFinder({ list }: { list: ListId }): ReactNode {
    useClearStuckBodyPointerEventsOnUnmount();
    const chosen = useRef<() => void>(undefined);
    return (
        <Dialog.Root open onOpenChange={(open) => open || closeList()}>
            <Dialog.Portal>
                <Dialog.Overlay className="overlay" />
                <Dialog.Content
                    className="finder"
                    aria-describedby={undefined}
                    // What was chosen runs when the focus is back in the work, and may move it.
                    onCloseAutoFocus={() => chosen.current && setTimeout(chosen.current)}
                >
                    {list === "name" ? (
                        <Name done={closeList} />
                    ) : (
                        <List
                            list={list}
                            choose={(run) => {
                                chosen.current = run;
                                closeList();
                            }}
                        />
                    )}
                </Dialog.Content>
            </Dialog.Portal>
        </Dialog.Root>
    );
}

/** Finds a command or a tab by typing, above everything else. */
export function Finder(): ReactNode {
    const list = useOpenList((state) => state.list);
    return list ? <OpenFinder key={list} list={list} /> : null;
}
