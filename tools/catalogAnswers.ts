import type { AskRows, CatalogQuery } from "../backend/catalogQuery.ts";

/** Answers each query of a set with rows that the test provides. Values are separated by bars, and an empty value is NULL. */
export function answerCatalog<Queries extends Record<string, CatalogQuery>>(
    queries: Queries,
    answers: Partial<Record<keyof Queries, string>>,
): AskRows {
    const byText = new Map(Object.entries(queries).map(([name, { text }]) => [text, answers[name as keyof Queries] ?? ""]));
    return async ({ text }) =>
        (byText.get(text) ?? "")
            .split("\n")
            .filter((line) => line.trim())
            .map((line) => line.split("|").map((value) => value.trim() || null));
}
