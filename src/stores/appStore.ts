import { create } from "zustand";
import { createJSONStorage, persist } from "zustand/middleware";
import { normalizeThemePresetId, type ThemePresetId } from "../theme/presets.ts";
import { APP_STORE_KEY, applyDarkMode, followSystemDarkMode, getPersistedThemeMode, isDark, type ThemeMode } from "../utils/darkMode.ts";

/** The user's preferences, kept in the window's storage. */
export interface AppState {
    themeMode: ThemeMode;
    /** Whether the dark theme is applied at present. */
    isDarkMode: boolean;
    themePreset: ThemePresetId;
    /** The colour (#rrggbb) on which the preset "custom" builds. */
    ownColour: string;
    setThemeMode: (mode: ThemeMode) => void;
    setThemePreset: (preset: ThemePresetId) => void;
    setOwnColour: (colour: string) => void;
}

const isColour = (value: unknown): value is string => typeof value === "string" && /^#[\da-f]{6}$/i.test(value);

export const useAppStore = create<AppState>()(
    persist(
        (set) => {
            const themeMode = getPersistedThemeMode();
            return {
                themeMode,
                isDarkMode: isDark(themeMode),
                themePreset: "default",
                ownColour: "#b02a6b",
                setThemeMode(themeMode) {
                    const isDarkMode = isDark(themeMode);
                    applyDarkMode(isDarkMode);
                    set({ themeMode, isDarkMode });
                },
                setThemePreset: (themePreset) => set({ themePreset }),
                setOwnColour: (ownColour) => set({ ownColour, themePreset: "custom" }),
            };
        },
        {
            name: APP_STORE_KEY,
            storage: createJSONStorage(() => localStorage),
            partialize: ({ themeMode, themePreset, ownColour }) => ({ themeMode, themePreset, ownColour }),
            // The theme mode has been read already, the way the start page reads it.
            merge(stored, current) {
                const { themePreset, ownColour } = (stored ?? {}) as Record<string, unknown>;
                return {
                    ...current,
                    themePreset: normalizeThemePresetId(themePreset),
                    ownColour: isColour(ownColour) ? ownColour : current.ownColour,
                };
            },
        },
    ),
);

followSystemDarkMode(
    () => useAppStore.getState().themeMode === "system",
    (isDarkMode) => {
        applyDarkMode(isDarkMode);
        useAppStore.setState({ isDarkMode });
    },
);
