// The latest list of disks of each subscription.
import { create } from "zustand";
import type { Disk, Subscription } from "../../backend/azure-disks/diskPort.ts";
import { DISK_CHANNELS, type DiskPlaces, type DiskRequests } from "../../backend/azure-disks/requests.ts";
import { wasCancelled } from "../../desktop/cancelled.ts";
import { backend } from "../backend/index.ts";

export const diskRequests = backend.client<DiskRequests>(DISK_CHANNELS);

/** The disks that a sign-in can see in a subscription. Without a subscription, the first visible one is used. */
export interface DiskPlace {
    signIn: string;
    subscription?: string;
}

interface Reading {
    disks?: readonly Disk[];
    places?: DiskPlaces;
    /** When the list was read, in milliseconds since 1970. */
    at?: number;
    isComing?: boolean;
    failure?: string;
}

interface Known {
    /** By sign-in. */
    subscriptions: ReadonlyMap<string, readonly Subscription[]>;
    /** By sign-in and subscription. */
    readings: ReadonlyMap<string, Reading>;
}

const useKnown = create<Known>(() => ({ subscriptions: new Map(), readings: new Map() }));
const running = new Map<string, { cancel(): void }>();
const unread: Reading = {};
const keyOf = (signIn: string, subscription = ""): string => `${signIn} ${subscription}`;

const pick = ({ subscriptions }: Known, { signIn, subscription }: DiskPlace): Subscription | undefined => {
    const known = subscriptions.get(signIn);
    return known?.find(({ id }) => id === subscription) ?? known?.[0];
};

export const useSubscriptions = (signIn: string): readonly Subscription[] | undefined =>
    useKnown(({ subscriptions }) => subscriptions.get(signIn));
export const useSubscription = (place: DiskPlace): Subscription | undefined => useKnown((known) => pick(known, place));
export const subscriptionOf = (place: DiskPlace): Subscription | undefined => pick(useKnown.getState(), place);

const readingIn = (known: Known, place: DiskPlace): Reading => known.readings.get(keyOf(place.signIn, pick(known, place)?.id)) ?? unread;
export const useDisks = (place: DiskPlace): Reading => useKnown((known) => readingIn(known, place));
export const disksOf = (place: DiskPlace): Reading => readingIn(useKnown.getState(), place);

/** The region's display name, such as "West Europe", once it is known. */
export const regionName = (place: DiskPlace, name: string): string =>
    disksOf(place).places?.regions.find((region) => region.name === name)?.title ?? name;

/** Resources write the name of their group in varying case. Returns the name as the group itself has it. */
export const groupNamed = (place: DiskPlace, name = ""): string | undefined =>
    disksOf(place).places?.groups.find((group) => group.toLowerCase() === name.toLowerCase());

function put(key: string, changed: Reading): void {
    useKnown.setState(({ readings }) => ({ readings: new Map(readings).set(key, { ...readings.get(key), ...changed }) }));
}

const byName = ({ ref: one }: Disk, { ref: other }: Disk): number => one.name.localeCompare(other.name, "en", { numeric: true });

/** Reads the list again. The previous list stays visible until the new one is complete. */
export async function readDisks(place: DiskPlace): Promise<void> {
    const { signIn } = place;
    let key = keyOf(signIn, subscriptionOf(place)?.id);
    running.get(signIn)?.cancel();
    let step: { cancel(): void } | undefined;
    const follow = <Call extends { cancel(): void }>(call: Call): Call => {
        step = call;
        running.set(signIn, call);
        return call;
    };
    put(key, { isComing: true, failure: undefined });
    try {
        const subscriptions = await follow(diskRequests.subscriptions(signIn));
        useKnown.setState((known) => ({ subscriptions: new Map(known.subscriptions).set(signIn, subscriptions) }));
        put(key, { isComing: false });
        const id = subscriptionOf(place)?.id;
        key = keyOf(signIn, id);
        put(key, { isComing: true, failure: undefined });
        if (id === undefined) {
            throw new Error("This sign-in can't see any subscriptions. Ask your Azure administrator for a role in one, such as Reader.");
        }
        const isFirst = disksOf(place).disks === undefined;
        const disks: Disk[] = [];
        const listing = diskRequests.list(signIn, id).onPart((page) => {
            disks.push(...page);
            if (isFirst && step === listing) {
                put(key, { disks: disks.toSorted(byName) });
            }
        });
        await follow(listing);
        put(key, { disks: disks.toSorted(byName), at: Date.now() });
        // Regions and groups may have been added in Azure since.
        put(key, { places: await follow(diskRequests.places(signIn, id)), isComing: false });
    } catch (error) {
        if (!wasCancelled(error)) {
            put(key, { isComing: false, failure: (error as Error).message });
        } else if (running.get(signIn) === step) {
            put(key, { isComing: false, failure: "Reading the disks was cancelled." });
        }
    }
}

/** Cancels reading the list. */
export function stopReadingDisks({ signIn }: DiskPlace): void {
    running.get(signIn)?.cancel();
}
