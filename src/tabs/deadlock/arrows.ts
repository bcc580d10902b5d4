/*
 * Turns the locks of a deadlock into SVG arrows between boxes that the browser has already laid
 * out. arrowsIn measures the boxes, spreads the arrows along the edges of the resources, and then
 * spreads the sideways ones along the edges of their sessions. Each pair of end points finally
 * becomes a line and a head. The result holds only for the measured layout, so it has to be
 * computed again when a box moves or changes its size.
 */
import type { DeadlockPicture, PictureLock } from "../../deadlock/picture.ts";
import { groupBy } from "../../utils/groupBy.ts";

/** SVG paths, in pixels from the corner of the graph. */
export interface Arrow {
    /**
     * Ends 8 pixels before the tip, where the base of the head begins.
     */
    line: string;
    /**
     * Starts at the tip, so the path's first point is where the arrow touches its box.
     */
    head: string;
    isInCycle: boolean;
}

type Point = [x: number, y: number];

/** The largest distance between two arrows side by side. */
const distance = 20;
/** From the corner of a box to its first arrow. */
const margin = 10;
const headLength = 8;

/** Moves places into a range, each as close to its wish as the others allow. Wishes and places are in ascending order. */
function spread(wishes: readonly number[], from: number, to: number): number[] {
    // Arrows move closer together if the range is short: four in 40 pixels get a step of 10.
    const step = Math.min(distance, (to - from) / wishes.length);
    let free = from;
    return wishes.map((wish, index) => {
        // The lower bound keeps a step from the previous place, the upper one reserves a step for
        // each that follows. Wishes 10, 12 and 50 between 0 and 60 become 10, 30 and 50.
        const place = Math.min(Math.max(wish, free), to - (wishes.length - 1 - index) * step);
        free = place + step;
        return place;
    });
}

function arrow({ role, isInCycle }: PictureLock, session: Point, resource: Point): Arrow {
    // A wanted lock points from the session to the resource, a held one from the resource to the
    // session.
    const [[x1, y1], [x2, y2]] = role === "waiter" ? [session, resource] : [resource, session];
    if (x1 === x2) {
        const back = y1 < y2 ? -headLength : headLength;
        return { isInCycle, line: `M${x1} ${y1}V${y2 + back}`, head: `M${x2} ${y2}l-4 ${back}h8z` };
    }
    // From x 100 to 200, the line bends around 150 and stops at 192, and the head fills the rest.
    // Both control points share the height of their end, so the curve leaves and arrives
    // horizontally.
    const back = x1 < x2 ? -headLength : headLength;
    const middle = (x1 + x2) / 2;
    return { isInCycle, line: `M${x1} ${y1}C${middle} ${y1} ${middle} ${y2} ${x2 + back} ${y2}`, head: `M${x2} ${y2}l${back} -4v8z` };
}

/** Reads from the page where the browser has placed the sessions and resources, and connects them. */
export function arrowsIn(graph: HTMLElement, { locks }: DeadlockPicture): Arrow[] {
    const corner = graph.getBoundingClientRect();
    const boxes = new Map(
        Array.from(graph.querySelectorAll<HTMLElement>("[data-box]"), (element) => {
            const { x, y, width, height } = element.getBoundingClientRect();
            return [element.dataset.box!, new DOMRect(x - corner.x, y - corner.y, width, height)];
        }),
    );
    // Higher sessions come first and so get the higher places on a resource's side, which keeps
    // arrows from crossing there.
    const ends = locks
        .map((lock) => ({ lock, session: boxes.get(lock.session.key)!, resource: boxes.get(lock.resource.key)! }))
        .toSorted((one, other) => one.session.y - other.session.y);

    const arrows: Arrow[] = [];
    // These wait for the second pass, since the place on the session depends on where the arrow
    // meets the resource.
    const sideways: { lock: PictureLock; session: DOMRect; meets: Point }[] = [];
    for (const group of groupBy(
        ends,
        ({ lock: { resource, session } }) => `${resource.key} ${resource.below ? session.key : session.side}`,
    ).values()) {
        const {
            lock: {
                resource: { below },
                session: { side },
            },
            session,
            resource,
        } = group[0]!;
        // Arrows to a resource below are spread along its width, the others along its height.
        const [start, length] = below ? [resource.x, resource.width] : [resource.y, resource.height];
        const places = spread(
            group.map((_, index) => start + length / 2 + (index - (group.length - 1) / 2) * distance),
            start + margin,
            start + length - margin,
        );
        for (const [index, { lock, session: box }] of group.entries()) {
            const place = places[index]!;
            if (!below) {
                sideways.push({ lock, session: box, meets: [side === "left" ? resource.left : resource.right, place] });
            } else if (session.y < resource.y) {
                // Both ends use the same x, so the arrow is a straight vertical line.
                arrows.push(arrow(lock, [place, session.bottom], [place, resource.top]));
            } else {
                arrows.push(arrow(lock, [place, session.top], [place, resource.bottom]));
            }
        }
    }
    // Sorted again because spread needs ascending wishes, and a session's arrows can lead to
    // several resources.
    for (const group of groupBy(
        sideways.toSorted((one, other) => one.meets[1] - other.meets[1]),
        ({ lock }) => lock.session,
    ).values()) {
        const {
            lock: {
                session: { side },
            },
            session,
        } = group[0]!;
        const places = spread(
            group.map(({ meets }) => meets[1]),
            session.top + margin,
            session.bottom - margin,
        );
        // A session on the left is left by its right edge, which faces the resources, and the
        // other way round.
        group.forEach(({ lock, meets }, index) =>
            arrows.push(arrow(lock, [side === "left" ? session.right : session.left, places[index]!], meets)),
        );
    }
    return arrows;
}
