/*
 * Shows a plan that arrived as a result of a run. Once the result is complete, its first row is
 * fetched from the session, read as a plan, and kept both raw and read: the reading gives the
 * sentence, and the raw form is handed over when the full plan is opened.
 */
import { useEffect, useState, type ReactNode } from "react";
import { Icon } from "../pieces/Icon.tsx";
import { tell } from "../pieces/toasts.tsx";
import type { ResultEntry } from "../results/resultModels.ts";
import { sessionOf, sessionRequests } from "../sessions/sessionStore.ts";
import { finding } from "./findings.ts";
import type { PlanReading, WrittenPlan } from "./planDocument.ts";
import { openPlans } from "./planStore.ts";
import { readBeside } from "./readBeside.ts";

interface Props {
    entry: ResultEntry;
    /**
     * The id of the session, and of the script that the plan is linked to.
     */
    owner: string;
    name: string;
    line: number | undefined;
    /** The link to the statement. */
    children: ReactNode;
}

/** The plan of a statement in the log of its run: its main finding, and a link to the full plan. */
export function PlanEntry({ entry: { id, state, rows, columns }, owner, name, line, children }: Props): ReactNode {
    const [read, setRead] = useState<{ written: WrittenPlan; reading: PlanReading }>();
    // A result without rows has no plan to fetch.
    const isThere = state !== "arriving" && rows > 0;
    useEffect(() => {
        let isGone = false;
        const load = async (): Promise<void> => {
            // The first column holds the plan, and a second one, if there is any, the statement's
            // text.
            const [raw, sql] = await Promise.all(columns.map((_, column) => sessionRequests.value(id, 0, column)));
            const written = { raw: String(raw), ...(typeof sql === "string" && { sql }) };
            const reading = await readBeside([written]);
            // The entry may have been removed or got another result while this was waiting. An old
            // reading mustn't replace a newer one.
            if (!isGone) {
                setRead({ written, reading });
            }
        };
        if (isThere) {
            load().catch((error: Error) => tell(`The plan could not be read: ${error.message}`, { failed: true }));
        }
        return () => {
            isGone = true;
        };
    }, [id, isThere, columns]);
    const open = (): void => {
        const { run } = sessionOf(owner).state;
        // The start of the run is part of the key, so that an entry with the same id in a later
        // run counts as another result.
        const result = `${id} of ${run?.started}`;
        openPlans(
            [read!.written],
            { source: name, origin: "real", connection: run?.connection, script: owner, result, line, at: run?.started },
            (other) => other.script === owner && other.result === result,
        );
    };
    // Until this is there, no sentence is shown and the link is disabled.
    const reading = read?.reading;
    return (
        <div className="message plan-entry">
            {children}
            <Icon name="plan" />
            <div>{reading && ("refusal" in reading ? reading.refusal : finding(reading.statements[0]!).sentence)}</div>
            <button type="button" className="link" disabled={!read} onClick={open}>
                Show the plan
            </button>
        </div>
    );
}
