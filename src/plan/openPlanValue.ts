import { tell } from "../pieces/toasts.tsx";

/** Opens a value of a result as a plan. */
export async function openPlanValue(read: () => Promise<unknown>): Promise<void> {
    try {
        const [value, { openPlans }] = await Promise.all([read(), import("./planStore.ts")]);
        openPlans([{ raw: String(value) }], { source: "Plan from a result", origin: "file", at: Date.now() });
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}
