import { useLayoutEffect, useState, type RefObject } from "react";

export interface Room {
    /** In pixels. Infinite until it has been measured. */
    width: number;
    height: number;
}

/** Returns the size of an element. A hidden tab keeps its last size. */
export function useRoom(element: RefObject<HTMLElement | null>): Room {
    const [room, setRoom] = useState<Room>({ width: Infinity, height: Infinity });
    useLayoutEffect(() => {
        const measure = ({ width, height }: Room): void => {
            if (width > 0 && height > 0) {
                setRoom((before) => (before.width === width && before.height === height ? before : { width, height }));
            }
        };
        const observer = new ResizeObserver(([entry]) => measure(entry!.contentRect));
        observer.observe(element.current!);
        measure({ width: element.current!.clientWidth, height: element.current!.clientHeight });
        return () => observer.disconnect();
    }, [element]);
    return room;
}
