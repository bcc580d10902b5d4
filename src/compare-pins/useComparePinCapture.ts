import { useEffect } from "react";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import { captureComparePinDefinition, registerPinCapture } from "./pinCapture.ts";

/** Lets the comparison of the tab be pinned while the view that calls this is shown. */
export function useComparePinCapture(tabId: string): void {
    useEffect(() => registerPinCapture(tabId, () => captureComparePinDefinition(useWorkspaceStore.getState().getTab(tabId))), [tabId]);
}
