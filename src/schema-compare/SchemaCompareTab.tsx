/*
 * Puts together the page that compares two databases: the bar with the choices, the progress, the
 * messages, the list of objects with their texts and script, and a line with the totals. What it
 * shows follows from the tab's comparison in the store, which is absent at first, then has a phase
 * and, once there is a result, the found objects. The parts below get that comparison as a
 * property. Names for the two sides are worked out here once and passed down, so that the
 * headings, texts and script call them the same.
 */
import { useEffect, type ReactNode } from "react";
import { startDatabase } from "../../backend/connections/savedConnection.ts";
import { formatCompareTimings } from "../../backend/schema-compare/compareTimings.ts";
import type { CompareProgress } from "../../backend/schema-compare/compareTypes.ts";
import { useComparePinCapture } from "../compare-pins/useComparePinCapture.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { Split } from "../pieces/Split.tsx";
import { counted, shownDuration } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { ObjectList } from "./ObjectList.tsx";
import { ObjectTexts } from "./ObjectTexts.tsx";
import { loadSnapshots, snapshotName, useSnapshots } from "./snapshotStore.ts";
import { StructureBar } from "./StructureBar.tsx";
import { StructureScript } from "./StructureScript.tsx";
import type { StructureState } from "./structureState.ts";
import { canBeTaken, useStructureTab, type StructureComparison } from "./structureStore.ts";
import "./structure.css";

/** What distinguishes the two sides: their connections, or their databases if the connection is the same. */
function useNames({ target, source }: StructureState): { target: string; source: string } {
    // Both hooks are called whatever the source is, because React needs the same hooks in the same
    // order at each rendering. For a saved structure the second one just gets undefined.
    const own = useConnection(target?.connection);
    const other = useConnection(source && "connection" in source ? source.connection : undefined);
    const { snapshots } = useSnapshots();
    // A saved structure has no connection, so the target goes by its connection's name and the
    // source by that of the snapshot. The fallback also covers the time until the snapshots have
    // loaded.
    if (source && "snapshot" in source) {
        const snapshot = snapshots.find(({ id }) => id === source.snapshot);
        return { target: own?.name ?? "the first", source: snapshot ? snapshotName(snapshot) : "the saved one" };
    }
    // Two missing connections would be equal as well, so the first one has to exist. With
    // databases "shop" and "test" on the same connection, the names are "shop" and "test"; on two
    // connections, they are the names of the connections. If no database is known, the
    // connection's name is used here, too.
    const isSame = own !== undefined && own === other;
    return {
        target: (isSame ? (target?.database ?? startDatabase(own)) : undefined) ?? own?.name ?? "the first",
        source: (isSame ? (source?.database ?? startDatabase(other)) : undefined) ?? other?.name ?? "the second",
    };
}

/**
 * An undefined part means that no progress has been reported for that side yet, which is shown as
 * connecting.
 */
const reads = (part: CompareProgress["part"] | "done" | undefined): string =>
    part === undefined ? "connecting" : part === "done" ? "read" : `reading ${part}`;

/**
 * The totals appear with the result, and the time only once the duration is known, so the line can
 * be empty at first.
 */
function Status({ comparison }: { comparison: StructureComparison }): ReactNode {
    const { found, began, ms } = comparison;
    // Counts what can be ticked. An object that can neither be ticked nor is equal appears in
    // neither number.
    const differing = found?.objects.filter(canBeTaken).length ?? 0;
    const equal = found?.objects.filter(({ state }) => state === "equal").length ?? 0;
    // The empty defaults let both sides be formatted even if there is no result or it has no
    // timings.
    const { target = {}, source = {} } = found?.timings ?? {};
    // A side without a text for its times is dropped by the empty array. If both are, the whole
    // part is left out.
    const read = [
        ["here", formatCompareTimings(target)],
        ["there", formatCompareTimings(source)],
    ].flatMap(([where, times]) => (times ? `${where}: ${times}` : []));
    return (
        <footer className="script-status">
            {found && (
                <span>
                    {counted(differing, "object")} {differing === 1 ? "differs" : "differ"}, {equal.toLocaleString("en")}{" "}
                    {equal === 1 ? "is" : "are"} equal
                </span>
            )}
            {read.length > 0 && (
                <span className="structure-times" data-rare data-hint={read.join("; ")}>
                    Read {read.join("; ")}
                </span>
            )}
            {ms !== undefined && (
                <span className="status-position">
                    Compared at {new Date(began).toLocaleTimeString("en-GB", { hour: "2-digit", minute: "2-digit" })} in {shownDuration(ms)}
                </span>
            )}
        </footer>
    );
}

