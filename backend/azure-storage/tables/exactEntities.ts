import type { TableServiceClientOptions } from "@azure/data-tables";

/**
 * The vendor's client renames some properties of an entity, and would confuse them with the user's properties of the same names. So the
 * user's ones have this prefix, half of a surrogate pair, while the client processes them.
 */
export const ownNameMark = "\ud800";

const markedName = /"\\ud800((?:partitionKey|rowKey|etag|timestamp)(?:@odata\.type)?"\s*:)/g;
/** Matches a text, and the number after it if the text is a name. */
const named = /"((?:[^"\\]|\\.)*)"(\s*:\s*(-?\d+(?:\.\d*)?(?:[eE][+-]?\d+)?)?)?/g;
const vendorNames = /^(?:partitionKey|rowKey|etag|timestamp)(?:@odata\.type)?$/;

/** Adds the type to each number that is written as a double: the client would read 3.0 as an Int32. */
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
        // The length was computed for the old body.
        request.headers.delete("Content-Length");
    }
}

/** Used with every client for tables, so that entities are sent and received unchanged. */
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

/**
 * The client's batches would delete entities whatever their current etags are. With this policy they only delete entities that still have
 * the given etags, in the same order.
 */
export const conditionalDeletions = (etags: readonly string[]): Policy["policy"] => ({
    name: "conditionalDeletions",
    sendRequest(request, next) {
        let at = 0;
        rewrite(request, (body) => body.replace(anyDeletion, (_, head: string) => head + etags[at++]!));
        return next(request);
    },
});
