/*
 * Narrows a list of entries as the user types and runs the one that is picked. FinderList passes
 * its entries and the typed text to search and keeps the active entry as a position in what comes
 * back. Enter or a click hands that entry's run to choose, the function FinderDialog gives its
 * children. It only stores run and calls close; the stored function is called when Radix returns
 * the focus on closing. The dialog is rendered with open fixed, so it goes away only when its
 * owner reacts to close by no longer rendering it.
 */
import { Dialog } from "radix-ui";
import { useId, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { Icon, type IconName } from "./Icon.tsx";
import { search } from "./search.ts";
import { useReturningFocus } from "./useReturningFocus.ts";
import { useClearStuckBodyPointerEventsOnUnmount } from "./useClearStuckBodyPointerEventsOnUnmount.ts";

export interface FinderEntry {
    id: string;
    label: string;
    icon?: IconName;
    keys?: string;
    /** Shown at the end, but not searched. */
    note?: ReactNode;
    run: () => void;
}

const mostShown = 200;

/**
 * Splits the label by code points, so marks must count those and not UTF-16 units: in "a😀b" the b
 * is at 2, although label.indexOf("b") gives 3.
 */
const marked = (label: string, marks: number[]): ReactNode =>
    marks.length === 0 ? label : [...label].map((letter, at) => (marks.includes(at) ? <b key={at}>{letter}</b> : letter));

interface FinderListProps {
    label: string;
    /** Says what can be found. */
    hint: string;
    entries: () => FinderEntry[];
    choose: (run: () => void) => void;
}

/** The focus stays in the field, which refers to the active entry. */
export function FinderList({ label, hint, entries, choose }: FinderListProps): ReactNode {
    // React calls the function itself for the initial state, so the entries are gathered on
    // mounting and stay the same array while the user types. A different function in a later
    // render has no effect.
    const [all] = useState(entries);
    const [typed, setTyped] = useState("");
    const [active, setActive] = useState(0);
    const found = useMemo(() => search(all, typed, mostShown), [all, typed]);
    const id = useId();

    // Wraps around at both ends: with 12 entries, 12 becomes 0 and -1 becomes 11. An empty result
    // would give NaN, so press checks the length before it calls any step.
    function go(to: number): void {
        const next = (to + found.length) % found.length;
        setActive(next);
        document.getElementById(`${id}-${next}`)?.scrollIntoView({ block: "nearest" });
    }
    function press(event: KeyboardEvent): void {
        // The arrows wrap around through go, while the page keys stop at the ends: with 12
        // entries, PageDown from 5 leads to 11 and PageUp from 5 to 0.
        const steps: Record<string, () => void> = {
            ArrowDown: () => go(active + 1),
            ArrowUp: () => go(active - 1),
            PageDown: () => go(Math.min(active + 10, found.length - 1)),
            PageUp: () => go(Math.max(active - 10, 0)),
            Enter: () => choose(found[active]!.item.run),
        };
        // An Enter that confirms the text of an input method chooses nothing.
        if (steps[event.key] && found.length > 0 && !event.nativeEvent.isComposing) {
            // Keeps the arrows from also moving the text cursor. Keys without a step, such as
            // Home, still reach the field.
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
                    // The new text may find fewer entries, and a position beyond the end would
                    // leave Enter without an entry to run.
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
                        {item.note}
                        {item.keys && <kbd>{item.keys}</kbd>}
                    </div>
                ))}
            </div>
            {found.length === 0 && <p role="status">Nothing matches "{typed}".</p>}
        </>
    );
}

interface FinderDialogProps {
    close: () => void;
    /** Gets a function that closes the dialog and then runs something. */
    children: (choose: (run: () => void) => void) => ReactNode;
}

/** A dialog above everything else, shown while the user is searching. */
export function FinderDialog({ close, children }: FinderDialogProps): ReactNode {
    useClearStuckBodyPointerEventsOnUnmount();
    // Stays undefined if the dialog is dismissed without a choice, and then nothing runs after
    // closing.
    const chosen = useRef<() => void>(undefined);
    const returnFocus = useReturningFocus();
    return (
        <Dialog.Root open onOpenChange={(open) => open || close()}>
            <Dialog.Portal>
                <Dialog.Overlay className="overlay" />
                <Dialog.Content
                    className="finder"
                    aria-describedby={undefined}
                    // The chosen entry runs once the focus is back in the work, and may move it.
                    onCloseAutoFocus={(event) => {
                        returnFocus(event);
                        chosen.current?.();
                    }}
                >
                    {children((run) => {
                        // Has to be stored before close, because closing leads to the callback
                        // above that reads it.
                        chosen.current = run;
                        close();
                    })}
                </Dialog.Content>
            </Dialog.Portal>
        </Dialog.Root>
    );
}
