/*
 * Checks that unknown preset ids fall back to the default, and that texts have a contrast of at
 * least 4.5 on their backgrounds. `tooFaintOn` returns the entries that fail, so a failed test
 * shows the names and values of the colours.
 */
import { expect, test } from "vitest";
import { contrast } from "./colour.ts";
import { backgroundsOf, normalizeThemePresetId, paletteOf, selectionOf, themePresets, type ThemePresetId } from "./presets.ts";

test("an unknown preset becomes the default", () => {
    const given = ["custom", "moss", "default", "no such theme", "toString", 7, undefined, null];
    expect(given.map(normalizeThemePresetId)).toEqual(["custom", "moss", "default", "default", "default", "default", "default", "default"]);
});

const presets = [...Object.keys(themePresets), "custom"] as ThemePresetId[];
const ownColours = ["#000000", "#ffffff", "#ffff00", "#0000ff", "#777777"];

const tooFaintOn = (backgrounds: string[], texts: object): unknown[] =>
    Object.entries(texts).filter(([, colour]) => backgrounds.some((background) => contrast(colour, background) < 4.5));

test.each(presets)("every text of the preset %s is readable", (preset) => {
    for (const dark of [false, true]) {
        // The other presets ignore the user's own colour, so one arbitrary value is enough for
        // them.
        for (const ownColour of preset === "custom" ? ownColours : ["#123456"]) {
            // The colour of lines isn't used for text and needs no such contrast.
            const { line: _, ...texts } = paletteOf(preset, ownColour, dark);
            expect(tooFaintOn(backgroundsOf(dark), texts), `${preset} ${dark ? "dark" : "light"} ${ownColour}`).toEqual([]);
        }
    }
});

test.each(Object.entries(themePresets))("selected text of the preset %s is readable", (_, { light, dark }) => {
    for (const palette of [light, dark]) {
        const { line: _line, muted: _muted, accent: _accent, ...inScripts } = palette;
        // The comparison by identity tells which of the two modes this round is for.
        expect(tooFaintOn([selectionOf(palette, palette === dark)], inScripts)).toEqual([]);
    }
});
