import type { MenuEntries } from "../pieces/menus.tsx";
import { commandNow } from "./commands.ts";
import { shownKeys } from "./keys.ts";

/** Commands as a menu shows them; null is a line between groups. One that the tab in front doesn't have is left out. */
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
