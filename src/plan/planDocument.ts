// What a plan's tab keeps as its text.
import type { StatementPlan } from "./plan.ts";

/** A plan as its server wrote it. */
export interface WrittenPlan {
    raw: string;
    /** The statement, which not every server writes down with its plan. */
    sql?: string;
}

export interface ReadStatement extends StatementPlan {
    /** Which of the written plans it stands in. */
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

/** What a text says as a plan, or why that can't be told. */
export type PlanReading = { statements: ReadStatement[] } | { refusal: string };
