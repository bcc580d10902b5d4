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
    /** The sizes of regions (in pixels) that the user chose, by the names of their splits. */
    splitSizes: Readonly<Record<string, number>>;
    isSideShown: boolean;
    /** The nodes of the object tree that are open. */
    openNodes: readonly string[];
    /** Of the type in scripts and other code, in pixels. */
    codeSize: number;
    /** Whether lines of code that are longer than their place go on below. */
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
            // The theme mode has been read already, the way the start page reads it.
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

/** Makes the type of code larger by so many pixels; without a number it becomes as it was at first. */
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
