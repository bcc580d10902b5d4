import { createHttpHeaders, type HttpClient } from "@azure/core-rest-pipeline";
import { expect, test } from "vitest";
import { createManagementClient } from "./managementClient.ts";

const disk = "/subscriptions/shop/resourceGroups/rg/providers/Microsoft.Compute/disks/data";
const operation = "https://management.chinacloudapi.cn/operations/1?api-version=1";
const scopes: unknown[] = [];
const credential = {
    async getToken(scope: string | string[]) {
        scopes.push(scope);
        return { token: "token", expiresOnTimestamp: Date.now() + 3_600_000 };
    },
};

/** Creates a disk, which takes several polls, and returns a list in two pages. */
function service(): HttpClient & { bodies: unknown[] } {
    let left = 3;
    const bodies: unknown[] = [];
    return {
        bodies,
        async sendRequest(request) {
            const { pathname, searchParams } = new URL(request.url);
            const answer = (status: number, body: object, headers = {}) => ({
                request,
                status,
                headers: createHttpHeaders({ "content-type": "application/json", ...headers }),
                bodyAsText: JSON.stringify(body),
            });
            if (request.method === "PUT") {
                bodies.push(JSON.parse(request.body as string));
                return answer(202, {}, { "azure-asyncoperation": operation });
            }
            if (pathname === "/operations/1") {
                return answer(200, { status: left-- > 0 ? "InProgress" : "Succeeded" });
            }
            if (pathname === disk) {
                return answer(200, { name: "data", properties: { diskState: "Unattached" } });
            }
            if (pathname === "/subscriptions") {
                const isSecond = searchParams.has("page");
                return answer(200, { value: [isSecond ? 2 : 1], ...(!isSecond && { nextLink: `${request.url}&page=2` }) });
            }
            return answer(404, { error: { code: "ResourceNotFound", message: "There is no such disk." } });
        },
    };
}

test("Azure's management: lists, long operations and refusals", async () => {
    const azure = service();
    const client = createManagementClient("china", credential, azure, 1);
    const { signal } = new AbortController();
    const pages: unknown[][] = [];
    for await (const page of client.list("/subscriptions", "2022-12-01", signal)) {
        pages.push(page);
    }
    expect(pages).toEqual([[1], [2]]);
    expect(scopes).toContainEqual(["https://management.chinacloudapi.cn/.default"]);

    const started = client.start("put", disk, "2025-01-02", { location: "x", properties: { diskSizeGB: 1 } });
    await started.submitted();
    // After a restart, another client continues with it.
    const followed = createManagementClient("china", credential, azure, 1).follow(await started.serialize());
    expect(await followed.pollUntilDone()).toMatchObject({ name: "data" });
    expect(azure.bodies).toEqual([{ location: "x", properties: { diskSizeGB: 1 } }]);

    await expect(client.post(`${disk}/gone`, "2025-01-02", signal)).rejects.toMatchObject({ statusCode: 404, code: "ResourceNotFound" });
});
