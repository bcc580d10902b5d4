/*
 * Draws the bar above a data comparison, with the two places, the pin, the switch between choices
 * and rows, and the button that starts or cancels the work. What is to be compared comes from the
 * tab's state, while the progress comes from the compare store under the tab's id. Choosing
 * another place touches both: the store is told to choose anew, and the state gets the place.
 */
import type { ReactNode } from "react";
import type { ComparePlace } from "../../backend/data-compare/compareTypes.ts";
import { PinButton } from "../compare-pins/PinButton.tsx";
import { PlaceButton } from "../connections/PlaceButton.tsx";
import { CommandButton, IconButton } from "../pieces/buttons.tsx";
import type { TabProps } from "../tabs/tabKind.ts";
import { comparedName, isReady, type DataCompareState } from "./compareState.ts";
import { choose, chooseAnew, useCompareTab } from "./compareStore.ts";

/** Reads as a sentence, so that it's clear which side will be changed. */
export function CompareBar({ id, state, setState }: TabProps<DataCompareState>): ReactNode {
    const { comparison, isChoosing } = useCompareTab(id);
    // Every phase except "compared" counts as work, so Cancel is also offered while changes are
    // being made. Without a comparison, nothing is running and the button says Compare.
    const isWorking = comparison !== undefined && comparison.phase !== "compared";
    // The places are locked only in this phase. During the other phases, the user may still choose
    // another place.
    const isChanging = comparison?.phase === "changing";
    const place = (side: "target" | "source") => (chosen: ComparePlace) => {
        chooseAnew(id);
        // With whole tables, `pairs` holds only matches that the user changed, made for the tables
        // of the former place, so they are dropped. Otherwise it holds the two row sets
        // themselves, which are kept.
        setState({ ...state, [side]: chosen, pairs: state.tables ? [] : state.pairs });
    };
    return (
        <div className="bar compare-bar" data-region="bar">
            <span className="muted">Make</span>
            <PlaceButton place={state.target} hint="Choose what may be changed" choose={place("target")} disabled={isChanging} />
            <span className="muted">like</span>
            <PlaceButton place={state.source} hint="Choose what stays as it is" choose={place("source")} disabled={isChanging} />
            <CommandButton command="swapSides" icon="swap" />
            <b>{comparedName(state)}</b>
            <span className="push" />
            {isReady(state) && <PinButton kind="dataCompare" state={state} />}
            <IconButton
                icon="settings"
                label={isChoosing ? "Show the rows" : "Choose columns, key and what counts as equal"}
                pressed={isChoosing}
                disabled={!comparison}
                onClick={() => choose(id, !isChoosing)}
            />
            {isWorking ? (
                <CommandButton command="stopComparing" icon="cancel" kind="plain">
                    Cancel
                </CommandButton>
            ) : (
                <CommandButton command="compareRows" icon="refresh" kind={isChoosing ? "next" : "quiet"}>
                    {comparison ? "Compare again" : "Compare"}
                </CommandButton>
            )}
        </div>
    );
}
