import type { ReactNode } from "react";
import { CommandButton } from "../pieces/buttons.tsx";
import type { PanelPartProps } from "../storage-folder/panelParts.tsx";
import { useIsInLake } from "./dataLakes.ts";

/** Leads to the access list of what is chosen, or of the folder itself. */
export function AclHead({ holder }: PanelPartProps): ReactNode {
    return (
        useIsInLake(holder) && (
            <CommandButton command="showAccessList" icon="key" kind="plain">
                Access list…
            </CommandButton>
        )
    );
}