/** Compares the structures of two databases, and makes one like the other. */
export default function SchemaCompareTab(props: TabProps<StructureState>): ReactNode {
    const { id, state } = props;
    useComparePinCapture(id);
    // An effect may only return a cleanup function, so void discards the promise.
    useEffect(() => void loadSnapshots(), []);
    const { comparison } = useStructureTab(id);
    // A comparison keeps the choices it was made with. The names come from these, so a result
    // isn't labelled with sides that were chosen afterwards. Before the first comparison, the
    // current choices are used.
    const of = comparison?.of ?? state;
    const names = useNames(of);
    const target = useConnection(of.target?.connection);
    // With the same connection on both sides, the names are those of the databases, so equal names
    // mean that a database is compared with itself. A saved structure never counts as the same.
    const isItself = of.source && "connection" in of.source && of.source.connection === target?.id && names.source === names.target;
    // Needs a result in which no object has another state than equal; one without any objects
    // passes, too. A single object that couldn't be read is enough to make this false. If it is
    // true, the script panel is left out, as there is nothing to change.
    const isEqual = comparison?.found !== undefined && !comparison.found.objects.some(({ state: how }) => how !== "equal");
    // The result is only shown while the target's connection still exists, because the texts need
    // its engine and the script needs the connection itself.
    return (
        <div className="structure-page">
            <StructureBar {...props} />
            {!comparison && (
                <div className="nothing" data-region="content">
                    <p>
                        {state.target && state.source
                            ? "Compare to see what differs, and to get a script that makes both alike."
                            : "Choose the database that may be changed, and the one it should match."}
                    </p>
                </div>
            )}
            {comparison?.failure !== undefined && (
                <p className="warning failed structure-failure" role="alert">
                    <Icon name="failed" />
                    <span className="selectable">{comparison.failure}</span>
                </p>
            )}
            {comparison?.found?.remarks.map((remark) => (
                <p key={remark} className="warning">
                    <Icon name="warning" />
                    <span>{remark}</span>
                </p>
            ))}
            {comparison?.phase === "comparing" && (
                <div className="nothing opening structure-reading" role="status" data-region="content">
                    <p>
                        <Ring /> {names.target}: {reads(comparison.progress.target)}
                    </p>
                    <p>
                        <Ring /> {names.source}: {reads(comparison.progress.source)}
                    </p>
                </div>
            )}
            {isEqual && (
                <p className="sentence">
                    {isItself ? "Both sides are the same database. Choose another one to compare it with." : "The structures are equal."}
                </p>
            )}
            {comparison?.found && target && (
                <div className="structure-found" data-region="content">
                    <Split name="structure-objects" direction="row" sized="first" size={286} label="Size of the list of objects">
                        <ObjectList tab={id} comparison={comparison} names={names} />
                        <Split name="structure-script" direction="column" sized="last" size={225} label="Size of the script">
                            <ObjectTexts tab={id} engine={target.engine} comparison={comparison} name={names.target} />
                            {!isEqual && <StructureScript tab={id} comparison={comparison} target={target} name={names.target} />}
                        </Split>
                    </Split>
                </div>
            )}
            {comparison && <Status comparison={comparison} />}
        </div>
    );
}
