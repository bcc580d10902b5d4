// What a plan tab stores as its text.
import type { StatementPlan } from "./plan.ts";

/** A plan in the server's own format. */
export interface WrittenPlan {
    raw: string;
    /** The statement, since not every server includes it in the plan. */
    sql?: string;
}

export interface ReadStatement extends StatementPlan {
    /** The index of the original plan that contains the statement. */
    written: number;
}

export const textOfPlans = (plans: WrittenPlan[]): string => JSON.stringify(plans);

export function plansInText(text: string): WrittenPlan[] {
    try {
        const plans = JSON.parse(text) as WrittenPlan[];
        return Array.isArray(plans) && plans.every(({ raw }) => typeof raw === "string") ? plans : [{ raw: text }];
    } catch {
        return [{ raw: text }];
    }
}

/** The plans in a text, or why it can't be read. */
export type PlanReading = { statements: ReadStatement[] } | { refusal: string };
