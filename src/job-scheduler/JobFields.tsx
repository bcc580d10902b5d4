/*
 * Renders two groups of fields in a job's editor: who is told about a run and when, and the job's
 * owner, category, self-deletion and description. Neither group keeps state: both show the values
 * of the job they are given and hand each edit to the change callback as a partial job, so the
 * caller has to merge it and render again before an edit becomes visible. The offers supply the
 * names of operators and categories to choose from.
 */
import type { ReactNode } from "react";
import { AFTER } from "../../backend/job-scheduler/mssql/constants.ts";
import type { JobOffers } from "../../backend/job-scheduler/types/agentPropertyTypes.ts";
import type { JobDefinition } from "../../backend/job-scheduler/types/jobTypes.ts";
import { ChoiceField, TextField } from "./fields.tsx";

/**
 * What both groups of fields get. The offers hold the names that can be chosen, while the job
 * holds the current values.
 */
interface Props {
    job: JobDefinition;
    offers: JobOffers;
    /**
     * Gets just the properties that differ, sometimes two at once. They must be merged into the
     * job, not replace it.
     */
    change: (changes: Partial<JobDefinition>) => void;
}

/**
 * Pairs of a stored value and its words. The same list serves the notifications, the event log and
 * the self-deletion, so a changed wording has to read well in all three.
 */
const levels = [
    [AFTER.never, "never"],
    [AFTER.failure, "when it fails"],
    [AFTER.success, "when it works"],
    [AFTER.any, "after each run"],
] as const;

/** Ways to notify an operator, with their fields. Net send only appears if it is already in use. */
const ways = [
    { words: "E-mail to", level: "emailLevel", operator: "emailOperator" },
    { words: "Page", level: "pageLevel", operator: "pageOperator" },
    { words: "Net send to", level: "netSendLevel", operator: "netSendOperator", isOld: true },
] as const;

/**
 * Keeps an operator and its level in step by changing both in one call. Choosing "nobody" also
 * sets the level to never. Choosing a name while the level is never raises it to failure, since
 * the operator would otherwise hear nothing; a level of success stays success when the name
 * changes from one operator to another. As net send is hidden at the level never, its row vanishes
 * once "nobody" is chosen there.
 */
export function NotificationFields({ job, offers, change }: Props): ReactNode {
    // An operator's name is both the value and the words of its choice. The empty value is
    // reserved for "nobody".
    const operators = offers.operators.map((name): [string, string] => [name, name]);
    return (
        <>
            {ways
                .filter((way) => !("isOld" in way) || job[way.level] !== AFTER.never)
                .map(({ words, level, operator }) => (
                    <div key={level} className="in-words">
                        <span>{words}</span>
                        <ChoiceField
                            label={`${words} whom`}
                            value={job[operator]}
                            choices={[["", "nobody"], ...operators]}
                            onValue={(name) =>
                                change({
                                    [operator]: name,
                                    [level]: name === "" ? AFTER.never : job[level] === AFTER.never ? AFTER.failure : job[level],
                                })
                            }
                        />
                        {job[operator] !== "" && (
                            <ChoiceField
                                label={`${words} when`}
                                value={job[level]}
                                choices={levels}
                                onValue={(when) => change({ [level]: when })}
                            />
                        )}
                    </div>
                ))}
            <div className="in-words">
                <span>An entry in the server's event log</span>
                <ChoiceField
                    label="Event log when"
                    value={job.eventLogLevel}
                    choices={levels}
                    onValue={(eventLogLevel) => change({ eventLogLevel })}
                />
            </div>
        </>
    );
}

/** Details that are rarely needed. */
export function AboutFields({ job, offers, change }: Props): ReactNode {
    return (
        <>
            <div className="in-words">
                <span>It belongs to</span>
                <TextField label="Owner" placeholder="the user who creates it" value={job.owner} onValue={(owner) => change({ owner })} />
                <span>in the category</span>
                <ChoiceField
                    label="Category"
                    value={job.category}
                    choices={offers.categories.map((name): [string, string] => [name, name])}
                    onValue={(category) => change({ category })}
                />
                <span>and deletes itself</span>
                <ChoiceField
                    label="Deletes itself"
                    value={job.deleteLevel}
                    choices={levels}
                    onValue={(deleteLevel) => change({ deleteLevel })}
                />
            </div>
            <textarea
                className="field"
                aria-label="Description"
                placeholder="What is it for?"
                rows={2}
                value={job.description}
                onChange={({ target }) => change({ description: target.value })}
            />
        </>
    );
}
