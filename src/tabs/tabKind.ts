import type { ReactNode } from "react";
import type { IconName } from "../pieces/Icon.tsx";
import type { SignedId } from "../pieces/Signs.tsx";

export interface TabProps<State> {
    /** Names the tab's text, too: `readTabText(id)` and `writeTabText(id, ...)` of the workspace store. */
    id: string;
    state: State;
    setState(state: State): void;
}

/** What a new tab can begin as. */
export interface Beginning<State> {
    /** Stands in the menu of new tabs. */
    label: string;
    state: State;
}

/** What the strip shows of a tab besides its title. */
export interface TabSigns {
    engine?: SignedId;
    /** Its connection, its folder, its language: the tab's second line. */
    place: string;
    /** Missing for a tab that needs no connection. */
    isConnected?: boolean;
    mark?: "running" | "changed" | "stopped" | "waiting" | "failed";
}

/** A command that a tab brings. It applies to the tab in front; the keys, menus and the list behind F1 are the window's business. */
export interface TabCommand<State> {
    label: string;
    /** As people write them; the first is shown. "Ctrl" is the Command key on a Mac. */
    keys?: readonly string[];
    /** A selector, for keys that mean something else where the focus isn't within it. */
    keysIn?: string;
    /** Whether it runs again and again while its keys are held. */
    repeats?: boolean;
    /** True unless given. A button of a command that doesn't apply is disabled. */
    applies?(id: string, state: State): boolean;
    run(id: string, state: State): void;
}

/**
 * A kind of work tab. Its state is what outlives the window: a small plain value; a long text goes into the tab's text.
 * Work that runs lives in a store of the kind's area, never in a component: hidden tabs are taken down when others need
 * their memory, and built again when they come to the front.
 */
export interface TabKind<State> {
    /** With a number behind it, the first title of a new tab. */
    name: string;
    icon: IconName;
    beginnings: Beginning<State>[];
    /** What a new tab of this kind takes over from the one in front; nothing unless given. */
    next?(state: State): State;
    /** Makes a state of what was stored, maybe by another version. */
    restore(stored: unknown): State;
    /** Begins to load what takes longest, for a tab that is likely to be shown. */
    prepare?(state: State): void;
    /** A hook: it follows the stores that know how the tab stands. */
    useSigns(id: string, state: State): TabSigns;
    /** Whether it has a use for files that are dropped on the window; elsewhere they open as scripts. */
    takesFiles?: boolean;
    commands?: Record<string, TabCommand<State>>;
    /** Asks the user where something would be lost, and answers whether the tab may close. */
    mayClose?(id: string, state: State): Promise<boolean>;
    /**
     * Shows the tab. The component comes from `lazy(() => import(...))`, so that its code loads when the first such tab is
     * shown. What takes the keys when the tab comes to the front has the attribute `data-focus`.
     */
    render(props: TabProps<State>): ReactNode;
}
