import { create } from "zustand";
import { createJSONStorage, persist } from "zustand/middleware";
import { normalizeThemePresetId, type ThemePresetId } from "../theme/presets.ts";
import { APP_STORE_KEY, applyDarkMode, followSystemDarkMode, getPersistedThemeMode, isDark, type ThemeMode } from "../utils/darkMode.ts";

/** The user's preferences, stored in the window's local storage. */
export interface AppState {
    themeMode: ThemeMode;
    /** Whether the dark theme is active. */
    isDarkMode: boolean;
    themePreset: ThemePresetId;
    /** The colour (#rrggbb) for the preset "custom". */
    ownColour: string;
    /** The region sizes that the user has set, in pixels, by the name of their split. */
    splitSizes: Readonly<Record<string, number>>;
    isSideShown: boolean;
    /** The expanded nodes of the object tree. */
    openNodes: readonly string[];
    /** The font size in scripts and other code, in pixels. */
    codeSize: number;
    /** Whether long lines of code wrap. */
    isCodeWrapped: boolean;
    setThemeMode: (mode: ThemeMode) => void;
    setThemePreset: (preset: ThemePresetId) => void;
    setOwnColour: (colour: string) => void;
}

const isColour = (value: unknown): value is string => typeof value === "string" && /^#[\da-f]{6}$/i.test(value);

const usualCodeSize = 13;
const withinCodeSizes = (size: number): number => Math.max(8, Math.min(size, 40));

export const useAppStore = create<AppState>()(
    persist(
        (set) => {
            const themeMode = getPersistedThemeMode();
            return {
                themeMode,
                isDarkMode: isDark(themeMode),
                themePreset: "default",
                ownColour: "#b02a6b",
                splitSizes: {},
                isSideShown: true,
                openNodes: [],
                codeSize: usualCodeSize,
                isCodeWrapped: false,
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
            partialize: ({ themeMode, themePreset, ownColour, splitSizes, isSideShown, openNodes, codeSize, isCodeWrapped }) => ({
                themeMode,
                themePreset,
                ownColour,
                splitSizes,
                isSideShown,
                openNodes,
                codeSize,
                isCodeWrapped,
            }),
            // The theme mode has already been read, in the same way as on the start page.
            merge(stored, current) {
                const { themePreset, ownColour, splitSizes, isSideShown, openNodes, codeSize, isCodeWrapped } = (stored ?? {}) as Record<
                    string,
                    unknown
                >;
                return {
                    ...current,
                    themePreset: normalizeThemePresetId(themePreset),
                    ownColour: isColour(ownColour) ? ownColour : current.ownColour,
                    splitSizes: Object.fromEntries(Object.entries(splitSizes ?? {}).filter(([, size]) => Number.isFinite(size))),
                    isSideShown: isSideShown !== false,
                    openNodes: Array.isArray(openNodes) ? openNodes.filter((id) => typeof id === "string") : [],
                    codeSize: withinCodeSizes(Number(codeSize) || usualCodeSize),
                    isCodeWrapped: isCodeWrapped === true,
                };
            },
        },
    ),
);

export function setSplitSize(name: string, size: number): void {
    useAppStore.setState(({ splitSizes }) => ({ splitSizes: { ...splitSizes, [name]: size } }));
}

export function setNodeOpen(id: string, isOpen: boolean): void {
    useAppStore.setState(({ openNodes }) => {
        const others = openNodes.filter((other) => other !== id);
        return { openNodes: isOpen ? [...others, id] : others };
    });
}

export function toggleSide(): void {
    useAppStore.setState(({ isSideShown }) => ({ isSideShown: !isSideShown }));
}

/** Changes the font size of code by the given number of pixels, or resets it if there is none. */
export function changeCodeSize(by?: number): void {
    useAppStore.setState(({ codeSize }) => ({ codeSize: by === undefined ? usualCodeSize : withinCodeSizes(codeSize + by) }));
}

export function toggleCodeWrap(): void {
    useAppStore.setState(({ isCodeWrapped }) => ({ isCodeWrapped: !isCodeWrapped }));
}

followSystemDarkMode(
    () => useAppStore.getState().themeMode === "system",
    (isDarkMode) => {
        applyDarkMode(isDarkMode);
        useAppStore.setState({ isDarkMode });
    },
);
