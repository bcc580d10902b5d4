/*
 * Offers the command for the access list if the holder is in a Data Lake, and follows the runs
 * that change lists below a folder.
 */
import { useEffect, type ReactNode } from "react";
import { CommandButton } from "../../pieces/buttons.tsx";
import type { PanelPartProps } from "../folder/panelParts.tsx";
import { followAclRuns } from "./changeBelow.tsx";
import { useIsInLake } from "./dataLakes.ts";

/** Opens the access list of the selected item, or of the folder itself. */
export function AclHead({ holder }: PanelPartProps): ReactNode {
    const isInLake = useIsInLake(holder);
    // Waits until isInLake is true, so other storage starts nothing. There is no cleanup, so
    // hiding the button does not end the following.
    useEffect(() => {
        if (isInLake) {
            followAclRuns();
        }
    }, [isInLake]);
    return (
        isInLake && (
            <CommandButton command="showAccessList" icon="key" kind="plain">
                Access list…
            </CommandButton>
        )
    );
}
