/*
 * Checks what is recognised in pasted connection strings and addresses: the account, its
 * environment, the kind of access, unusual endpoints, the single item and the secret. Each case is
 * one text with its complete expected result, and the text is also the name of the test.
 */
import { expect, test } from "vitest";
import { readAccountText } from "./readAccountText.ts";

/**
 * What most cases expect. They override only what their text changes.
 */
const account = { account: "shopfiles", environment: "public", access: "address" };

// Connection strings are split at the first "=" of each part, so "a2V5==" keeps its ending. An
// unknown suffix gives explicit endpoints for the services. In addresses, "tn" wins over the path,
// so "Parcels" becomes "parcels", while "ss" stands for a whole account and leaves out `only`.
// "100%" can't be decoded and is kept as it is.
test.each([
    {
        text: "DefaultEndpointsProtocol=https;AccountName=shopfiles;AccountKey=a2V5==;EndpointSuffix=core.chinacloudapi.cn",
        given: { account: { ...account, environment: "china", access: "key" }, secrets: { key: "a2V5==" } },
    },
    {
        text: "BlobEndpoint=https://shopfiles.blob.core.windows.net/;SharedAccessSignature=sv=1&ss=b&sig=x%3D",
        given: { account, secrets: { signature: "sv=1&ss=b&sig=x%3D" } },
    },
    {
        text: "AccountName=shopfiles;AccountKey=aw==;EndpointSuffix=core.shop.example",
        given: {
            account: {
                ...account,
                access: "key",
                endpoints: expect.objectContaining({ blob: "https://shopfiles.blob.core.shop.example" }),
            },
            secrets: { key: "aw==" },
        },
    },
    {
        text: " https://shopfiles.blob.core.usgovcloudapi.net/invoices/?sr=c&sig=x ",
        given: {
            account: { ...account, environment: "usGovernment", only: { kind: "containers", name: "invoices" } },
            secrets: { signature: "sr=c&sig=x" },
        },
    },
    {
        text: "https://shopfiles.table.core.windows.net/Parcels?tn=parcels&sig=x",
        given: { account: { ...account, only: { kind: "tables", name: "parcels" } }, secrets: { signature: "tn=parcels&sig=x" } },
    },
    {
        text: "http://127.0.0.1:10000/shopfiles?ss=b&srt=sco&sig=x",
        given: {
            account: { ...account, endpoints: { blob: "http://127.0.0.1:10000/shopfiles" } },
            secrets: { signature: "ss=b&srt=sco&sig=x" },
        },
    },
    {
        text: "https://shopfiles.blob.core.windows.net/100%/a.pdf?sr=b&sig=x",
        given: { account: { ...account, only: { kind: "containers", name: "100%" } }, secrets: { signature: "sr=b&sig=x" } },
    },
    {
        text: "https://shopfiles.z12.file.storage.azure.net/team?sr=s&sig=x",
        given: {
            account: {
                ...account,
                endpoints: { file: "https://shopfiles.z12.file.storage.azure.net" },
                only: { kind: "shares", name: "team" },
            },
            secrets: { signature: "sr=s&sig=x" },
        },
    },
    { text: "shopfiles", given: undefined },
    { text: "AccountName=shopfiles", given: undefined },
])("$text", ({ text, given }) => {
    // The last two texts give undefined: one is neither an address nor a list of settings, the
    // other names an account without a key or signature.
    expect(readAccountText(text)).toEqual(given);
});
