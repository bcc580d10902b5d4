/*
 * Describes alerts, operators and proxies in one common shape: the columns of their list, an empty
 * item, the plan for changes, a check for what is unfinished, and the form. The forms keep no
 * state of their own. Each field passes the properties it changes to `change` and expects the
 * changed item back as `thing`. Lists and sums of flags are passed on whole, so a form works out
 * the complete new value from the current one.
 */
import type { ReactNode } from "react";
import { alertFields, operatorFields, proxyFields, tooLong } from "../../backend/job-scheduler/mssql/agentFields.ts";
import { REACHED_BY } from "../../backend/job-scheduler/mssql/constants.ts";
import { thingPlans, type ThingPlan } from "../../backend/job-scheduler/mssql/thingPlans.ts";
import type { AgentThings } from "../../backend/job-scheduler/types/agentPropertyTypes.ts";
import type { Alert } from "../../backend/job-scheduler/types/alertTypes.ts";
import type { ListColumn } from "../pieces/ListTable.tsx";
import type { ThingPart } from "./agentStore.ts";
import { shownMoment } from "./agentTimes.ts";
import { ChoiceField, NumberField, TextField } from "./fields.tsx";
import { countForm } from "./fieldTexts.ts";
import { weekdays } from "./scheduleWords.ts";
import { subsystemName, subsystems } from "./StepFields.tsx";

/** Choices for the fields. */
export interface ThingOffers {
    /**
     * Names rather than IDs, as an alert refers to its operators and its job by name.
     */
    operators: readonly string[];
    jobs: readonly string[];
    databases: readonly string[];
}

interface FieldsProps<Thing> {
    thing: Thing;
    /**
     * Takes only the properties that change. Lists are replaced, not merged, so a complete new
     * array has to be passed.
     */
    change: (changes: Partial<Thing>) => void;
    offers: ThingOffers;
}

export interface ThingKind<Thing> {
    /** The heading of this part of the page. */
    title: string;
    /** The word for a single item. */
    one: string;
    /** What the items are for, as a sentence. */
    purpose: string;
    /**
     * `now` is the moment against which times are worded; only the alerts use it.
     */
    columns: (now: string) => ListColumn<Thing>[];
    /**
     * One shared object, so it must be copied with the changes and never altered itself.
     */
    empty: Thing;
    plan: ThingPlan<Thing>;
    /**
     * Gives the first reason found, as a sentence for the user, or undefined if the item is
     * complete.
     */
    whyUnfinished: (thing: Thing) => string | undefined;
    Fields: (props: FieldsProps<Thing>) => ReactNode;
}

const onOrOff = (isOn: boolean): ReactNode => (isOn ? "Switched on" : <span className="muted">Switched off</span>);

/**
 * Needs no more than `enabled`, so each of the three forms can hand over its own `thing` and
 * `change`.
 */
function SwitchedOn({ thing, change }: { thing: { enabled: boolean }; change: (changes: { enabled: boolean }) => void }): ReactNode {
    return (
        <label className="check">
            <input type="checkbox" checked={thing.enabled} onChange={({ target }) => change({ enabled: target.checked })} />
            Switched on
        </label>
    );
}

interface BitsProps {
    label: string;
    value: number;
    bits: readonly (readonly [number, string])[];
    /**
     * Gets the whole new sum. A click flips one flag and keeps the others, even those without a
     * checkbox: with 6, Monday and Tuesday, a click on Tuesday gives 6 ^ 4 = 2, which is Monday.
     */
    onValue: (value: number) => void;
}

/** Checkboxes for flags that are stored as a sum. */
const Bits = ({ label, value, bits, onValue }: BitsProps): ReactNode => (
    <span className="segments" role="group" aria-label={label}>
        {bits.map(([bit, name]) => (
            <label key={bit}>
                <input type="checkbox" aria-label={name} checked={(value & bit) > 0} onChange={() => onValue(value ^ bit)} />
                {name}
            </label>
        ))}
    </span>
);

