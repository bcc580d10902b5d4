export type ThemeMode = "system" | "light" | "dark";

/** The key of the application store in the window's storage. The start page reads it, too. */
export const APP_STORE_KEY = "pelquin-app-store";

// The start page paints these before anything else has loaded, so it repeats them; a browser test compares the two.
export const THEME_BACKGROUND_COLORS = { light: "#ffffff", dark: "#0f1624" } as const;
export const THEME_CHROME_COLORS = { light: "#edf2f6", dark: "#19202f" } as const;
/** In pixels. */
export const TITLEBAR_HEIGHT = 40;

const systemPrefersDark = (): MediaQueryList => matchMedia("(prefers-color-scheme: dark)");

const isThemeMode = (value: unknown): value is ThemeMode => value === "system" || value === "light" || value === "dark";

/** The mode that is stored. In what earlier versions stored, `darkMode` stands in place of `themeMode`. */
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
        // An entry that can't be read names no mode.
    }
    return "system";
}

export const isDark = (mode: ThemeMode): boolean => mode === "dark" || (mode === "system" && systemPrefersDark().matches);

export function applyDarkMode(dark: boolean): void {
    document.documentElement.classList.toggle("dark", dark);
}

/** Applies the stored mode; the start page has done so already unless it failed. */
export function initDarkMode(): void {
    applyDarkMode(isDark(getPersistedThemeMode()));
}

/** Calls back when the system turns dark or light while the condition holds. */
export function followSystemDarkMode(condition: () => boolean, onChange: (dark: boolean) => void): void {
    systemPrefersDark().addEventListener("change", ({ matches }) => {
        if (condition()) {
            onChange(matches);
        }
    });
}
