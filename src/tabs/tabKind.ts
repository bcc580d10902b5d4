import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";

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

/** A kind of work tab. Its state is what outlives the window: a small plain value; a long text goes into the tab's text. */
export interface TabKind<State> {
    /** With a number behind it, the title of a new tab. */
    name: string;
    icon: LucideIcon;
    beginnings: Beginning<State>[];
    /** Makes a state of what was stored, maybe by another version. */
    restore(stored: unknown): State;
    /** A few words that stand beside the title, in the tab's tooltip. */
    describe(state: State): string;
    /** Shows the tab. The component comes from `lazy(() => import(...))`, so that its code loads when the first such tab is shown. */
    render(props: TabProps<State>): ReactNode;
}
