import type { ThemeMode } from "../utils/darkMode.ts";

/** What the user chooses from. */
export const themeModes: Record<ThemeMode, string> = { system: "System", light: "Light", dark: "Dark" };
