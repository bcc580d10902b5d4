/*
 * Lets the user edit a job step as sentences around its command, and provides the words for kinds
 * of steps and for what follows a step. Edits leave as partial steps through `change`, and nothing
 * is stored here. What follows a step consists of two values, an action and the key of a step;
 * they are joined into one text for the list of choices and taken apart again when the user picks
 * one.
 */
import type { ReactNode } from "react";
import { THEN } from "../../backend/job-scheduler/mssql/constants.ts";
import type { JobOffers } from "../../backend/job-scheduler/types/agentPropertyTypes.ts";
import type { JobDefinition, JobStep } from "../../backend/job-scheduler/types/jobTypes.ts";
import { ChoiceField, NumberField, TextField } from "./fields.tsx";
import { countForm } from "./fieldTexts.ts";

/**
 * The first value of each pair is what the step stores, the second is what the user sees. The
 * fields compare the stored value with "TSQL", so its spelling matters.
 */
export const subsystems = [
    ["TSQL", "T-SQL"],
    ["CmdExec", "Program"],
    ["PowerShell", "PowerShell"],
    ["SSIS", "SSIS package"],
    ["ANALYSISQUERY", "Analysis query"],
    ["ANALYSISCOMMAND", "Analysis command"],
] as const;

/**
 * A kind that is not in the list is shown by its stored value, so the result is empty only if that
 * value is.
 */
export const subsystemName = (subsystem: string): string => subsystems.find(([id]) => id === subsystem)?.[1] ?? subsystem;

/** What happens after a step, as a single value for the list of choices. */
const wayOf = (then: number, to: string): string => (then === THEN.goTo ? `${then} ${to}` : String(then));

/**
 * Describes what follows a step. Steps are referred to by key, and the number shown is their
 * current place in the job, so it changes when steps are moved: with the keys "a" and "b", going
 * to "b" reads "Step 2" and its name.
 */
export function thenWords(job: JobDefinition, then: number, to: string): string {
    const at = job.steps.findIndex(({ key }) => key === to);
    // All the texts are built on each call, even if `then` is not goTo. `to` often matches no step
    // then, so the check for a negative place must come before the step is accessed.
    const words: Partial<Record<number, string>> = {
        [THEN.succeed]: "End as succeeded",
        [THEN.fail]: "End as failed",
        [THEN.next]: "Next step",
        [THEN.goTo]: at < 0 ? `Step ${to}` : `Step ${at + 1}, ${job.steps[at]!.name}`,
    };
    return words[then] ?? "";
}

/**
 * Offers the ways to go on after a step, as a single list. Used for both failure and success, with
 * the caller storing the two values in the matching fields.
 */
function ThenField({
    label,
    job,
    step,
    then,
    to,
    onValue,
}: {
    label: string;
    job: JobDefinition;
    step: JobStep;
    then: number;
    to: string;
    onValue: (then: number, to: string) => void;
}): ReactNode {
    // In the first three ways, `to` only completes the pair, as wayOf ignores it unless the action
    // is goTo. The step itself is left out as a target, by key, so another step with the same name
    // is still offered.
    const ways: [number, string][] = [
        [THEN.next, to],
        [THEN.succeed, to],
        [THEN.fail, to],
        ...job.steps.filter(({ key }) => key !== step.key).map(({ key }): [number, string] => [THEN.goTo, key]),
    ];
    // The stored way may be missing from the list, for example if it leads to the step itself or
    // to a key that no step has. It is then put first, so that the field can show the current
    // value without changing it.
    const isAmong = ways.some(([way, key]) => wayOf(way, key) === wayOf(then, to));
    return (
        <ChoiceField
            label={label}
            value={wayOf(then, to)}
            choices={(isAmong ? ways : [[then, to] as const, ...ways]).map(
                ([way, key]) => [wayOf(way, key), thenWords(job, way, key)] as const,
            )}
            onValue={(way) => {
                // Reverses wayOf. The first piece is the action and the rest is the key, joined
                // again because a key may contain spaces: "a b" is split into two pieces and comes
                // back as "a b".
                const [next, ...key] = way.split(" ");
                // Actions without a target pass "0", so the key of an earlier target does not stay
                // in the step.
                onValue(Number(next), key.length > 0 ? key.join(" ") : "0");
            }}
        />
    );
}

interface Props {
    job: JobDefinition;
    step: JobStep;
    offers: JobOffers;
    databases: readonly string[];
    change: (changes: Partial<JobStep>) => void;
}

/**
 * A bit in `flags`. It is flipped with ^ so that the other bits survive: 6 becomes 4, and then 6
 * again.
 */
const appends = 2;