/**
 * "Mo" to "Su", with the same flags as in weekly schedules, since `pagerDays` is a sum of them
 * too.
 */
const shortDays = weekdays.map(([bit, name]) => [bit, name.slice(0, 2)] as const);

const operators: ThingKind<AgentThings["operators"]> = {
    title: "Operators",
    one: "operator",
    purpose: "Operators are the people who are notified about jobs and alerts.",
    columns: () => [
        { title: "Operator", show: ({ name }) => name },
        { title: "State", show: ({ enabled }) => onOrOff(enabled) },
        { title: "E-mail", show: ({ email }) => email },
        { title: "Pager", is: "fills", show: ({ pager }) => pager },
    ],
    empty: { name: "", enabled: true, email: "", pager: "", pagerDays: 0 },
    plan: thingPlans.operators,
    // A name of spaces counts as missing. The lengths are checked last.
    whyUnfinished: (operator) => (operator.name.trim() === "" ? "The operator has no name yet." : tooLong(operatorFields, operator)),
    // The days appear only when there is a pager address. Clearing the address hides them but
    // leaves `pagerDays` as it was, so they return with a new address.
    Fields: ({ thing, change }) => (
        <div className="in-words">
            <TextField label="Name of the operator" placeholder="Name" value={thing.name} onValue={(name) => change({ name })} />
            <span>gets e-mails at</span>
            <TextField label="E-mail address" width={28} value={thing.email} onValue={(email) => change({ email })} />
            <span>and pages at</span>
            <TextField label="Pager address" value={thing.pager} onValue={(pager) => change({ pager })} />
            {thing.pager !== "" && (
                <>
                    <span>on</span>
                    <Bits label="Days of pages" value={thing.pagerDays} bits={shortDays} onValue={(pagerDays) => change({ pagerDays })} />
                </>
            )}
            <SwitchedOn thing={thing} change={change} />
        </div>
    ),
};

/**
 * An alert doesn't store which kind it is. eventOf derives it: a condition wins over the numbers,
 * and a message number wins over a severity. Message 0 and severity 17 without a condition give
 * "severity".
 */
const events = { message: "the message", severity: "all errors of the severity", condition: "the counter" };
/** An alert on a counter whose condition is still empty has neither a message nor a severity. */
const eventOf = ({ message, severity, condition }: Alert): keyof typeof events =>
    condition !== "" || (message === 0 && severity === 0) ? "condition" : message > 0 ? "message" : "severity";
/**
 * The Record type makes the compiler demand a text for each key of `events`.
 */
const answered: Record<keyof typeof events, (alert: Alert) => string> = {
    message: ({ message }) => `Message ${message}`,
    severity: ({ severity }) => `Severity ${severity}`,
    // Only alerts on events of the operating system have no condition.
    condition: ({ condition }) => condition || "An event outside SQL Server",
};
/**
 * Bits tests these with & and flips them with ^, so an operator's `method` is the sum of the ways
 * that are ticked.
 */
const reachedBy = [
    [REACHED_BY.email, "e-mail"],
    [REACHED_BY.pager, "page"],
    [REACHED_BY.netSend, "net send"],
] as const;

/**
 * Choosing another kind of event sets message, severity and condition together, because eventOf
 * looks at all three. If an old condition stayed when the user chose a severity, the alert would
 * still count as one on a counter.
 */
