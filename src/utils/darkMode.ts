export type ThemeMode = "system" | "light" | "dark";

/** The key of the preferences in local storage. The start page reads it, too. */
export const APP_STORE_KEY = "pelquin-app-store";

// The start page paints these colours before anything else has loaded, so it repeats them. A browser test compares the two.
export const THEME_BACKGROUND_COLORS = { light: "#ffffff", dark: "#0f1624" } as const;
export const THEME_CHROME_COLORS = { light: "#edf2f6", dark: "#19202f" } as const;
/** In pixels. */
export const TITLEBAR_HEIGHT = 40;

const systemPrefersDark = (): MediaQueryList => matchMedia("(prefers-color-scheme: dark)");

const isThemeMode = (value: unknown): value is ThemeMode => value === "system" || value === "light" || value === "dark";

/** Returns the stored theme mode. Earlier versions stored `darkMode` instead of `themeMode`. */
export function getPersistedThemeMode(): ThemeMode {
    try {
        const { state } = JSON.parse(localStorage.getItem(APP_STORE_KEY) ?? "{}") as {
            state?: { themeMode?: unknown; darkMode?: unknown };
        };
        if (isThemeMode(state?.themeMode)) {
            return state.themeMode;
        }
        if (typeof state?.darkMode === "boolean") {
            return state.darkMode ? "dark" : "light";
        }
    } catch {
        // An unreadable entry counts as no choice.
    }
    return "system";
}

export const isDark = (mode: ThemeMode): boolean => mode === "dark" || (mode === "system" && systemPrefersDark().matches);

export function applyDarkMode(dark: boolean): void {
    document.documentElement.classList.toggle("dark", dark);
}

/** Applies the stored mode. The start page has already done that, unless it failed. */
export function initDarkMode(): void {
    applyDarkMode(isDark(getPersistedThemeMode()));
}

/** Calls `onChange` when the system switches between light and dark while the condition is true. */
export function followSystemDarkMode(condition: () => boolean, onChange: (dark: boolean) => void): void {
    systemPrefersDark().addEventListener("change", ({ matches }) => {
        if (condition()) {
            onChange(matches);
        }
    });
}
