import type { TableServiceClientOptions } from "@azure/data-tables";

/**
 * The vendor's client gives some properties of an entity names of its own, and would take the user's own ones of these names
 * for them. So they bear this half of a letter while they are in its hands.
 */
export const ownNameMark = "\ud800";

const markedName = /"\\ud800((?:partitionKey|rowKey|etag|timestamp)(?:@odata\.type)?"\s*:)/g;
/** A text, and a number behind it if it's a name. */
const named = /"((?:[^"\\]|\\.)*)"(\s*:\s*(-?\d+(?:\.\d*)?(?:[eE][+-]?\d+)?)?)?/g;
const vendorNames = /^(?:partitionKey|rowKey|etag|timestamp)(?:@odata\.type)?$/;

/** Says of each number that is written as a double that it is one: the client would take 3.0 for an Int32. */
function withTypes(text: string): string {
    return text.replace(named, (all, name: string, behind?: string, number?: string) => {
        if (behind === undefined) {
            return all;
        }
        const safe = vendorNames.test(name) ? `\\ud800${name}` : name;
        return `${number && /[.eE]/.test(number) ? `"${safe}@odata.type":"Edm.Double",` : ""}"${safe}"${behind}`;
    });
}

type Policy = NonNullable<TableServiceClientOptions["additionalPolicies"]>[number];
type PolicyRequest = Parameters<Policy["policy"]["sendRequest"]>[0];

function rewrite(request: PolicyRequest, change: (body: string) => string): void {
    if (typeof request.body === "string") {
        request.body = change(request.body);
        // It has been counted already.
        request.headers.delete("Content-Length");
    }
}

/** Goes with every client for tables, so that entities come and go as they are. */
export const exactEntities: Policy = {
    position: "perRetry",
    policy: {
        name: "exactEntities",
        async sendRequest(request, next) {
            rewrite(request, (body) => body.replace(markedName, '"$1'));
            const response = await next(request);
            return response.bodyAsText?.startsWith("{") ? { ...response, bodyAsText: withTypes(response.bodyAsText) } : response;
        },
    },
};

const anyDeletion = /^(DELETE .*\r?\n(?:.+\r?\n)*?If-Match: )\*/gm;

/** The client's batches would delete whatever is there by now. With this they delete what the etags name, in their order. */
export const conditionalDeletions = (etags: readonly string[]): Policy["policy"] => ({
    name: "conditionalDeletions",
    sendRequest(request, next) {
        let at = 0;
        rewrite(request, (body) => body.replace(anyDeletion, (_, head: string) => head + etags[at++]!));
        return next(request);
    },
});