function AlertFields({ thing, change, offers }: FieldsProps<Alert>): ReactNode {
    const event = eventOf(thing);
    // An operator without an entry gets 0, which leaves its checkboxes empty.
    const methodOf = (operator: string): number => thing.notifications.find((other) => other.operator === operator)?.method ?? 0;
    // Replaces the operator's entry, so there is never a second one for it. When the last way is
    // unticked, `method` is 0 and the entry is removed instead.
    const tell = (operator: string, method: number): void => {
        const others = thing.notifications.filter((other) => other.operator !== operator);
        change({ notifications: method === 0 ? others : [...others, { operator, method }] });
    };
    // Operators that the alert already notifies are added if the offers lack them; otherwise they
    // would have no checkboxes to untick. The Set drops duplicates and keeps the offered ones
    // first, so their rows don't move when they are ticked.
    const known = [...new Set([...offers.operators, ...thing.notifications.map(({ operator }) => operator)])];
    return (
        <>
            <div className="in-words">
                <TextField label="Name of the alert" placeholder="Name" value={thing.name} onValue={(name) => change({ name })} />
                <span>responds to</span>
                <ChoiceField
                    label="What it responds to"
                    value={event}
                    choices={Object.entries(events) as [keyof typeof events, string][]}
                    onValue={(next) =>
                        change(
                            {
                                message: { message: 50_000, severity: 0, condition: "" },
                                severity: { message: 0, severity: 17, condition: "" },
                                condition: { message: 0, severity: 0, condition: "SQLServer:Databases|Percent Log Used|master|>|90" },
                            }[next],
                        )
                    }
                />
                {event === "message" && (
                    <NumberField
                        label="Message"
                        value={thing.message}
                        form={countForm(1)}
                        width={6}
                        onValue={(message) => change({ message })}
                    />
                )}
                {event === "severity" && (
                    <NumberField
                        label="Severity"
                        value={thing.severity}
                        form={countForm(1, 25)}
                        width={2}
                        onValue={(severity) => change({ severity })}
                    />
                )}
                {event === "condition" ? (
                    <TextField label="Condition" width={44} value={thing.condition} onValue={(condition) => change({ condition })} />
                ) : (
                    <>
                        <span>in</span>
                        <TextField
                            label="Database"
                            width={14}
                            placeholder="all databases"
                            value={thing.database}
                            offers={offers.databases}
                            onValue={(database) => change({ database })}
                        />
                        <span>with</span>
                        <TextField
                            label="Text of the message"
                            width={14}
                            placeholder="any text"
                            value={thing.keyword}
                            onValue={(keyword) => change({ keyword })}
                        />
                    </>
                )}
                <SwitchedOn thing={thing} change={change} />
            </div>
            <div className="in-words">
                <span>It starts</span>
                <ChoiceField
                    label="Job"
                    value={thing.job}
                    choices={[["", "no job"], ...offers.jobs.map((name): [string, string] => [name, name])]}
                    onValue={(job) => change({ job })}
                />
                <span>and waits</span>
                <NumberField label="Pause" value={thing.delay} form={countForm(0)} width={5} onValue={(delay) => change({ delay })} />
                <span>seconds before it responds again.</span>
            </div>
            {known.map((operator) => (
                <div key={operator} className="in-words">
                    <span>{operator} is notified by</span>
                    <Bits
                        label={`${operator} is notified by`}
                        value={methodOf(operator)}
                        bits={reachedBy}
                        onValue={(method) => tell(operator, method)}
                    />
                </div>
            ))}
        </>
    );
}

const alerts: ThingKind<Alert> = {
    title: "Alerts",
    one: "alert",
    purpose: "An alert starts a job or notifies someone when the server reports an error.",
    // An alert without a last time gives false in that column, which React renders as nothing.
    columns: (now) => [
        { title: "Alert", show: ({ name }) => name },
        { title: "State", show: ({ enabled }) => onOrOff(enabled) },
        { title: "Responds to", show: (alert) => answered[eventOf(alert)](alert) },
        { title: "Last time", isRare: true, show: ({ last }) => last !== undefined && shownMoment(last, now) },
        { title: "Times", is: "number", isRare: true, show: ({ count }) => count },
        {
            title: "Starts and notifies",
            is: "fills",
            // The filter drops the empty name of an alert that starts no job, which would
            // otherwise leave a comma at the beginning.
            show: ({ job, notifications }) => [job, ...notifications.map(({ operator }) => operator)].filter(Boolean).join(", "),
        },
    ],
    empty: {
        name: "",
        enabled: true,
        message: 0,
        severity: 17,
        condition: "",
        database: "",
        keyword: "",
        delay: 60,
        job: "",
        notifications: [],
        count: 0,
    },
    plan: thingPlans.alerts,
    // The kind is tested before the condition, since alerts on a message or a severity have an
    // empty one by design. With both numbers 0 and no condition, eventOf gives "condition", and
    // the missing counter is reported.
    whyUnfinished: (alert) =>
        alert.name.trim() === ""
            ? "The alert has no name yet."
            : eventOf(alert) === "condition" && alert.condition.trim() === ""
              ? "The alert has no counter yet."
              : tooLong(alertFields, alert),
    Fields: AlertFields,
};

