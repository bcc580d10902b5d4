/*
 * Draws one entry of a menu as a button with an optional picture, a label and an optional
 * shortcut. Other button attributes are passed through, but role, class, disabled and onClick come
 * after them, so a caller can't replace these four.
 */
import type { ComponentProps, ComponentType, ReactNode } from "react";

export interface DependencyMenuEntry {
    label: string;
    icon?: ComponentType;
    shortcut?: string;
    isEnabled: boolean;
}

type Props = { item: DependencyMenuEntry; onClick: () => void } & Omit<ComponentProps<"button">, "onClick">;

/** One entry of the dependency viewer's menus. */
export const DependencyMenuItem = ({ item: { label, icon: Picture, shortcut, isEnabled }, onClick, ...more }: Props): ReactNode => (
    <button type="button" {...more} role="menuitem" className="dependency-menu-item" disabled={!isEnabled} onClick={onClick}>
        {Picture && <Picture />}
        <span>{label}</span>
        {shortcut !== undefined && <kbd>{shortcut}</kbd>}
    </button>
);
