import type { ThemeMode } from "../utils/darkMode.ts";

/** The choices for the user. */
export const themeModes: Record<ThemeMode, string> = { system: "System", light: "Light", dark: "Dark" };
