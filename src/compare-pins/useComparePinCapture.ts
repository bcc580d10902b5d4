import { useEffect } from "react";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import { captureComparePinDefinition, registerPinCapture } from "./pinCapture.ts";

/** Allows the tab's comparison to be pinned while the calling component is shown. */
export function useComparePinCapture(tabId: string): void {
    useEffect(() => registerPinCapture(tabId, () => captureComparePinDefinition(useWorkspaceStore.getState().getTab(tabId))), [tabId]);
}
