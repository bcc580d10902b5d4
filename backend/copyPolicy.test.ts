/*
 * Checks the rules for copying a disk or snapshot: which sources are refused and which reason
 * wins, which settings the new disk takes over, and what the request body, the approval and the
 * lines for the user then contain. The refusals run through one table, whose rows change a disk
 * that would otherwise be accepted. The last two tests each send one source through
 * copyCreateOptions and hand the result to copyDiskBody and copyPreservationLines, while
 * copyApprovalOf gets the source itself. The first of these sources has all three protections; the
 * second has values that must be dropped or replaced.
 */
import { describe, expect, test } from "vitest";
import { copyApprovalOf, copyCreateOptions, copyDiskBody, copyPreservationLines, copyRefusal, type DiskCopySource } from "./copyPolicy.ts";

const disk = { kind: "disk", subscriptionId: "sub1", resourceGroup: "rg1", name: "data01" } as const;
/**
 * Differs from the disk in its kind alone, so a different outcome for the same properties comes
 * from the rule about snapshots.
 */
const snapshot = { ...disk, kind: "snapshot" } as const;
const abroad = { crossRegion: true };

describe("copyRefusal", () => {
    // A row holds its title, the properties laid over the disk, the options and the expected
    // category and code; undefined at the end means that the copy is allowed. Rows that break two
    // rules fix the order of the checks: AllowPrivate wins over an encryption set, and an active
    // upload over a missing location. The plain disk has a progress of 50, which must not matter
    // because it isn't a snapshot.
    test.each<[string, Partial<DiskCopySource>, { crossRegion: boolean } | undefined, string | undefined]>([
        ["a plain disk", { securityType: "Standard", completionPercent: 50 }, abroad, undefined],
        [
            "a private endpoint comes before the key",
            { networkAccessPolicy: "AllowPrivate", encryption: { diskEncryptionSet: "des1" } },
            undefined,
            "unsupported CopyAllowPrivate",
        ],
        ["an encryption set", { encryption: { diskEncryptionSet: "des1" } }, undefined, "unsupported CopyCustomerKey"],
        [
            "a customer's key in any letter case",
            { encryption: { type: "EncryptionAtRestWithcustomerkey" } },
            undefined,
            "unsupported CopyCustomerKey",
        ],
        ["the platform's key", { encryption: { type: "EncryptionAtRestWithPlatformKey" }, securityType: "" }, undefined, undefined],
        ["a trusted launch", { securityType: "TrustedLaunch" }, undefined, "unsupported CopySecurityType"],
        ["a snapshot at its very start", { ref: snapshot, completionPercent: 0 }, undefined, "conflict SnapshotCopying"],
        ["a finished snapshot", { ref: snapshot, completionPercent: 100 }, undefined, undefined],
        ["an upload comes before the place", { state: "ActiveUpload", location: undefined }, undefined, "conflict DiskUploading"],
        ["no place", { location: "" }, undefined, "unknown SourceLocationUnknown"],
        ["no network access, within the region", { networkAccessPolicy: "DenyAll" }, undefined, undefined],
        [
            "no network access, abroad",
            { networkAccessPolicy: "DenyAll", publicNetworkAccess: "Disabled" },
            abroad,
            "unsupported CopyDenyAllCrossRegion",
        ],
        ["no public access, abroad", { publicNetworkAccess: "Disabled" }, abroad, "unsupported CopyPublicAccessCrossRegion"],
    ])("%s", (_case, source, options, expected) => {
        // The row is spread last, so it can turn the disk into a snapshot, or take the location
        // away with an explicit undefined or an empty text.
        const refusal = copyRefusal({ ref: disk, location: "westeurope", ...source }, options);
        // Without a refusal, `&&` passes on undefined, which is what the accepting rows expect.
        expect(refusal && `${refusal.category} ${refusal.code}`).toBe(expected);
    });

    test("names the source and the reason", () => {
        // 99.6 is rounded down, so an unfinished snapshot is never shown as 100 %. This source has
        // no location either: the test also needs the progress to be checked before the location.
        expect(copyRefusal({ ref: snapshot, completionPercent: 99.6 })?.message).toBe(
            "The snapshot rg1/data01 is still copying (99 %); copy it once that finishes.",
        );
        expect(copyRefusal({ ref: disk, securityType: "ConfidentialVM" })?.message).toBe(
            "The disk rg1/data01 has the security type ConfidentialVM; copying it is not supported in this release.",
        );
    });
});

