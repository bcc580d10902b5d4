// A page with nothing but a grid, for tests and measurements. The address says what it shows: ?rows=10000000&columns=50&delay=5&key
import { StrictMode, useState, type ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { Grid } from "../../src/grid/Grid.tsx";
import { GridModel } from "../../src/grid/gridModel.ts";
import { useGrid } from "../../src/grid/useGrid.ts";
import { followPalette } from "../../src/theme/applyPalette.ts";
import { OpenMenuHost } from "../../src/pieces/menus.tsx";
import { startTooltips } from "../../src/pieces/tooltips.ts";
import { initDarkMode } from "../../src/utils/darkMode.ts";
import { keepKeysInContent } from "../../src/workspace/focus.ts";
import { generatedRows } from "./generatedRows.ts";
import { countFrames, jump } from "./measuring.ts";
import "../../src/style.css";

initDarkMode();
followPalette();
startTooltips();
keepKeysInContent();
document.body.style.margin = "0";

const asked = new URLSearchParams(location.search);
/**
 * A parameter that is absent gives the default; one that is present but empty counts as 0.
 */
const numberOf = (name: string, otherwise: number): number => Number(asked.get(name) ?? otherwise);
let rowCount = numberOf("rows", 1000);
/**
 * Shared by the source and `trial`: a test that sets the key `3 1` changes row 3, column 1, for
 * the next read.
 */
const changed = new Map<string, string | null>();
const source = generatedRows({
    columnCount: numberOf("columns", 10),
    delay: numberOf("delay", 5),
    // A function, because `grow` assigns a new count later, and sorting or filtering must cover
    // the added rows too.
    rowCount: () => rowCount,
    changed,
    key: asked.has("key") ? [0] : undefined,
});
const model = new GridModel(source);
model.setRowCount(rowCount, true);

/** Functions that tests and measurements call, besides clicks and keys. */
const trial = {
    model,
    changed,
    countFrames,
    jump,
    // Does nothing until `Page` has rendered, which puts its state setter here. Hiding removes the
    // grid but keeps the model, as that lives outside the component.
    show: (_isShown: boolean): void => {},
    grow(count: number, isComplete: boolean): void {
        // Set before the model is told, so that whatever the model asks for in response already
        // sees the new count.
        rowCount = count;
        model.setRowCount(count, isComplete);
    },
};
declare global {
    interface Window {
        trial: typeof trial;
        stopCounting: ReturnType<typeof countFrames>;
    }
}
window.trial = trial;

function Page(): ReactNode {
    const [isShown, setShown] = useState(true);
    trial.show = setShown;
    useGrid(model);
    return (
        <>
            {isShown && <Grid model={model} label={`Result with ${model.rowCount} rows`} />}
            <OpenMenuHost />
        </>
    );
}

createRoot(document.getElementById("root")!).render(
    <StrictMode>
        <Page />
    </StrictMode>,
);
