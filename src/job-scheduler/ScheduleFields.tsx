/*
 * Shows a schedule as a sentence whose words are fields. The pace derived from the schedule picks
 * the date fields, and the times follow if the type has any. The components keep no state of their
 * own: a field hands a partial schedule to `change`, and the sentence is worked out afresh from
 * the schedule that comes back as a prop. Values that depend on each other are sent together in
 * one call.
 */
import type { ReactNode } from "react";
import { FREQUENCY, LAST_SECOND, WITHIN_DAY } from "../../backend/job-scheduler/mssql/constants.ts";
import type { Schedule } from "../../backend/job-scheduler/types/scheduleTypes.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { ChoiceField, NumberField } from "./fields.tsx";
import { countForm, dateForm, endDateForm, isAtTime, paceChanges, paceOf, paces, timeForm, type Pace } from "./fieldTexts.ts";
import { shownDate } from "./agentTimes.ts";
import { monthDays, ordinals, weekdays } from "./scheduleWords.ts";

interface Props {
    /**
     * Has to reflect each accepted change. The checkboxes take their state from it, so they stay
     * as they were until a new schedule arrives.
     */
    schedule: Schedule;
    /**
     * Gets just the fields that differ, to be merged into the schedule. Several fields in one call
     * belong together: applying only some of them would mix two kinds of schedule.
     */
    change: (changes: Partial<Schedule>) => void;
    remove: () => void;
}

/**
 * Units for repeating within a day. WITHIN_DAY.atTime is missing on purpose, because the unit is
 * only offered while the schedule repeats; the choice between "at" and "every" sets that value.
 */
const units = [
    [WITHIN_DAY.minutes, "minutes"],
    [WITHIN_DAY.hours, "hours"],
    [WITHIN_DAY.seconds, "seconds"],
] as const;

/**
 * Object.entries turns number keys into strings, so they are converted back to match the numbers
 * in the schedule. Integer keys come out in ascending order, however they were written: { 2: "b",
 * 1: "a" } gives [[1, "a"], [2, "b"]].
 */
const numbered = (words: Record<number, string>): [number, string][] => Object.entries(words).map(([value, word]) => [Number(value), word]);
/** Takes the place of "first", "second" or "last" in the list. */
const byNumber = 0;

/**
 * The words for the days. What `interval` means depends on the type of the schedule: a number of
 * days, a set of weekday bits, a day of the month or a key of `monthDays`. Each branch therefore
 * shows only the field that reads it in the right way. `recurrence` counts weeks or months.
 */
function Dates({ schedule, change }: Omit<Props, "remove">): ReactNode {
    const { type, interval, relativeInterval, recurrence, startDate } = schedule;
    switch (paceOf(schedule)) {
        case "once":
            return (
                <>
                    <span>on</span>
                    <NumberField label="Day" value={startDate} form={dateForm} width={10} onValue={(startDate) => change({ startDate })} />
                </>
            );
        case "fewDays":
            return (
                <>
                    <span>that is, every</span>
                    <NumberField label="Days" value={interval} form={countForm(2)} width={2} onValue={(interval) => change({ interval })} />
                    <span>days</span>
                </>
            );
        // Both paces share the fields, and the count appears by `recurrence` alone, from 2
        // upwards. The weekdays are bits of `interval`, so a click flips one bit and leaves the
        // other days as they are: with an interval of 10, the bit 2 is set and its box is ticked;
        // a click gives 10 ^ 2 = 8, and another one gives 10 again.
        case "weeks":
        case "fewWeeks":
            return (
                <>
                    {recurrence > 1 && (
                        <>
                            <span>that is, every</span>
                            <NumberField
                                label="Weeks"
                                value={recurrence}
                                form={countForm(2)}
                                width={2}
                                onValue={(recurrence) => change({ recurrence })}
                            />
                            <span>weeks</span>
                        </>
                    )}
                    <span>on</span>
                    <span className="segments" role="group" aria-label="Days of the week">
                        {weekdays.map(([bit, name]) => (
                            <label key={bit}>
                                <input
                                    type="checkbox"
                                    aria-label={name}
                                    checked={(interval & bit) > 0}
                                    onChange={() => change({ interval: interval ^ bit })}
                                />
                                {name.slice(0, 2)}
                            </label>
                        ))}
                    </span>
                </>
            );
        case "months":
        case "fewMonths": {
            // The type decides how `interval` is read, so changing the type must replace it as
            // well. From day 31, choosing the ordinal 4 sends the relative type, 4 and the
            // interval 9, since 31 was a day number. Choosing the ordinal 2 after that sends no
            // interval, so the chosen kind of day stays. Going back to a number starts at day 1.
            const isByNumber = type === FREQUENCY.monthly;
            return (
                <>
                    {recurrence > 1 && (
                        <>
                            <span>that is, every</span>
                            <NumberField
                                label="Months"
                                value={recurrence}
                                form={countForm(2)}
                                width={2}
                                onValue={(recurrence) => change({ recurrence })}
                            />
                            <span>months</span>
                        </>
                    )}
                    <span>on the</span>
                    <ChoiceField
                        label="Which"
                        value={isByNumber ? byNumber : relativeInterval}
                        choices={[...numbered(ordinals), [byNumber, "day with the number"]]}
                        onValue={(which) =>
                            change(
                                which === byNumber
                                    ? { type: FREQUENCY.monthly, relativeInterval: 0, interval: 1 }
                                    : { type: FREQUENCY.monthlyRelative, relativeInterval: which, ...(isByNumber && { interval: 9 }) },
                            )
                        }
                    />
                    {isByNumber ? (
                        <NumberField
                            label="Day of the month"
                            value={interval}
                            form={countForm(1, 31)}
                            width={2}
                            onValue={(interval) => change({ interval })}
                        />
                    ) : (
                        <ChoiceField
                            label="Day"
                            value={interval}
                            choices={numbered(monthDays)}
                            onValue={(interval) => change({ interval })}
                        />
                    )}
                </>
            );
        }
        // Other paces need no words about days, so the sentence goes on with whatever follows.
        default:
            return null;
    }
}

