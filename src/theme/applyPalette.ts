/*
 * Turns the theme settings in the app's store into CSS variables on the root element, and tells
 * the desktop shell which background to use. `followPalette` does both once and then subscribes to
 * the store. Each change there writes all the variables again, while the shell hears only of a new
 * theme mode.
 */
import { SHELL_CHANNELS, type ShellRequests } from "../../desktop/shellRequests.ts";
import { engineIds, engines } from "../../language/engines.ts";
import { backend } from "../backend/index.ts";
import { useAppStore, type AppState } from "../stores/appStore.ts";
import { THEME_BACKGROUND_COLORS, type ThemeMode } from "../utils/darkMode.ts";
import { mix } from "./colour.ts";
import { backgroundsOf, errorOf, paletteOf } from "./presets.ts";

function apply({ themePreset, ownColour, isDarkMode }: AppState): void {
    const { text, muted, line, accent, keyword, string, number, comment, builtIn, variable } = paletteOf(
        themePreset,
        ownColour,
        isDarkMode,
    );
    const [background, chrome] = backgroundsOf(isDarkMode);
    const colours = {
        text,
        muted,
        line,
        accent,
        background,
        chrome,
        hover: mix(chrome, muted, 0.16),
        selected: mix(chrome, accent, 0.2),
        error: errorOf(isDarkMode),
        // The borders of fields and check boxes have a contrast of 3:1.
        edge: mix(background, muted, 0.74),
        // Unsaved changes and new rows.
        pending: builtIn,
        added: number,
        keyword,
        string,
        number,
        comment,
        "built-in": builtIn,
        variable,
        azure: isDarkMode ? "#5fcde4" : "#0f6c80",
        ...Object.fromEntries(engineIds.map((engine) => [engine, engines[engine].hue[isDarkMode ? 1 : 0]])),
    };
    // The keys become the variables' names as they are, hence "built-in" instead of `builtIn`. The
    // engines' ids are spread last, so an id equal to a name above would replace that colour.
    for (const [name, colour] of Object.entries(colours)) {
        document.documentElement.style.setProperty(`--${name}`, colour);
    }
}

const shell = backend.client<ShellRequests>(SHELL_CHANNELS);

function tellShell(mode: ThemeMode): void {
    const { light, dark } = THEME_BACKGROUND_COLORS;
    // For "system", the shell gets both colours in one CSS `light-dark()` value. A failed request
    // is ignored, since the page's own colours don't depend on it.
    shell.setBackground(mode === "system" ? `light-dark(${light}, ${dark})` : THEME_BACKGROUND_COLORS[mode]).catch(() => {});
}

/**
 * Applies the current colours to the style sheet, and sends the background to the program for the next start. Repeats that whenever they
 * change.
 */
export function followPalette(): void {
    // A subscription reports only later changes, so the present state is applied first.
    const now = useAppStore.getState();
    apply(now);
    tellShell(now.themeMode);
    useAppStore.subscribe((state, before) => {
        apply(state);
        if (state.themeMode !== before.themeMode) {
            tellShell(state.themeMode);
        }
    });
}
