/*
 * Checks that `loadObjects` leaves the store untouched if none of the requested objects can be
 * supplied.
 */
import { expect, test } from "vitest";
import { META_INFO_CHANNELS, type MetaInfoRequests } from "../../backend/metaInfo/requests.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { backend } from "../backend/index.ts";
import { loadObjects, useMetaInfoStore } from "./metaInfoStore.ts";

test("loading an unknown object changes nothing, so that the tree doesn't load it for ever", async () => {
    const end = await openBackend(backend, (ipc) =>
        ipc.handle<Pick<MetaInfoRequests, "objects">>(META_INFO_CHANNELS, { objects: async () => [] }),
    );
    const before = useMetaInfoStore.getState();
    expect(await loadObjects("shop", undefined, [{ kind: "table", schema: "public", name: "orders", signature: "" }])).toEqual([]);
    // `toBe` compares identity, so even an equal copy of the state fails here, as it would still
    // notify the store's subscribers.
    expect(useMetaInfoStore.getState()).toBe(before);
    await end();
});
