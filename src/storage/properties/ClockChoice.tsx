/*
 * Offers the user's own zone and UTC as radio buttons and passes the choice to its parent, which
 * holds it.
 */
import { useId, type ReactNode } from "react";
import { ownZone, type Clock } from "./typedMoments.ts";

const names: Record<Clock, string> = { own: ownZone, utc: "UTC" };

/** Lets the user choose the time zone of the fields next to it. */
export function ClockChoice({ clock, choose }: { clock: Clock; choose: (clock: Clock) => void }): ReactNode {
    const group = useId();
    // Where the own zone is UTC, only the `utc` button remains. It counts as checked even while
    // `clock` is still `own`.
    return (
        <div className="segments" role="radiogroup" aria-label="Clock">
            {(Object.keys(names) as Clock[])
                .filter((one) => one === "utc" || ownZone !== "UTC")
                .map((one) => (
                    <label key={one}>
                        <input type="radio" name={group} checked={clock === one || ownZone === "UTC"} onChange={() => choose(one)} />
                        {names[one]}
                    </label>
                ))}
        </div>
    );
}
