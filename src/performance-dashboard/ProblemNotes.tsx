/*
 * Lists why some figures are missing, with one entry per distinct reason. Problems arrive by
 * topic, and one cause often affects several topics, so equal problems are merged and their topics
 * named together. If a problem has a statement that mends it, the entry shows it with a button to
 * copy it; nothing is run from here.
 */
import type { ReactNode } from "react";
import type { Figure, FigureId } from "../../backend/performance-dashboard/figures.ts";
import type { PerformanceNews, Problem, Topic } from "../../backend/performance-dashboard/requests.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";

/**
 * Names for the topics that aren't figures and so have no title to borrow.
 */
const lists: Partial<Record<Topic, string>> = { dearest: "the most expensive statements", sizes: "the sizes of tables" };

/** Each reason why figures are missing, listed once, with the statement that fixes it. */
export function ProblemNotes({
    problems,
    figures,
}: {
    problems: PerformanceNews["problems"];
    figures: Partial<Record<FigureId, Figure>>;
}): ReactNode {
    // A Map keeps the order of insertion, so reasons appear in the order in which their first
    // topic came.
    const reasons = new Map<string, { problem: Problem; without: string[] }>();
    for (const [topic, problem] of Object.entries(problems ?? {}) as [Topic, Problem][]) {
        // Problems are compared by content, since equal ones may be separate objects. Two topics
        // with the same text and mend share a key and become one entry, "Missing here: a, b."
        const key = JSON.stringify(problem);
        const reason = reasons.get(key) ?? { problem, without: [] };
        // Takes the name from `lists`, then the figure's title in lower case, then the bare topic,
        // so an unknown topic is still mentioned.
        reason.without.push(lists[topic] ?? figures[topic as FigureId]?.title.toLowerCase() ?? topic);
        reasons.set(key, reason);
    }
    // Without problems this is false, which React renders as nothing.
    return (
        reasons.size > 0 && (
            <ul className="performance-problems selectable">
                {[...reasons].map(([key, { problem, without }]) => (
                    <li key={key}>
                        <Icon name="readOnly" />
                        <div>
                            {problem.text} <span className="muted">Missing here: {without.join(", ")}.</span>
                            {problem.mend !== undefined && (
                                <div className="mend">
                                    <code>{problem.mend}</code>
                                    <IconButton
                                        icon="copy"
                                        label="Copy the statement"
                                        onClick={() => void navigator.clipboard.writeText(problem.mend!)}
                                    />
                                </div>
                            )}
                        </div>
                    </li>
                ))}
            </ul>
        )
    );
}
