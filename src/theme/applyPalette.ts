import { useAppStore, type AppState } from "../stores/appStore.ts";
import { mix } from "./colour.ts";
import { backgroundsOf, paletteOf } from "./presets.ts";

function apply({ themePreset, ownColour, isDarkMode }: AppState): void {
    const { text, muted, line, accent } = paletteOf(themePreset, ownColour, isDarkMode);
    const [background, chrome] = backgroundsOf(isDarkMode);
    const colours = {
        text, muted, line, accent, background, chrome,
        "hover": mix(chrome, muted, 0.16),
        "selected": mix(chrome, accent, 0.2),
        "error": isDarkMode ? "#ff9a8f" : "#b3261e",
    };
    for (const [name, colour] of Object.entries(colours)) {
        document.documentElement.style.setProperty(`--${name}`, colour);
    }
}

/** Gives the colours in force to the style sheet, now and whenever they change. */
export function followPalette(): void {
    apply(useAppStore.getState());
    useAppStore.subscribe(apply);
}
