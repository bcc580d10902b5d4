import type { MenuEntries } from "../pieces/menus.tsx";
import { commandNow } from "./commands.ts";
import { shownKeys } from "./keys.ts";

/** Returns commands as menu entries. Null is a line between groups. Commands that the active tab doesn't have are left out. */
export const commandEntries = (ids: readonly (string | null)[]): MenuEntries =>
    ids.map((id) => {
        const command = id === null ? null : commandNow(id);
        return (
            command && {
                label: command.label,
                keys: command.keys[0] && shownKeys(command.keys[0]),
                run: command.applies ? command.run : undefined,
            }
        );
    });
