/*
 * Keeps in one small store which transfer dialog is open, so that code without access to React's
 * tree can open or close it. One field holds the state, so opening a dialog replaces the one
 * before, and the export's chosen connections disappear together with its state.
 */
import { create } from "zustand";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { sampleShopId } from "../../backend/sample-shop/requests.ts";
import { useConnectionStore } from "../connections/connectionStore.ts";

type TransferDialog = { is: "import" } | { is: "export"; chosen: SavedConnection[] };

export const useTransferDialog = create<{ open: TransferDialog | undefined }>(() => ({ open: undefined }));

export const openImport = (): void => useTransferDialog.setState({ open: { is: "import" } });
/** Opens the export with the given connections ticked. */
export const openExport = (chosen: SavedConnection[]): void => useTransferDialog.setState({ open: { is: "export", chosen } });
export const closeTransfer = (): void => useTransferDialog.setState({ open: undefined });

/** Excludes the sample shop, since every machine has its own. */
export const exportable = (): SavedConnection[] => useConnectionStore.getState().connections.filter(({ id }) => id !== sampleShopId);
