/*
 * Builds one editor theme from the window's theme settings and keeps it up to date. Each run
 * derives a few mixed colours from the palette, defines the theme under a fixed name and then
 * selects it. Monaco has one theme for all editors on the page, so none of them has to be told
 * separately, and editors created later get it too. A flag shared by all callers ensures that the
 * app store is followed only once.
 */
import { mix, readable } from "../theme/colour.ts";
import { backgroundsOf, errorOf, paletteOf, selectionOf } from "../theme/presets.ts";
import { useAppStore, type AppState } from "../stores/appStore.ts";
import { monaco } from "./monaco.ts";

function apply({ themePreset, ownColour, isDarkMode }: AppState): void {
    // Some palette colours get two hex digits of opacity appended below, so they must have the
    // form #rrggbb. For example, "40" is 64 of 255, about 25%, "80" is about 50%, and "1a" about
    // 10%. A short form such as #abc would become an invalid colour.
    const palette = paletteOf(themePreset, ownColour, isDarkMode);
    // Two surfaces: the first lies behind the text, the second behind everything that floats above
    // it, such as suggestions, hovers and menus.
    const [background, chrome] = backgroundsOf(isDarkMode);
    // For marks that lie on the text's background. The shares go from 0.07 for the current line to
    // 0.4 for the current search match, so the match stands out most.
    const over = (colour: string, share: number): string => mix(background, colour, share);
    const selection = selectionOf(palette, isDarkMode);
    const error = errorOf(isDarkMode);
    // The selected row in suggestions, menus and lists. It is mixed from `chrome`, which those
    // rows lie on. Highlighted letters in such a row go through `readable` with this colour, as
    // the plain accent is only used on unselected rows.
    const chosen = mix(chrome, palette.accent, 0.2);
    // Defining the same name again replaces the earlier colours. Whatever isn't listed is
    // inherited from the light or dark base theme, so unwanted borders and shadows have to be set
    // to the transparent #00000000 instead of being left out.
    monaco.editor.defineTheme("pelquin", {
        base: isDarkMode ? "vs-dark" : "vs",
        inherit: true,
        rules: [
            { token: "", foreground: palette.text },
            { token: "keyword", foreground: palette.keyword },
            { token: "operator", foreground: palette.text },
            { token: "delimiter", foreground: palette.text },
            { token: "string", foreground: palette.string },
            { token: "number", foreground: palette.number },
            { token: "comment", foreground: palette.comment },
            { token: "predefined", foreground: palette.builtIn },
            { token: "variable", foreground: palette.variable },
            { token: "identifier", foreground: palette.text },
        ],
        colors: {
            focusBorder: palette.accent,
            foreground: palette.text,
            "editor.background": background,
            "editor.foreground": palette.text,
            "editorLineNumber.foreground": palette.muted,
            "editorLineNumber.activeForeground": palette.text,
            "editorCursor.foreground": palette.accent,
            "editor.selectionBackground": selection,
            "editor.inactiveSelectionBackground": over(palette.accent, 0.12),
            "editor.findMatchBackground": over(palette.accent, 0.4),
            "editor.findMatchForeground": palette.text,
            "editor.findMatchHighlightBackground": selection,
            "editorOverviewRuler.findMatchForeground": `${palette.accent}a0`,
            "editorOverviewRuler.errorForeground": error,
            "editorError.foreground": error,
            "editor.rangeHighlightBackground": "#00000000",
            "editor.wordHighlightBackground": over(palette.accent, 0.12),
            "editor.lineHighlightBackground": over(palette.muted, 0.07),
            "editor.lineHighlightBorder": "#00000000",
            "editorBracketMatch.background": over(palette.accent, 0.2),
            "editorBracketMatch.border": "#00000000",
            "editorIndentGuide.background1": palette.line,
            "editorWidget.background": chrome,
            "editorWidget.foreground": palette.text,
            "editorWidget.border": palette.line,
            "editorSuggestWidget.background": chrome,
            "editorSuggestWidget.border": palette.line,
            "editorSuggestWidget.foreground": palette.text,
            "editorSuggestWidget.selectedBackground": chosen,
            "editorSuggestWidget.selectedForeground": palette.text,
            "editorSuggestWidget.highlightForeground": palette.accent,
            "editorSuggestWidget.focusHighlightForeground": readable(palette.accent, [chosen]),
            "editorHoverWidget.background": chrome,
            "editorHoverWidget.border": palette.line,
            "input.background": background,
            "input.foreground": palette.text,
            "input.border": palette.line,
            "menu.background": chrome,
            "menu.foreground": palette.text,
            "menu.border": palette.line,
            "menu.separatorBackground": palette.line,
            "menu.selectionBackground": chosen,
            "menu.selectionForeground": palette.text,
            "list.hoverBackground": mix(chrome, palette.muted, 0.14),
            "list.focusBackground": chosen,
            "list.focusForeground": palette.text,
            "list.highlightForeground": palette.accent,
            "list.focusHighlightForeground": readable(palette.accent, [chosen]),
            "quickInput.background": chrome,
            "quickInputList.focusBackground": chosen,
            "quickInputList.focusForeground": palette.text,
            "scrollbar.shadow": "#00000000",
            "scrollbarSlider.background": `${palette.muted}40`,
            "scrollbarSlider.hoverBackground": `${palette.muted}66`,
            "scrollbarSlider.activeBackground": `${palette.muted}80`,
            "diffEditor.insertedTextBackground": `${palette.number}38`,
            "diffEditor.removedTextBackground": `${error}38`,
            "diffEditor.insertedLineBackground": `${palette.number}1a`,
            "diffEditor.removedLineBackground": `${error}1a`,
            "diffEditor.diagonalFill": palette.line,
            "diffEditor.unchangedRegionBackground": chrome,
            "diffEditor.unchangedRegionForeground": palette.muted,
            "diffEditor.unchangedCodeBackground": "#00000000",
            "widget.shadow": isDarkMode ? "#00000066" : "#1b243022",
        },
    });
    // Defining a theme doesn't select it. Without this, the editors would keep Monaco's default
    // theme after the first run.
    monaco.editor.setTheme("pelquin");
}

/**
 * The editor pool and the text comparison both call followTheme when they are loaded. Without this
 * flag, each would add its own subscription, and every change would be applied twice.
 */
let isFollowing = false;

/** Applies the colours of the window's theme to all editors, now and after each change. */
export function followTheme(): void {
    if (!isFollowing) {
        isFollowing = true;
        // A subscription reports only later changes, so the current colours are applied first.
        apply(useAppStore.getState());
        // Runs after every change in the store, even one of the code size, so `apply` must give
        // the same theme for the same settings. The subscription is never ended and lasts as long
        // as the window.
        useAppStore.subscribe(apply);
    }
}