const proxies: ThingKind<AgentThings["proxies"]> = {
    title: "Proxies",
    one: "proxy",
    purpose: "A proxy lets steps run under a different account from the Agent's.",
    // In the column "For", `subsystems` is the proxy's own list of IDs and hides the imported one.
    columns: () => [
        { title: "Proxy", show: ({ name }) => name },
        { title: "State", show: ({ enabled }) => onOrOff(enabled) },
        { title: "Runs as", show: ({ credential }) => credential },
        { title: "For", show: ({ subsystems }) => subsystems.map(subsystemName).join(", ") },
        { title: "In jobs of", is: "fills", show: ({ logins }) => logins.join(", ") },
    ],
    empty: { id: 0, name: "", enabled: true, credential: "", description: "", subsystems: [], logins: [] },
    plan: thingPlans.proxies,
    // Only tells whether a credential was entered, not whether the server has it.
    whyUnfinished: (proxy) =>
        proxy.name.trim() === ""
            ? "The proxy has no name yet."
            : proxy.credential.trim() === ""
              ? "The proxy has no credential yet. Credentials are stored on the server; CREATE CREDENTIAL creates one."
              : tooLong(proxyFields, proxy),
    // One empty field follows the logins. Text in it is added at the end, and clearing a field
    // removes its login: with "anna" and "ben", clearing the first leaves "ben". The position
    // serves as the key, so a field remains the same element while its text changes.
    Fields: ({ thing, change }) => {
        // Steps in T-SQL don't run under a proxy, so that kind isn't offered. Kinds that the proxy
        // already has are added, so that one missing from the imported list can still be seen and
        // unticked.
        const known = [...new Set([...subsystems.map(([id]) => id as string).filter((id) => id !== "TSQL"), ...thing.subsystems])];
        return (
            <>
                <div className="in-words">
                    <TextField label="Name of the proxy" placeholder="Name" value={thing.name} onValue={(name) => change({ name })} />
                    <span>runs steps with the credential</span>
                    <TextField label="Credential" value={thing.credential} onValue={(credential) => change({ credential })} />
                    <SwitchedOn thing={thing} change={change} />
                </div>
                <div className="in-words">
                    <span>It can run steps of these kinds:</span>
                    {known.map((id) => (
                        <label key={id} className="check">
                            <input
                                type="checkbox"
                                checked={thing.subsystems.includes(id)}
                                onChange={({ target }) =>
                                    change({
                                        subsystems: target.checked
                                            ? [...thing.subsystems, id]
                                            : thing.subsystems.filter((other) => other !== id),
                                    })
                                }
                            />
                            {subsystemName(id)}
                        </label>
                    ))}
                </div>
                <div className="in-words">
                    <span>in jobs that belong to</span>
                    {[...thing.logins, ""].map((login, at) => (
                        <TextField
                            key={at}
                            label={`Login ${at + 1}`}
                            width={14}
                            placeholder={at === 0 ? "administrators only" : "one more login"}
                            value={login}
                            onValue={(name) => change({ logins: thing.logins.toSpliced(at, 1, ...(name === "" ? [] : [name])) })}
                        />
                    ))}
                </div>
            </>
        );
    },
};

/**
 * The mapped type ties each part to its own type of item, and the compiler reports a part that has
 * no entry here.
 */
export const thingKinds: { [Part in ThingPart]: ThingKind<AgentThings[Part]> } = { alerts, operators, proxies };
