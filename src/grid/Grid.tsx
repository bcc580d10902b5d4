import { useLayoutEffect, useRef, useState, type ReactNode } from "react";
import { Split } from "../pieces/Split.tsx";
import { GridCells } from "./GridCells.tsx";
import type { GridModel } from "./gridModel.ts";
import { useGrid } from "./useGrid.ts";
import { ValueViewer } from "./viewer/ValueViewer.tsx";

/** If the grid is narrower than this (pixels), the value viewer opens below the rows, provided there is enough height. */
const wide = 700;
const high = 300;

/** Shows the rows of a model. The model keeps the scroll position and the selection while the grid is hidden. */
export function Grid({ model, label }: { model: GridModel; label: string }): ReactNode {
    const root = useRef<HTMLDivElement>(null);
    const [isBeside, setBeside] = useState(true);
    useGrid(model);
    useLayoutEffect(() => {
        const observer = new ResizeObserver(([entry]) => {
            const { width, height } = entry!.contentRect;
            setBeside(width >= wide || height < high);
        });
        observer.observe(root.current!);
        return () => observer.disconnect();
    }, []);
    const close = (): void => {
        model.showsValue = false;
        model.changed(0, 0);
        root.current!.querySelector<HTMLElement>(".grid")!.focus();
    };
    return (
        <div className="grid-and-value" ref={root}>
            <Split
                name={isBeside ? "value-beside" : "value-below"}
                direction={isBeside ? "row" : "column"}
                sized="last"
                size={isBeside ? 420 : 220}
                label="Size of the value"
            >
                <GridCells model={model} label={label} hasViewer />
                {model.showsValue && <ValueViewer model={model} close={close} />}
            </Split>
        </div>
    );
}
