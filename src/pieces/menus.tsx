import { DropdownMenu } from "radix-ui";
import { Fragment, useEffect, useRef, useState, type ReactElement, type ReactNode } from "react";
import { create } from "zustand";
import { Icon, type IconName } from "./Icon.tsx";
import { useClearStuckBodyPointerEventsOnUnmount } from "./useClearStuckBodyPointerEventsOnUnmount.ts";
import { useReturningFocus } from "./useReturningFocus.ts";

export interface MenuItem {
    label: ReactNode;
    /** The text that typing matches, if the label contains more than that. */
    typed?: string;
    icon?: IconName;
    /** In the form that `shownKeys` returns. */
    keys?: string;
    /** Why the item can't be chosen now. A few words, shown instead of the keys. */
    why?: string;
    /** For an item of a group in which only one can be chosen. */
    isChosen?: boolean;
    run?: () => void;
    /** The items of a submenu. */
    items?: MenuEntries;
}

/** An item that an area draws itself. It must call `click` when it is clicked. */
export interface OwnItem {
    draw: (click: () => void) => ReactElement;
    run: () => void;
}

/** Null is a line between groups, a string the heading of a group. */
export type MenuEntries = (MenuItem | OwnItem | string | null | false | undefined)[];

function Entries({ entries, choose }: { entries: MenuEntries; choose: (run: () => void) => void }): ReactNode {
    return entries.map((entry, at) => {
        if (entry === null) {
            return <DropdownMenu.Separator key={at} />;
        }
        if (typeof entry === "string") {
            return (
                <DropdownMenu.Label key={at} className="menu-head">
                    {entry}
                </DropdownMenu.Label>
            );
        }
        if (!entry) {
            return null;
        }
        if ("draw" in entry) {
            return (
                <DropdownMenu.Item key={at} asChild>
                    {entry.draw(() => choose(entry.run))}
                </DropdownMenu.Item>
            );
        }
        const { label, typed, icon, keys, why, isChosen, run, items } = entry;
        const content = (
            <Fragment>
                {icon && <Icon name={icon} />}
                {isChosen !== undefined && <i className="menu-choice">{isChosen && <Icon name="done" />}</i>}
                {label}
                {(why ?? keys) && <kbd>{why ?? keys}</kbd>}
            </Fragment>
        );
        return items ? (
            <DropdownMenu.Sub key={at}>
                <DropdownMenu.SubTrigger>
                    {content}
                    <Icon name="unfold" />
                </DropdownMenu.SubTrigger>
                <DropdownMenu.Portal>
                    <DropdownMenu.SubContent className="menu" collisionPadding={8}>
                        <Entries entries={items} choose={choose} />
                    </DropdownMenu.SubContent>
                </DropdownMenu.Portal>
            </DropdownMenu.Sub>
        ) : (
            <DropdownMenu.Item
                key={at}
                disabled={why !== undefined || !run}
                textValue={typed}
                onSelect={() => choose(run!)}
                {...(isChosen === undefined ? {} : { role: "menuitemradio", "aria-checked": isChosen })}
            >
                {content}
            </DropdownMenu.Item>
        );
    });
}

/** The chosen item runs once the focus is back where it was, and may then move it. */
function MenuContent({ entries, align }: { entries: () => MenuEntries; align: "start" | "end" }): ReactNode {
    useClearStuckBodyPointerEventsOnUnmount();
    const chosen = useRef<() => void>(undefined);
    const returnFocus = useReturningFocus();
    return (
        <DropdownMenu.Content
            className="menu"
            align={align}
            sideOffset={4}
            collisionPadding={8}
            onCloseAutoFocus={(event) => {
                const run = chosen.current;
                chosen.current = undefined;
                returnFocus(event);
                run?.();
            }}
        >
            <Entries
                entries={entries()}
                choose={(run) => {
                    chosen.current = run;
                }}
            />
        </DropdownMenu.Content>
    );
}

/** Functions that open the menus of visible buttons, by name. */
const openers = new Map<string, () => void>();

/** Opens a button's menu, as a click would. */
export const openNamedMenu = (name: string): void => openers.get(name)?.();

/** A button that opens a menu. The entries are requested when it opens. */
export function MenuButton({
    children,
    entries,
    align = "start",
    onOpen,
    name,
}: {
    children: ReactNode;
    entries: () => MenuEntries;
    align?: "start" | "end";
    onOpen?: () => void;
    /** The name for `openNamedMenu`. */
    name?: string;
}): ReactNode {
    const [isOpen, setOpen] = useState(false);
    const change = (open: boolean): void => {
        setOpen(open);
        if (open) {
            onOpen?.();
        }
    };
    useEffect(() => {
        if (name === undefined) {
            return undefined;
        }
        const open = (): void => change(true);
        openers.set(name, open);
        // A button in another tab may already use the name.
        return () => void (openers.get(name) === open && openers.delete(name));
    });
    return (
        <DropdownMenu.Root open={isOpen} onOpenChange={change}>
            <DropdownMenu.Trigger asChild>{children}</DropdownMenu.Trigger>
            <DropdownMenu.Portal>
                <MenuContent entries={entries} align={align} />
            </DropdownMenu.Portal>
        </DropdownMenu.Root>
    );
}

interface OpenMenu {
    x: number;
    y: number;
    height: number;
    entries: MenuEntries;
}

const useOpenMenu = create<{ menu: OpenMenu | undefined }>(() => ({ menu: undefined }));

interface Pointed {
    clientX: number;
    clientY: number;
    currentTarget: EventTarget;
    preventDefault(): void;
}

/**
 * Opens a context menu at the place of a right click, or for the menu key. The menu opens above or below a strip of the given height (pixels).
 * If it opened under the pointer, releasing the button would choose an item.
 */
export function openMenu(event: Pointed, entries: MenuEntries, height = 0): void {
    event.preventDefault();
    const { left, bottom } = (event.currentTarget as Element).getBoundingClientRect();
    // The menu key has no position.
    const isByKey = event.clientX === 0 && event.clientY === 0;
    useOpenMenu.setState({
        menu: { x: isByKey ? left + 12 : event.clientX, y: isByKey ? bottom : event.clientY, height, entries },
    });
}

/** Rendered once in the window. */
export function OpenMenuHost(): ReactNode {
    const menu = useOpenMenu((state) => state.menu);
    if (!menu) {
        return null;
    }
    const { x, y, height, entries } = menu;
    return (
        <DropdownMenu.Root key={`${x} ${y}`} open onOpenChange={(open) => open || useOpenMenu.setState({ menu: undefined })}>
            <DropdownMenu.Trigger className="menu-point" style={{ left: x, top: y, height }} tabIndex={-1} aria-hidden />
            <DropdownMenu.Portal>
                <MenuContent entries={() => entries} align="start" />
            </DropdownMenu.Portal>
        </DropdownMenu.Root>
    );
}
