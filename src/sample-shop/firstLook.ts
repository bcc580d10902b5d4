import { SAMPLE_SHOP_CHANNELS, sampleShopId, type SampleShopRequests } from "../../backend/sample-shop/requests.ts";
import { backend } from "../backend/index.ts";
import { openTab, renameTab, writeTabText } from "../stores/workspaceStore.ts";
import type { ScriptState } from "../tabs/script/scriptTab.tsx";
import { firstQuery, moreQueries } from "./queries.ts";

export const sampleShop = backend.client<SampleShopRequests>(SAMPLE_SHOP_CHANNELS);

function openOnSample(name: string, text: string, isFirstLook?: boolean): void {
    const state: ScriptState = { language: "sqlite", connection: sampleShopId, connectsAtOnce: true, isFirstLook };
    const id = openTab("script", name, state);
    renameTab(id, name);
    writeTabText(id, () => text);
}

export const openMoreQueries = (): void => openOnSample("More questions", moreQueries);

/** The very first tab opens with a query that can be run. Later, a window without tabs opens with an empty script. */
export async function openFirstTab(): Promise<void> {
    if (await sampleShop.isFirstStart()) {
        openOnSample("First look", firstQuery, true);
    } else {
        openTab("script", "Script", null);
    }
}