test("a copy has the same protections as its source", () => {
    const source: DiskCopySource = {
        ref: snapshot,
        location: "westeurope",
        uniqueId: "u1",
        osType: "Linux",
        hyperVGeneration: "V2",
        architecture: "Arm64",
        dataAccessAuthMode: "AzureActiveDirectory",
        networkAccessPolicy: "DenyAll",
        publicNetworkAccess: "Disabled",
    };
    // The SKU and the zone are the caller's choice and not read from the source.
    const options = copyCreateOptions(source, { sku: "Premium_LRS", zone: "2" }, snapshot);
    // Three values change their shape on the way: the zone becomes a list, the architecture moves
    // into `supportedCapabilities`, and the Entra flag turns back into Azure's
    // "AzureActiveDirectory".
    expect(copyDiskBody(options, "job7")).toEqual({
        location: "westeurope",
        sku: { name: "Premium_LRS" },
        zones: ["2"],
        tags: { "transfer-job": "job7" },
        properties: {
            creationData: {
                createOption: "Copy",
                sourceResourceId: "/subscriptions/sub1/resourceGroups/rg1/providers/Microsoft.Compute/snapshots/data01",
            },
            osType: "Linux",
            hyperVGeneration: "V2",
            supportedCapabilities: { architecture: "Arm64" },
            dataAccessAuthMode: "AzureActiveDirectory",
            networkAccessPolicy: "DenyAll",
            publicNetworkAccess: "Disabled",
        },
    });
    expect(copyApprovalOf(source)).toEqual({
        sourceUniqueId: "u1",
        protections: { entraDataAccess: true, networkAccessPolicy: "DenyAll", publicNetworkAccess: "Disabled" },
    });
    // Two fixed lines, and one for each of the three protections.
    expect(copyPreservationLines(options)).toHaveLength(5);
});

test("missing and unknown values from Azure are left out", () => {
    // "windows" and "X64" differ from the accepted spellings only in letter case, and "V3" isn't
    // in the list. AllowPrivate would be refused by copyRefusal, but copyCreateOptions refuses
    // nothing and turns it into AllowAll.
    const source = { ref: disk, osType: "windows", hyperVGeneration: "V3", architecture: "X64", networkAccessPolicy: "AllowPrivate" };
    const options = copyCreateOptions(source, { sku: "Standard_LRS" }, disk);
    // toStrictEqual also fails on a key whose value is undefined, so the dropped settings and the
    // zone must be absent altogether.
    expect(options).toStrictEqual({
        location: "",
        sku: "Standard_LRS",
        entraDataAccess: false,
        networkAccessPolicy: "AllowAll",
        publicNetworkAccess: "Enabled",
        copyFrom: disk,
    });
    const body = copyDiskBody(options, "j");
    expect(Object.keys(body)).toEqual(["location", "sku", "tags", "properties"]);
    // Both network settings are sent even with their open values, whereas `dataAccessAuthMode` is
    // left out if Entra isn't required.
    expect(Object.keys(body.properties)).toEqual(["creationData", "networkAccessPolicy", "publicNetworkAccess"]);
    expect(copyApprovalOf(source)).toStrictEqual({
        protections: { entraDataAccess: false, networkAccessPolicy: "AllowAll", publicNetworkAccess: "Enabled" },
    });
    expect(copyPreservationLines(options)).toEqual([
        "OS type, Hyper-V generation and architecture are copied from the source.",
        "Tags, performance tier and bursting are not copied.",
    ]);
});
