export type ThemeMode = "system" | "light" | "dark";

/** The key of the application store in the window's storage. The start page reads it, too. */
export const APP_STORE_KEY = "pelquin-app-store";

// The start page paints these before anything else has loaded, so it repeats them; a browser test compares the two.
export const THEME_BACKGROUND_COLORS = { light: "#ffffff", dark: "#0f1624" } as const;
export const THEME_CHROME_COLORS = { light: "#edf2f6", dark: "#19202f" } as const;
/** In pixels. */
export const TITLEBAR_HEIGHT = 40;

const systemPrefersDark = (): MediaQueryList => matchMedia("(prefers-color-scheme: dark)");

export const isThemeMode = (value: unknown): value is ThemeMode => value === "system" || value === "light" || value === "dark";

/** The mode that stored fields name: `darkMode` stands for `themeMode` in what earlier versions stored. */
export function themeModeOf(stored: { themeMode?: unknown; darkMode?: unknown } | null | undefined): ThemeMode {
    if (isThemeMode(stored?.themeMode)) {
        return stored.themeMode;
    }
    if (typeof stored?.darkMode === "boolean") {
        return stored.darkMode ? "dark" : "light";
    }
    return "system";
}

export function getPersistedThemeMode(): ThemeMode {
    try {
        const entry = localStorage.getItem(APP_STORE_KEY);
        return themeModeOf(entry === null ? undefined : (JSON.parse(entry) as { state?: object }).state);
    } catch {
        return "system";
    }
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
