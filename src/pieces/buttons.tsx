import type { ReactNode } from "react";
import { commandNow, hintOf } from "../workspace/commands.ts";
import { Icon, type IconName } from "./Icon.tsx";

interface IconButtonProps {
    icon: IconName;
    /** What the button does. Its keys may follow in parentheses. */
    label: string;
    disabled?: boolean;
    pressed?: boolean;
    onClick?: () => void;
}

/** Passes on the props that a menu sets on the button that opens it. */
export function IconButton({ icon, label, disabled, pressed, onClick, ...given }: IconButtonProps): ReactNode {
    return (
        <button
            {...given}
            type="button"
            className="icon-button"
            aria-label={label}
            data-hint={label}
            aria-pressed={pressed}
            disabled={disabled}
            onClick={onClick}
        >
            <Icon name={icon} />
        </button>
    );
}

interface CommandButtonProps {
    /** A command of the window or of the active tab. */
    command: string;
    icon: IconName;
    /** A word or two. Without them, only the icon is shown. */
    children?: string;
    /** "next" for the most likely step in a bar. */
    kind?: "next" | "plain" | "quiet";
}

/** A button for a command. The command provides its keys and whether it applies. */
export function CommandButton({ command, icon, children, kind = "quiet" }: CommandButtonProps): ReactNode {
    const now = commandNow(command);
    const look = { next: "push-button", plain: "plain-button", quiet: children === undefined ? "icon-button" : "quiet-button" }[kind];
    return (
        <button
            type="button"
            className={look}
            aria-label={children ?? now?.label}
            data-hint={hintOf(command)}
            disabled={!now?.applies}
            // The second click of a double click must not run a script again.
            onClick={({ detail }) => (kind !== "next" || detail < 2) && commandNow(command)?.run()}
        >
            <Icon name={icon} />
            {children !== undefined && <span>{children}</span>}
        </button>
    );
}
