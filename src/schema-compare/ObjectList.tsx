/*
 * Shows the compared objects as a scrolling list, grouped by state, with ticks on those that can
 * be changed. The search text, the hidden kinds and the folded groups live in the tab's store,
 * while the objects, the ticks and the selected key come in with the comparison. From these a flat
 * array of rows is built, in which headings and objects are equally high, so a row's place gives
 * its position in pixels. Drawing, scrolling and the keyboard rest on that array. Ticks, clicks
 * and keys go to the store, and the list is drawn again from what comes back.
 */
import { useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import type { ComparedObject, ObjectState } from "../../backend/schema-compare/compareTypes.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../pieces/menus.tsx";
import { canBeTaken, putStructureTab, showObject, takeObjects, useStructureTab, type StructureComparison } from "./structureStore.ts";

/** In pixels. */
const rowHeight = 24;
/** Rows that are rendered outside the visible area. */
const more = 12;

/**
 * The order of the entries is also the order of the groups in the list, since the states are read
 * from these keys. An empty sign, as for equal objects, means that no mark is rendered at all.
 */
const signs: Record<ObjectState, { sign: string; look?: string; says: string }> = {
    different: { sign: "~", says: "differs" },
    missing: { sign: "+", look: "new", says: "would be made" },
    extra: { sign: "−", look: "deleted", says: "would be dropped" },
    unseen: { sign: "?", says: "can't be compared" },
    equal: { sign: "", says: "equal" },
};
/**
 * Object.keys returns such keys in the order in which they were written, so different comes first
 * and equal last. It is typed as string[], hence the cast.
 */
const states = Object.keys(signs) as ObjectState[];

/**
 * Without a schema there is no leading dot: "dbo" and "Orders" give "dbo.Orders", but "" and
 * "Orders" give "Orders". The search looks through this text as well, so "dbo.ord" finds the first
 * one.
 */
export const objectName = ({ schema, name }: Pick<ComparedObject, "schema" | "name">): string =>
    schema === "" ? name : `${schema}.${name}`;

/**
 * Either the heading of a group or one object. The two are told apart by which property the row
 * itself has; an object's own state is one level deeper and doesn't interfere.
 */
type Row = { state: ObjectState; objects: ComparedObject[] } | { object: ComparedObject };

/**
 * The target is the side that would be changed, the source the one it should match. So a missing
 * object is one that only the source has.
 */
interface Names {
    target: string;
    source: string;
}

const headings: Record<ObjectState, (names: Names) => string> = {
    different: () => "Different",
    missing: ({ source }) => `Only in ${source}`,
    extra: ({ target }) => `Only in ${target}`,
    unseen: () => "Your login may not read",
    equal: () => "Equal",
};

/** All objects, different ones first. The ones to change are ticked. */
export function ObjectList({ tab, comparison, names }: { tab: string; comparison: StructureComparison; names: Names }): ReactNode {
    const { search, hidden, folded } = useStructureTab(tab);
    const { found, taken, shown, phase } = comparison;
    const box = useRef<HTMLDivElement>(null);
    // The height of 600 is only an assumption for the first rendering, until the element has been
    // measured.
    const [{ top, height }, setView] = useState({ top: 0, height: 600 });
    useLayoutEffect(() => {
        const element = box.current!;
        // An observer also reports once when it starts, which replaces the assumed height. A
        // height of 0, as an element has while it isn't displayed, is ignored, so the last real
        // size is kept.
        const observer = new ResizeObserver(
            () => element.clientHeight > 0 && setView({ top: element.scrollTop, height: element.clientHeight }),
        );
        observer.observe(element);
        return () => observer.disconnect();
    }, []);

    const objects = found?.objects;
    // The result is memoized because scrolling renders the component again and again, while the
    // rows depend only on these four values. The sets are compared by identity, so they must be
    // replaced, not modified, for the list to follow.
    const rows = useMemo((): Row[] => {
        const wanted = search.trim().toLowerCase();
        const fitting = (objects ?? []).filter(
            (object) => !hidden.has(object.kind) && (wanted === "" || objectName(object).toLowerCase().includes(wanted)),
        );
        // Each state yields its heading followed by its objects, or nothing if no object fits.
        // With 2 different and 3 equal objects, and the equal ones folded, there are 4 rows: a
        // heading, 2 objects and a heading.
        return states.flatMap((state): Row[] => {
            const group = fitting.filter((object) => object.state === state);
            // A search looks into folded groups, too; otherwise its matches could stay out of
            // sight. The fold itself is kept and applies again once the search is empty.
            const isFolded = folded.has(state) && wanted === "";
            return group.length === 0 ? [] : [{ state, objects: group }, ...(isFolded ? [] : group.map((object) => ({ object })))];
        });
    }, [objects, search, hidden, folded]);
    // Taken from all objects and not from the fitting ones, so a hidden kind stays in the menu and
    // can be shown again.
    const kinds = useMemo(() => [...new Set((objects ?? []).map(({ kind }) => kind))].toSorted(), [objects]);

    const isBusy = phase !== "compared";
    // The delete call returns false if the state wasn't in the set, and only then is it added,
    // which makes this a toggle. It works on a copy, since the rows are only rebuilt for a new
    // set.
    const fold = (state: ObjectState): void => {
        const next = new Set(folded);
        if (!next.delete(state)) {
            next.add(state);
        }
        putStructureTab(tab, { folded: next });
    };
    // The store keeps the kinds that are hidden, not those that are shown. A kind that first
    // appears in a later comparison is therefore visible, and an empty set means all of them.
    const kindEntries = (): MenuEntries => [
        "Kinds in the list",
        ...kinds.map((kind) => ({
            label: kind,
            isChosen: !hidden.has(kind),
            run() {
                const next = new Set(hidden);
                if (!next.delete(kind)) {
                    next.add(kind);
                }
                putStructureTab(tab, { hidden: next });
            },
        })),
        null,
        { label: "All kinds", run: () => putStructureTab(tab, { hidden: new Set() }) },
    ];

    function onKeyDown(event: KeyboardEvent): void {
        // This is -1 if nothing is selected, or if the selected object is folded away or filtered
        // out.
        const at = rows.findIndex((row) => "object" in row && row.object.key === shown);
        // Steps count objects, not rows. Home and End step by the number of all rows, which is at
        // least the number of objects, so the clamping below brings them to the first or last one.
        const steps: Partial<Record<string, number>> = {
            ArrowDown: 1,
            ArrowUp: -1,
            PageDown: 15,
            PageUp: -15,
            Home: -rows.length,
            End: rows.length,
        };
        const step = steps[event.key];
        // Leaves before preventDefault, so that combinations with these keys keep their usual
        // effect.
        if (event.ctrlKey || event.altKey || event.metaKey) {
            return;
        }
        // The space bar toggles the tick of the selected object. Its default is prevented even if
        // the object can't be ticked, as the list would scroll otherwise.
        if (event.key === " " && at >= 0) {
            event.preventDefault();
            const { object } = rows[at] as { object: ComparedObject };
            if (canBeTaken(object) && !isBusy) {
                takeObjects(tab, [object.key], !taken.has(object.key));
            }
        } else if (step !== undefined) {
            event.preventDefault();
            // The places of the object rows, without the headings, so that the selection skips
            // these. For a heading, 2 objects, a heading and 1 object this is [1, 2, 4], and a
            // step down from row 2 leads to row 4.
            const places = rows.flatMap((row, place) => ("object" in row ? place : []));
            const now = places.indexOf(at);
            // With no selected row, now is -1 and the down arrow leads to the first object. With
            // no object rows at all, index 0 holds undefined, and nothing happens.
            const next = places[Math.max(0, Math.min(places.length - 1, now + step))];
            if (next !== undefined) {
                showObject(tab, (rows[next] as { object: ComparedObject }).object.key);
                // Scrolls only as far as needed. In a box 600 high and scrolled to 0, row 30 ends
                // at 744, so it scrolls to 144. Scrolled to 480, row 10 begins at 240, so it
                // scrolls to 240. The scroll event then updates the view, which renders the row.
                const element = box.current!;
                // The row itself may not be rendered yet.
                element.scrollTop = Math.max((next + 1) * rowHeight - element.clientHeight, Math.min(element.scrollTop, next * rowHeight));
            }
        }
    }

    // Only rows near the visible part are rendered. Scrolled to 2400 with a height of 600, rows
    // 100 to 124 are visible, and rows 88 to 136 are rendered. The inner element has the height of
    // all rows, so the scrollbar stays right.
    const from = Math.max(0, Math.floor(top / rowHeight) - more);
    const to = Math.min(rows.length, Math.ceil((top + height) / rowHeight) + more);
    return (
        <section className="structure-objects" aria-label="Objects">
            <div className="structure-search">
                <label className="search">
                    <Icon name="search" />
                    <input
                        type="search"
                        placeholder="Find an object"
                        aria-label="Find an object"
                        value={search}
                        onChange={({ target }) => putStructureTab(tab, { search: target.value })}
                    />
                </label>
                <MenuButton entries={kindEntries}>
                    <IconButton icon="filter" label="Choose the kinds in the list" pressed={hidden.size > 0} />
                </MenuButton>
            </div>
            <div
                className="structure-list"
                ref={box}
                role="grid"
                aria-label="Compared objects"
                aria-activedescendant={shown === undefined ? undefined : `object-${tab}-${shown}`}
                tabIndex={0}
                data-focus
                onKeyDown={onKeyDown}
                onScroll={({ currentTarget }) => setView({ top: currentTarget.scrollTop, height: currentTarget.clientHeight })}
            >
                <div role="presentation" style={{ height: rows.length * rowHeight }}>
                    {rows.slice(from, to).map((row, index) => {
                        // The index counts within the rendered slice, so the start of the slice
                        // has to be added to get the place in the whole list.
                        const style = { top: (from + index) * rowHeight };
                        if ("state" in row) {
                            const { state, objects: group } = row;
                            // The group holds only objects that pass the search and the kind
                            // filter, so the box in the heading ticks or clears just these and
                            // leaves the ticks of others as they are.
                            const changeable = group.filter(canBeTaken).map(({ key }) => key);
                            const count = changeable.filter((key) => taken.has(key)).length;
                            const name = `${headings[state](names)}, ${group.length.toLocaleString("en")}`;
                            return (
                                <div key={state} className="structure-group" role="row" style={style}>
                                    <div role="gridcell">
                                        {changeable.length > 0 && (
                                            <input
                                                type="checkbox"
                                                tabIndex={-1}
                                                aria-label={`All of: ${name}`}
                                                disabled={isBusy}
                                                checked={count === changeable.length}
                                                ref={(input) => {
                                                    // HTML has no attribute for the indeterminate state,
                                                    // so it is set on the element. The callback is a new
                                                    // function at each rendering, so React calls it
                                                    // again and the mark follows the count: 2 of 5 is
                                                    // mixed, 0 or 5 of 5 is not.
                                                    if (input) {
                                                        input.indeterminate = count > 0 && count < changeable.length;
                                                    }
                                                }}
                                                onChange={({ target: { checked } }) => takeObjects(tab, changeable, checked)}
                                            />
                                        )}
                                        <button type="button" tabIndex={-1} aria-expanded={!folded.has(state)} onClick={() => fold(state)}>
                                            {name}
                                            <Icon name={folded.has(state) && search.trim() === "" ? "unfold" : "choose"} />
                                        </button>
                                    </div>
                                </div>
                            );
                        }
                        const { object } = row;
                        const { sign, look, says } = signs[object.state];
                        return (
                            <div
                                key={object.key}
                                id={`object-${tab}-${object.key}`}
                                role="row"
                                aria-selected={object.key === shown}
                                style={style}
                                onClick={() => showObject(tab, object.key)}
                            >
                                <div role="gridcell">
                                    {canBeTaken(object) && (
                                        <input
                                            type="checkbox"
                                            tabIndex={-1}
                                            aria-label={`Make ${objectName(object)} alike`}
                                            disabled={isBusy}
                                            checked={taken.has(object.key)}
                                            onChange={({ target: { checked } }) => takeObjects(tab, [object.key], checked)}
                                        />
                                    )}
                                    {sign && (
                                        <b role="img" aria-label={says} data-change={look}>
                                            {sign}
                                        </b>
                                    )}
                                    <span data-hint={objectName(object)}>{objectName(object)}</span>
                                    <small>{object.kind}</small>
                                </div>
                            </div>
                        );
                    })}
                </div>
                {found && rows.length === 0 && <p className="side-hint">Nothing matches "{search}".</p>}
            </div>
        </section>
    );
}
