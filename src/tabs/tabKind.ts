import type { ReactNode } from "react";
import type { IconName } from "../pieces/Icon.tsx";
import type { SignedId } from "../pieces/Signs.tsx";

export interface TabProps<State> {
    /** Also identifies the tab's text: `readTabText(id)` and `writeTabText(id, ...)` in the workspace store. */
    id: string;
    state: State;
    setState(state: State): void;
}

/** A starting point for a new tab. */
export interface Beginning<State> {
    /** The entry in the menu for new tabs. */
    label: string;
    state: State;
}

/** What the strip shows for a tab, in addition to its title. */
export interface TabSigns {
    engine?: SignedId;
    /** The tab's second line: its connection, folder or language. */
    place: string;
    /** Undefined for a tab that needs no connection. */
    isConnected?: boolean;
    mark?: "running" | "changed" | "uncommitted" | "stopped" | "waiting" | "failed";
}

/** A command of a kind of tab. It applies to the active tab. The window takes care of keys, menus and the list behind F1. */
export interface TabCommand<State> {
    label: string;
    /** Written as users know them, such as "Ctrl+S". The first one is shown. "Ctrl" is the Command key on a Mac. */
    keys?: readonly string[];
    /** A selector. Outside the matching element, the keys have another meaning. */
    keysIn?: string;
    /** Whether the command repeats while its keys are held. */
    repeats?: boolean;
    /** True if missing. The buttons of a command that doesn't apply are disabled. */
    applies?(id: string, state: State): boolean;
    run(id: string, state: State): void;
}

/**
 * A kind of tab. Its state is a small plain value that survives a restart; long texts belong in the tab's text. Running work belongs in a
 * store of that area, never in a component: hidden tabs are unmounted when others need their memory, and mounted again when they are shown.
 */
export interface TabKind<State> {
    /** With a number added, the first title of a new tab. */
    name: string;
    icon: IconName;
    beginnings: Beginning<State>[];
    /** Returns the state that a new tab of this kind takes from the active one. Without it, nothing is taken. */
    next?(state: State): State;
    /** Restores the state from a saved value, which another version may have written. */
    restore(stored: unknown): State;
    /** Starts loading what takes longest, for a tab that is likely to be shown. */
    prepare?(state: State): void;
    /** A hook, so that it can follow the stores that know the tab's state. */
    useSigns(id: string, state: State): TabSigns;
    /** Whether the tab accepts files that are dropped on the window. Otherwise they open as scripts. */
    takesFiles?: boolean;
    commands?: Record<string, TabCommand<State>>;
    /** Asks the user if something would be lost. Returns whether the tab may close. */
    mayClose?(id: string, state: State): Promise<boolean>;
    /**
     * Shows the tab. The component comes from `lazy(() => import(...))`, so its code loads with the first such tab. The element that gets
     * the focus when the tab is shown has the attribute `data-focus`.
     */
    render(props: TabProps<State>): ReactNode;
}
