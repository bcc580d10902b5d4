/*
 * Says who holds the lease of a file, container or share, and offers the actions that fit. Two
 * sources are combined: the lease held from here, and the state that was last read from the
 * service. The held lease takes precedence, and only without one does the service's state count as
 * somebody else's. Each action gets `read`, so that the state can be fetched again afterwards.
 */
import { useState, type ReactNode } from "react";
import type { LeasableItem, LeaseState } from "../../../backend/azure-storage/leases/leasePort.ts";
import type { ShownLease } from "../../../backend/azure-storage/leases/requests.ts";
import { Icon } from "../../pieces/Icon.tsx";
import { MenuButton } from "../../pieces/menus.tsx";
import { shownClock } from "../../pieces/shownTimes.ts";
import { dayInWords } from "../moments.ts";
import { leasedName, useHeldLease } from "./heldLeases.ts";
import { breakLease, releaseLease, renewLease, takeLease } from "./leaseActions.ts";

interface Props {
    item: LeasableItem;
    /** The lease's state in the service. Undefined if there is no lease. */
    state: LeaseState | undefined;
    /** Reads the state again. */
    read: () => void;
}

/**
 * A failed renewal is reported before anything else. Without one, the text depends on whether the
 * lease lasts by itself or has to be renewed.
 */
function sinceText({ since = 0, isEndless, problem }: ShownLease): string {
    // Compares calendar days in local time, not a span of 24 hours. A lease taken at 23:50 is
    // shown with its day at 0:10, though only 20 minutes have passed.
    const isToday = new Date(since).toDateString() === new Date().toDateString();
    const from = isToday ? shownClock(since) : `${dayInWords(since)}, ${shownClock(since)}`;
    if (problem !== undefined) {
        return `Since ${from}. It couldn't be renewed just now, but Pelquin keeps trying: ${problem}`;
    }
    return isEndless
        ? `Since ${from}. It lasts until you release it, even while Pelquin isn't running.`
        : `Since ${from}. Pelquin renews it until you release it.`;
}

/**
 * Offers one or two durations instead of taking the lease right away, since they differ in what
 * happens when the program is closed.
 */
function TakeButton({ item, read, children }: Omit<Props, "state"> & { children: string }): ReactNode {
    // Files in shares only have leases without an end.
    const endsByItself = item.holder.kind === "container" || item.path === "";
    return (
        <MenuButton
            entries={() => [
                endsByItself && {
                    label: "Until I release it, while Pelquin runs",
                    // The second argument says whether the lease has no end. False stands for the
                    // one that lasts only as long as it is renewed.
                    run: () => void takeLease(item, false, read),
                },
                { label: "Until I release it, even while Pelquin is closed", run: () => void takeLease(item, true, read) },
            ]}
        >
            <button type="button" className="plain-button">
                {children}
                <Icon name="choose" />
            </button>
        </MenuButton>
    );
}

/** Shows who holds the lease and what it prevents, with a button that ends it. */
export function LeaseSentence({ item, state, read }: Props): ReactNode {
    const { isKnown, lease } = useHeldLease(item);
    /** The state that was read while Pelquin held the lease. After its release, this isn't somebody else's. */
    const [own, setOwn] = useState<LeaseState>();
    // Remembers during rendering which state belongs to the lease held here. Say state A was read
    // while holding it: after the release, A is still passed in until the next read, but as it
    // equals `own`, the sentence says that nobody holds the lease. A newly read state is another
    // object and counts as somebody else's. The comparison also stops the rendering from repeating
    // endlessly. A lost lease is left out, as a state read after the loss may belong to another
    // holder.
    if (lease && !lease.isLost && own !== state) {
        setOwn(state);
    }
    const name = leasedName(item);
    const stops = item.path === "" ? "delete" : "change";
    // Has to come before the check for a held lease: a lost one is still an object and would be
    // shown as held. Giving it up goes through releaseLease as well.
    if (lease?.isLost) {
        return (
            <>
                You have lost the lease of {name}.
                <TakeButton item={item} read={read}>
                    Take it again
                </TakeButton>
                <button type="button" className="plain-button" onClick={() => void releaseLease(item, read)}>
                    Give it up
                </button>
                <small className="muted">{lease.problem}</small>
            </>
        );
    }
    // Renewing by hand is only offered after a renewal has failed, which is when `problem` is set.
    if (lease) {
        return (
            <>
                You hold the lease of {name}: nobody else can {stops} it.
                <button type="button" className="plain-button" onClick={() => void releaseLease(item, read)}>
                    Release it
                </button>
                {lease.problem !== undefined && (
                    <button type="button" className="plain-button" onClick={() => void renewLease(item, read)}>
                        Renew it now
                    </button>
                )}
                <small className="muted">{sinceText(lease)}</small>
            </>
        );
    }
    // Reached only if no lease is held from here. The state left over from an own lease is skipped
    // by the comparison with `own`.
    if (state && state !== own) {
        // While a lease is breaking, its holder keeps it for the remaining time, so the item isn't
        // free yet.
        const isBreaking = state.state === "breaking";
        return (
            <>
                {isBreaking
                    ? `The lease of ${name} ends within a minute.`
                    : `Somebody else holds the lease of ${name}: only they can ${stops} it.`}
                <button type="button" className="plain-button" disabled={!isKnown} onClick={() => void breakLease(item, read)}>
                    Break it…
                </button>
                <small className="muted">
                    {isBreaking
                        ? "Somebody is breaking it, and its holder can finish until then."
                        : `The service doesn't say who. ${state.isEndless ? "It lasts until it is released or broken." : "It ends within a minute unless they renew it."}`}
                </small>
            </>
        );
    }
    // Also shown right after a release, while the state from the own lease is still the last one
    // read.
    return (
        <>
            Nobody holds the lease of {name}.
            <TakeButton item={item} read={read}>
                Take it
            </TakeButton>
            <small className="muted">Anyone with access can {stops} it. If you take the lease, only you can.</small>
        </>
    );
}
