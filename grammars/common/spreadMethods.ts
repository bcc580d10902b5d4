/** The engine finds methods quickly in a class with up to this many. */
const mostMethods = 1_000;

/** Moves half of a large class's methods to a second prototype below its own. */
export function spreadMethods({ prototype }: { prototype: object }): void {
    const names = Object.getOwnPropertyNames(prototype).filter((name) => name !== "constructor");
    if (names.length > mostMethods) {
        const lower = Object.create(Object.getPrototypeOf(prototype) as object) as object;
        for (const name of names.slice(0, names.length / 2)) {
            Object.defineProperty(lower, name, Object.getOwnPropertyDescriptor(prototype, name)!);
            Reflect.deleteProperty(prototype, name);
        }
        Object.setPrototypeOf(prototype, lower);
    }
}