/**
 * The words for the time of day. Switching to "every" sets a complete window at once: 15 minutes,
 * from the start time already entered until LAST_SECOND. Switching back to "at" sets the interval
 * to 0 and also keeps the start time.
 */
function Times({ schedule, change }: Omit<Props, "remove">): ReactNode {
    const { subdayType, subdayInterval, startTime, endTime, type } = schedule;
    // Only replaces the choice between "at" and "every" by a fixed word. Whether the interval and
    // the end are shown depends on isAtTime alone.
    const isOnce = type === FREQUENCY.once;
    return (
        <>
            {isOnce ? (
                <span>at</span>
            ) : (
                <ChoiceField
                    label="Once or repeatedly"
                    value={isAtTime(schedule) ? "at" : "every"}
                    choices={[
                        ["at", "at"],
                        ["every", "every"],
                    ]}
                    onValue={(way) =>
                        change(
                            way === "at"
                                ? { subdayType: WITHIN_DAY.atTime, subdayInterval: 0 }
                                : { subdayType: WITHIN_DAY.minutes, subdayInterval: 15, endTime: LAST_SECOND },
                        )
                    }
                />
            )}
            {!isAtTime(schedule) && (
                <>
                    <NumberField
                        label="Interval"
                        value={subdayInterval}
                        form={countForm(1)}
                        width={3}
                        onValue={(subdayInterval) => change({ subdayInterval })}
                    />
                    <ChoiceField label="Unit" value={subdayType} choices={units} onValue={(subdayType) => change({ subdayType })} />
                    <span>from</span>
                </>
            )}
            <NumberField label="Time" value={startTime} form={timeForm} width={6} onValue={(startTime) => change({ startTime })} />
            {!isAtTime(schedule) && (
                <>
                    <span>to</span>
                    <NumberField label="Until" value={endTime} form={timeForm} width={6} onValue={(endTime) => change({ endTime })} />
                </>
            )}
        </>
    );
}

/** The times of a schedule as a sentence with fields in it. */
export function ScheduleFields({ schedule, change, remove }: Props): ReactNode {
    // `next` can be undefined, and then the line about the next run is left out. `name` is not
    // visible here; it only labels the group for screen readers.
    const { type, startDate, endDate, enabled, jobs, next, name } = schedule;
    // These two types wait for an event instead of a clock, so they get neither times nor a first
    // and last day. A schedule that runs once has a time but no range either: its `startDate` is
    // already the field after "on", and a second field would edit the same value.
    const hasTimes = type !== FREQUENCY.agentStarts && type !== FREQUENCY.idle;
    // `jobs` includes the job being edited. With 1 there is no note, with 2 it says "uses", and
    // with 3 or more "use".
    const others = jobs - 1;
    return (
        <div className="in-words" role="group" aria-label={name}>
            <ChoiceField
                label="How often"
                value={paceOf(schedule)}
                choices={Object.entries(paces) as [Pace, string][]}
                onValue={(pace) => change(paceChanges(schedule, pace))}
            />
            <Dates schedule={schedule} change={change} />
            {hasTimes && <Times schedule={schedule} change={change} />}
            <label className="check">
                <input type="checkbox" checked={enabled} onChange={({ target }) => change({ enabled: target.checked })} />
                Switched on
            </label>
            <IconButton icon="delete" label="Remove this schedule from the job" onClick={remove} />
            {next !== undefined && <small>Next: {shownDate(next)}</small>}
            {hasTimes && type !== FREQUENCY.once && (
                <>
                    <i className="line-end" />
                    <span>from</span>
                    <NumberField
                        label="First day"
                        value={startDate}
                        form={dateForm}
                        width={10}
                        onValue={(startDate) => change({ startDate })}
                    />
                    <span>until</span>
                    <NumberField
                        label="Last day"
                        value={endDate}
                        form={endDateForm(endDate)}
                        width={10}
                        placeholder="with no end"
                        onValue={(endDate) => change({ endDate })}
                    />
                </>
            )}
            {others > 0 && (
                <small className="shared">
                    {counted(others, "other job")} {others === 1 ? "uses" : "use"} this schedule, too. Changes apply to all of them.
                </small>
            )}
        </div>
    );
}
