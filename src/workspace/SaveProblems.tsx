import type { ReactNode } from "react";
import { useLost } from "../backend/useLost.ts";
import { titleOf, useWorkspaceStore } from "../stores/workspaceStore.ts";

/** Shown while any change hasn't been saved to disk. */
export function SaveProblems(): ReactNode {
    const { saveProblems, getTab } = useWorkspaceStore();
    const isLost = useLost();
    const [first] = saveProblems;
    // If the back end has ended, the dialog reports what happened to the changes.
    if (!first || isLost) {
        return null;
    }
    const titles = [...saveProblems.keys()].flatMap((id) => getTab(id) ?? []).map(titleOf);
    return (
        <p className="save-problem" role="alert">
            {titles.length > 0 ? `The latest changes of ${titles.join(", ")}` : "The latest changes"} are not saved yet.{" "}
            {first[1].replace(/\.*$/, ".")} They stay in this window, and Pelquin keeps trying to save them.
        </p>
    );
}
