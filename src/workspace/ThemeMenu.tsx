/*
 * Renders a button that opens a popover with two radio groups, one for the mode and one for the
 * colours. Both take their checked state from the app store: a choice calls a setter, and the
 * component renders again with the new values. There is no confirm step, so closing the popover
 * saves or undoes nothing. It only moves the focus.
 */
import { Popover } from "radix-ui";
import type { ReactNode } from "react";
import { IconButton } from "../pieces/buttons.tsx";
import { useAppStore } from "../stores/appStore.ts";
import { paletteOf, themePresets, type Palette, type ThemePresetId } from "../theme/presets.ts";
import type { ThemeMode } from "../utils/darkMode.ts";
import { focusContent } from "./focus.ts";
import { themeModes } from "./themeModes.ts";

/**
 * Pairs of id and label, in the order in which they are shown. `Object.entries` types its keys as
 * plain strings, hence the cast. "custom" is added by hand as the last row.
 */
const presets: [ThemePresetId, string][] = [
    ...Object.entries(themePresets).map(([id, { name }]): [ThemePresetId, string] => [id as ThemePresetId, name]),
    ["custom", "Own colour"],
];

const backToWork = (event: Event): void => {
    // Without this, Radix would give the focus back to the button after closing, and keys would no
    // longer go to the active tab's content.
    event.preventDefault();
    focusContent();
};

function Swatches({ palette: { accent, string, number, variable } }: { palette: Palette }): ReactNode {
    return (
        <span className="swatches">
            {[accent, string, number, variable].map((colour) => (
                <i key={colour} style={{ background: colour }} />
            ))}
        </span>
    );
}

/**
 * The row "custom" has a colour field in place of swatches, so `paletteOf` is only called for the
 * other ids here. `isDarkMode` is passed along so that the previews follow the current mode. The
 * different `name` attributes keep the two radio groups independent.
 */
export function ThemeMenu(): ReactNode {
    const { themeMode, setThemeMode, themePreset, setThemePreset, ownColour, setOwnColour, isDarkMode } = useAppStore();
    return (
        <Popover.Root>
            <Popover.Trigger asChild>
                <IconButton icon="theme" label="Theme" />
            </Popover.Trigger>
            <Popover.Portal>
                <Popover.Content
                    aria-label="Theme"
                    className="menu theme-menu"
                    align="end"
                    sideOffset={4}
                    collisionPadding={8}
                    onCloseAutoFocus={backToWork}
                >
                    <fieldset className="theme-modes">
                        <legend>Theme</legend>
                        {Object.entries(themeModes).map(([mode, name]) => (
                            <label key={mode}>
                                <input
                                    type="radio"
                                    name="theme-mode"
                                    checked={mode === themeMode}
                                    onChange={() => setThemeMode(mode as ThemeMode)}
                                />
                                {name}
                            </label>
                        ))}
                    </fieldset>
                    <fieldset className="theme-presets">
                        <legend>Colours</legend>
                        {presets.map(([id, name]) => (
                            <label key={id}>
                                <input type="radio" name="theme-preset" checked={id === themePreset} onChange={() => setThemePreset(id)} />
                                {name}
                                {id === "custom" ? (
                                    <input
                                        type="color"
                                        aria-label="Choose the colour"
                                        value={ownColour}
                                        onChange={({ target }) => setOwnColour(target.value)}
                                    />
                                ) : (
                                    <Swatches palette={paletteOf(id, ownColour, isDarkMode)} />
                                )}
                            </label>
                        ))}
                    </fieldset>
                </Popover.Content>
            </Popover.Portal>
        </Popover.Root>
    );
}
