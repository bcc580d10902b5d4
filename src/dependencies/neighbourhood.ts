import type { Dependency, DependencyGraph } from "../../backend/dependencies/dependencyTypes.ts";
import { groupBy } from "../utils/groupBy.ts";

/** A picture with more objects can't be read. */
export const mostShown = 60;

export interface Neighbour {
    /** The object's position in the graph's list of objects. */
    object: number;
    /** Steps from the object in the middle. Negative for objects that it needs, and positive for objects that need it. */
    step: number;
    /** Whether both need each other, directly or indirectly. */
    isCircle: boolean;
}

/** The objects around one object, the nearest first. */
export interface Neighbourhood {
    /** The object in the middle comes first. */
    neighbours: Neighbour[];
    /** The number of objects within the given steps, including those that aren't shown. */
    total: number;
    /** The dependencies between the objects that are shown. */
    dependencies: Dependency[];
}

/** The next objects from each object, in one direction. */
function nextOf(dependencies: readonly Dependency[], from: "from" | "to", to: "from" | "to"): Map<number, number[]> {
    const next = new Map<number, number[]>();
    for (const dependency of dependencies) {
        const known = next.get(dependency[from]);
        if (known) {
            known.push(dependency[to]);
        } else {
            next.set(dependency[from], [dependency[to]]);
        }
    }
    return next;
}

/** The number of steps to each object that can be reached. */
function reached(centre: number, next: ReadonlyMap<number, number[]>, most: number): Map<number, number> {
    const steps = new Map([[centre, 0]]);
    // Iterating a map includes entries that are added on the way.
    for (const [object, step] of steps) {
        for (const other of step < most ? (next.get(object) ?? []) : []) {
            if (!steps.has(other)) {
                steps.set(other, step + 1);
            }
        }
    }
    steps.delete(centre);
    return steps;
}

export function around({ dependencies }: DependencyGraph, centre: number, steps: number): Neighbourhood {
    const needed = reached(centre, nextOf(dependencies, "from", "to"), steps);
    const needing = reached(centre, nextOf(dependencies, "to", "from"), steps);
    const all = [
        ...[...needing].map(([object, step]): Neighbour => ({ object, step, isCircle: needed.has(object) })),
        ...[...needed].flatMap(([object, step]): Neighbour[] => (needing.has(object) ? [] : [{ object, step: -step, isCircle: false }])),
    ].toSorted((one, other) => Math.abs(one.step) - Math.abs(other.step));
    const neighbours = [{ object: centre, step: 0, isCircle: false }, ...all.slice(0, mostShown)];
    const shown = new Set(neighbours.map(({ object }) => object));
    return {
        neighbours,
        total: all.length + 1,
        dependencies: dependencies.filter(({ from, to }) => shown.has(from) && shown.has(to)),
    };
}

/** One line of the list. Each object is listed below the one that leads to it. */
export interface ListedDependency {
    object: number;
    level: number;
    dependency: Dependency;
    /** Where the line with the object's own dependencies is, if that isn't this line. */
    told?: "above" | "below";
}

/** Lists the objects that need an object, or that it needs, each followed by the next ones in the same direction. */
export function listed(
    { dependencies }: DependencyGraph,
    centre: number,
    direction: "needs it" | "is needed",
    steps: number,
): ListedDependency[] {
    const [at, to] = direction === "needs it" ? (["to", "from"] as const) : (["from", "to"] as const);
    const byObject = groupBy(dependencies, (dependency) => dependency[at]);
    // An object's own dependencies are listed where it is nearest, so that the given steps are enough for all of them.
    const nearest = reached(centre, nextOf(dependencies, at, to), steps);
    const lines: ListedDependency[] = [];
    const known = new Set([centre]);
    const follow = (object: number, level: number): void => {
        for (const dependency of byObject.get(object) ?? []) {
            const next = dependency[to];
            const told = known.has(next) ? "above" : (nearest.get(next) ?? 0) < level + 1 ? "below" : undefined;
            lines.push({ object: next, level, dependency, ...(told && { told }) });
            if (!told) {
                known.add(next);
                if (level + 1 < steps) {
                    follow(next, level + 1);
                }
            }
        }
    };
    follow(centre, 0);
    return lines;
}
