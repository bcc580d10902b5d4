import { useLayoutEffect, useRef, useState, type KeyboardEvent, type PointerEvent, type ReactNode } from "react";
import { setSplitSize, useAppStore } from "../stores/appStore.ts";

interface Props {
    /** The size is saved under this name, which several splits may share. */
    name: string;
    /** "row" for side by side, "column" for one above the other. */
    direction: "row" | "column";
    /** The region that keeps its size when the window changes. */
    sized: "first" | "last";
    /** In pixels, until the user changes it. */
    size: number;
    least?: number;
    /** The smallest size of the other region. */
    leastRest?: number;
    /** What the bar between the regions does, for screen readers. */
    label: string;
    children: [first: ReactNode, last: ReactNode];
}

const keySteps: Record<string, number> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };
const keyStep = 24;

/**
 * Two regions with a bar between them that can be moved with the pointer and the arrow keys. If one region is missing, the other takes all
 * the room.
 */
export function Split({ name, direction, sized, size, least = 120, leastRest = 160, label, children: [first, last] }: Props): ReactNode {
    const root = useRef<HTMLDivElement>(null);
    const kept = useAppStore(({ splitSizes }) => splitSizes[name]) ?? size;
    const [room, setRoom] = useState(Infinity);
    const isSplit = Boolean(first) && Boolean(last);
    useLayoutEffect(() => {
        const observer = new ResizeObserver(([entry]) => {
            const { width, height } = entry!.contentRect;
            // A hidden tab has a size of 0.
            if (width > 0 && height > 0) {
                setRoom(direction === "row" ? width : height);
            }
        });
        observer.observe(root.current!);
        return () => observer.disconnect();
    }, [direction]);

    const most = Math.max(least, room - leastRest);
    const within = (wanted: number): number => Math.round(Math.min(most, Math.max(least, wanted)));
    const shown = within(kept);
    const sign = sized === "first" ? 1 : -1;

    function drag(down: PointerEvent<HTMLDivElement>): void {
        const bar = down.currentTarget;
        const axis = direction === "row" ? "clientX" : "clientY";
        let next = shown;
        // While the bar is dragged, only a style changes. React renders once it is released.
        const move = (event: globalThis.PointerEvent): void => {
            next = within(shown + sign * (event[axis] - down[axis]));
            root.current!.style.setProperty("--size", `${next}px`);
        };
        bar.setPointerCapture(down.pointerId);
        bar.addEventListener("pointermove", move);
        bar.addEventListener(
            "lostpointercapture",
            () => {
                bar.removeEventListener("pointermove", move);
                setSplitSize(name, next);
            },
            { once: true },
        );
    }

    function press(event: KeyboardEvent): void {
        const step = keySteps[event.key];
        const end = { Home: least, End: most }[event.key];
        if (step !== undefined || end !== undefined) {
            event.preventDefault();
            setSplitSize(name, end ?? within(shown + sign * keyStep * step!));
        }
    }

    return (
        <div
            className="split"
            data-direction={direction}
            data-sized={isSplit ? sized : undefined}
            ref={root}
            style={{ "--size": `${shown}px` } as object}
        >
            {first && <div className="split-side">{first}</div>}
            {isSplit && (
                <div
                    role="separator"
                    tabIndex={0}
                    // Names the line without counting as content outside the page's landmarks.
                    title={label}
                    aria-orientation={direction === "row" ? "vertical" : "horizontal"}
                    aria-valuenow={shown}
                    aria-valuemin={least}
                    aria-valuemax={Number.isFinite(most) ? Math.round(most) : undefined}
                    onPointerDown={drag}
                    // People go on typing where they were. Only the Tab key moves the focus here.
                    onMouseDown={(event) => event.preventDefault()}
                    onKeyDown={press}
                    onDoubleClick={() => setSplitSize(name, size)}
                />
            )}
            {last && <div className="split-side">{last}</div>}
        </div>
    );
}
