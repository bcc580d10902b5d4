import type { ItemOutcome, ItemRun, TransferBackend } from "../transfers/transferItemSeams.ts";
import type { UploadOrder } from "../transfers/transferManagerTypes.ts";
import type { FileProperties } from "./blobTypesPort.ts";
import { contentTypeOf } from "./contentTypes.ts";

/** Uploads one file with the given properties. */
export type UploadItem<Item, Facts> = (
    order: UploadOrder,
    item: Item,
    properties: FileProperties,
    run: ItemRun<Facts>,
) => Promise<ItemOutcome>;

/** Adds the user's choices to each file of an upload, and the content type that matches its name. */
export const withUploadOptions = <Item extends { path: string; size: number }, Facts>(
    backend: Omit<TransferBackend<UploadOrder, Item, Facts>, "run">,
    upload: UploadItem<Item, Facts>,
): TransferBackend<UploadOrder, Item, Facts> => ({
    ...backend,
    run(order, item, run) {
        const { ifThere: _, contentType = contentTypeOf(item.path), ...chosen } = order.options;
        return upload(order, item, { ...chosen, contentType }, run);
    },
});
