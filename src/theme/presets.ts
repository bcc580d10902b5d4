/*
 * Holds the palettes of the presets and works out the colours that depend on them.
 * `normalizeThemePresetId` turns any value into an id that `paletteOf` accepts, and `paletteOf`
 * returns a fixed palette or builds one around the user's own colour. The backgrounds and the
 * error colour depend on the mode alone.
 */
import { THEME_BACKGROUND_COLORS, THEME_CHROME_COLORS } from "../utils/darkMode.ts";
import { mix, readable } from "./colour.ts";

/**
 * The colours of one preset in one mode, written as "#rrggbb". `mix` and `readable` take two
 * hexadecimal digits at the positions 1, 3 and 5, so a short form such as "#fff" doesn't work.
 */
export interface Palette {
    text: string;
    /** For secondary text. Readable on the background and on the chrome. */
    muted: string;
    /**
     * Not for text, so the tests of contrast leave it out.
     */
    line: string;
    accent: string;
    keyword: string;
    string: string;
    /**
     * Also marks new rows, as `--added`.
     */
    number: string;
    comment: string;
    /**
     * Also marks unsaved changes, as `--pending`.
     */
    builtIn: string;
    variable: string;
}

export interface ThemePreset {
    name: string;
    light: Palette;
    dark: Palette;
}

/**
 * Shared by all presets but `contrast`, which has stronger colours of its own.
 */
const neutral = {
    light: { text: "#1b2430", muted: "#55616f", line: "#d5dde5" },
    dark: { text: "#d9e0ea", muted: "#93a1b5", line: "#2a3446" },
} as const;

/** Background and chrome are the same in all presets, since the start page paints them before it knows the preset. */
export const themePresets = {
    default: {
        name: "Harbour",
        light: {
            ...neutral.light,
            accent: "#1d63c4",
            keyword: "#0f55b5",
            string: "#a23a1c",
            number: "#0b6b5d",
            comment: "#556558",
            builtIn: "#8a4f00",
            variable: "#7440ab",
        },
        dark: {
            ...neutral.dark,
            accent: "#6ea8fa",
            keyword: "#7db4ff",
            string: "#f0a986",
            number: "#7fd3c0",
            comment: "#899fa9",
            builtIn: "#e5c67a",
            variable: "#c6a8fb",
        },
    },
    moss: {
        name: "Moss",
        light: {
            ...neutral.light,
            accent: "#1c7548",
            keyword: "#18693f",
            string: "#8f4510",
            number: "#1d5fa8",
            comment: "#5b645b",
            builtIn: "#6d5a00",
            variable: "#86358a",
        },
        dark: {
            ...neutral.dark,
            accent: "#6fcb98",
            keyword: "#80d3a5",
            string: "#e8b58b",
            number: "#8cbcf2",
            comment: "#94a39b",
            builtIn: "#dccd86",
            variable: "#dba6e3",
        },
    },
    plum: {
        name: "Plum",
        light: {
            ...neutral.light,
            accent: "#8a3c93",
            keyword: "#7d2f88",
            string: "#1b6b4b",
            number: "#a63d17",
            comment: "#625f6e",
            builtIn: "#285fae",
            variable: "#8c4a00",
        },
        dark: {
            ...neutral.dark,
            accent: "#d69be0",
            keyword: "#dda6e6",
            string: "#8ed3ac",
            number: "#f2ab88",
            comment: "#9e9bb0",
            builtIn: "#8fbdf5",
            variable: "#e8c583",
        },
    },
    contrast: {
        name: "High contrast",
        light: {
            text: "#000000",
            muted: "#333c47",
            line: "#7b8794",
            accent: "#0040a8",
            keyword: "#003c9e",
            string: "#8a1f00",
            number: "#00513f",
            comment: "#3f4f45",
            builtIn: "#5f3700",
            variable: "#571f92",
        },
        dark: {
            text: "#ffffff",
            muted: "#c9d3e0",
            line: "#6b7a92",
            accent: "#9cc7ff",
            keyword: "#a5ccff",
            string: "#ffc3a6",
            number: "#9df0dc",
            comment: "#b3c4cc",
            builtIn: "#ffe199",
            variable: "#dcc8ff",
        },
    },
} as const satisfies Record<string, ThemePreset>;

/**
 * "custom" has no entry in `themePresets`, so it must be dealt with before a lookup there.
 */
export type ThemePresetId = keyof typeof themePresets | "custom";

export function normalizeThemePresetId(value: unknown): ThemePresetId {
    // `Object.hasOwn` looks only at the presets themselves. With `in`, an inherited name such as
    // "toString" would pass as a preset.
    return value === "custom" || (typeof value === "string" && Object.hasOwn(themePresets, value)) ? (value as ThemePresetId) : "default";
}

/**
 * The background comes first and the chrome second. Callers rely on that order, and `readable`
 * judges by the first one whether to go towards black or white.
 */
export const backgroundsOf = (dark: boolean): [string, string] =>
    dark ? [THEME_BACKGROUND_COLORS.dark, THEME_CHROME_COLORS.dark] : [THEME_BACKGROUND_COLORS.light, THEME_CHROME_COLORS.light];

/**
 * Not part of the palette, so neither the preset nor an own colour changes it.
 */
export const errorOf = (dark: boolean): string => (dark ? "#ff9a8f" : "#b3261e");

/** The background of selected text. */
export const selectionOf = ({ accent }: Palette, dark: boolean): string => mix(backgroundsOf(dark)[0], accent, 0.2);

/** Returns the current colours. The user's own colour replaces the default accent, in the nearest readable shade. */
export function paletteOf(preset: ThemePresetId, ownColour: string, dark: boolean): Palette {
    if (preset !== "custom") {
        // This is the shared object itself, not a copy, so callers must not change it.
        return themePresets[preset][dark ? "dark" : "light"];
    }
    // The accent has to be readable on both the background and the chrome. On a light background,
    // "#ffff00" is tried first, then "#f2f200", and so on in steps of 5% towards black.
    const accent = readable(ownColour, backgroundsOf(dark));
    const base = themePresets.default[dark ? "dark" : "light"];
    // The keyword colour is the accent, moved 15% towards the text colour. In light mode, an
    // accent of "#0000ff" gives "#0405e0". The other colours are those of the default preset.
    return { ...base, accent, keyword: mix(accent, base.text, 0.15) };
}