/** A text field changes all line endings to "\n", so the original ones are restored. */
const withLineEnds = (text: string, before: string): string => (before.includes("\r\n") ? text.replaceAll(/\r?\n/g, "\r\n") : text);

/** A step as sentences with fields in them, and its command. */
export function StepFields({ job, step, offers, databases, change }: Props): ReactNode {
    // T-SQL steps have a database and a user, the other kinds a proxy and an exit code. Changing
    // the kind therefore also resets the database and user, or the proxy, because their fields
    // disappear and an old value would stay in the step unseen.
    const isSql = step.subsystem === "TSQL";
    // Proxies that may run this kind of step, and the current one in any case: after a change from
    // one kind to another, the step may still have a proxy that does not fit, and the list must
    // contain it to show it. The value 0 stands for the Agent and is added to the list separately.
    const proxies = offers.proxies
        .filter(({ id, subsystems }) => id === step.proxy || subsystems.includes(step.subsystem))
        .map(({ id, name }): [number, string] => [id, name]);
    // The command field has one row more than the text has lines, within 4 and 16: 1 line gives 4
    // rows, 9 lines give 10, and 40 lines give 16. The box for appending depends on a file name
    // that is not blank; clearing the name hides the box but leaves the flag as it was.
    return (
        <>
            <div className="in-words">
                <TextField label="Name of the step" placeholder="Name of the step" value={step.name} onValue={(name) => change({ name })} />
                <span>is</span>
                <ChoiceField
                    label="Kind"
                    value={step.subsystem}
                    choices={subsystems}
                    onValue={(subsystem) =>
                        change({ subsystem, ...(subsystem === "TSQL" ? { proxy: 0 } : { database: "", databaseUser: "" }) })
                    }
                />
                {isSql ? (
                    <>
                        <span>in</span>
                        <TextField
                            label="Database"
                            width={14}
                            value={step.database}
                            offers={databases}
                            onValue={(database) => change({ database })}
                        />
                        <span>as</span>
                        <TextField
                            label="Database user"
                            width={14}
                            placeholder="the owner"
                            value={step.databaseUser}
                            onValue={(databaseUser) => change({ databaseUser })}
                        />
                    </>
                ) : (
                    <>
                        <span>as</span>
                        <ChoiceField
                            label="Runs as"
                            value={step.proxy}
                            choices={[[0, "the Agent"], ...proxies]}
                            onValue={(proxy) => change({ proxy })}
                        />
                    </>
                )}
            </div>
            <textarea
                className="field step-text"
                aria-label={`Text of ${step.name || "the step"}`}
                spellCheck={false}
                rows={Math.min(16, Math.max(4, step.command.split("\n").length + 1))}
                value={step.command}
                onChange={({ target }) => change({ command: withLineEnds(target.value, step.command) })}
            />
            <div className="in-words">
                <span>If it fails:</span>
                <NumberField
                    label="More tries"
                    width={2}
                    value={step.retries}
                    form={countForm(0)}
                    onValue={(retries) => change({ retries })}
                />
                <span>more tries,</span>
                <NumberField
                    label="Minutes between tries"
                    width={2}
                    value={step.retryInterval}
                    form={countForm(0)}
                    onValue={(retryInterval) => change({ retryInterval })}
                />
                <span>min apart, then</span>
                <ThenField
                    label="When it fails"
                    job={job}
                    step={step}
                    then={step.onFailure}
                    to={step.onFailureStep}
                    onValue={(onFailure, onFailureStep) => change({ onFailure, onFailureStep })}
                />
                <span className="next-words">If it works:</span>
                <ThenField
                    label="When it works"
                    job={job}
                    step={step}
                    then={step.onSuccess}
                    to={step.onSuccessStep}
                    onValue={(onSuccess, onSuccessStep) => change({ onSuccess, onSuccessStep })}
                />
            </div>
            <div className="in-words">
                <span>Its output goes to</span>
                <TextField
                    label="File for the output"
                    width={30}
                    placeholder="no file on the server"
                    value={step.outputFile}
                    onValue={(outputFile) => change({ outputFile })}
                />
                {step.outputFile.trim() !== "" && (
                    <label className="check">
                        <input
                            type="checkbox"
                            checked={(step.flags & appends) > 0}
                            onChange={() => change({ flags: step.flags ^ appends })}
                        />
                        append to the file
                    </label>
                )}
                {!isSql && (
                    <>
                        <span className="next-words">It has succeeded if it returns</span>
                        <NumberField
                            label="Exit code"
                            width={2}
                            value={step.successCode}
                            form={countForm(0)}
                            onValue={(successCode) => change({ successCode })}
                        />
                    </>
                )}
            </div>
        </>
    );
}
