import type { ReactNode } from "react";
import { titleOf, useWorkspaceStore } from "../stores/workspaceStore.ts";

/** Stands there as long as any change is not on the disk. */
export function SaveProblems(): ReactNode {
    const { saveProblems, getTab } = useWorkspaceStore();
    const [first] = saveProblems;
    if (!first) {
        return null;
    }
    const titles = [...saveProblems.keys()].flatMap((id) => getTab(id) ?? []).map(titleOf);
    return (
        <p className="save-problem" role="alert">
            {titles.length > 0 ? `The latest changes of ${titles.join(", ")}` : "The latest changes"} are not saved yet: {first[1]}. They
            stay in this window, and Pelquin keeps trying.
        </p>
    );
}
