/*
 * Checks the functions behind the access list dialog without a window or a service: which steps
 * reach the items below, what the mask leaves, and how the user's changes are merged with those of
 * others. Both tests build on the same read list, so the functions must return new lists and leave
 * it as it is.
 */
import { expect, test } from "vitest";
import type { AclEntry, ItemAccess } from "../../../backend/azure-storage/hns/accessList.ts";
import { sameAccess } from "../../../backend/azure-storage/hns/hnsAclOps.ts";
import { entriesOf, leftByMask, rebase, stepsBelow, withDefaults, withNamed, withoutEntry, withRight } from "./aclDraft.ts";

const entry = (subject: AclEntry["subject"], rights: string, id = ""): AclEntry => ({ isDefault: false, subject, id, rights });
/**
 * The entries are not in the order in which entriesOf returns them, so the expectations below
 * cover the sorting too.
 */
const read: ItemAccess = {
    owner: "ada",
    group: "shop",
    entries: [entry("other", "---"), entry("user", "rwx"), entry("group", "r-x"), entry("user", "r--", "bob")],
};

test("only the changes are applied to the lists below, and nobody else gains access", () => {
    const named = withNamed(read, { isDefault: false, subject: "user", id: "eve" });
    const wanted = withoutEntry(withRight(named, entry("other", "---"), "r", true), entry("user", "r--", "bob"));
    expect(stepsBelow(read, wanted, "stay")).toEqual([]);
    // Bob's removal and the two updates become separate steps. The unchanged owner and owning
    // group do not appear, so their rights below are not overwritten.
    expect(stepsBelow(read, wanted, "same")).toEqual([
        { mode: "remove", entries: [entry("user", "r--", "bob")] },
        { mode: "update", entries: [entry("other", "r--"), entry("user", "r-x", "eve")] },
    ]);
    expect(stepsBelow(read, read, "same")).toEqual([]);
    expect(stepsBelow(read, read, "whole")).toEqual([{ mode: "set", entries: read.entries }]);

    // A mask that the user has restricted is applied as well.
    const masked = withRight(named, entry("mask", "rwx"), "x", false);
    expect(stepsBelow(named, masked, "same")).toEqual([{ mode: "update", entries: [entry("mask", "rw-")] }]);
    // The order is owner, bob, eve, owning group, mask, others. Under "rw-" the "r-x" of eve and
    // of the group shrinks to "r--", while bob's "r--" loses nothing.
    expect(entriesOf(masked, false).map((one) => leftByMask(one, masked))).toEqual([
        undefined,
        undefined,
        "r--",
        "r--",
        undefined,
        undefined,
    ]);
});

test("the user's changes are applied to a list that others have changed in the meantime", () => {
    const own = withNamed(withoutEntry(read, entry("user", "r--", "bob")), { isDefault: false, subject: "group", id: "eve" });
    const present = withRight({ ...read, owner: "zoe" }, entry("group", "r-x"), "w", true);
    const both = rebase(own, read, present);
    expect(both.owner).toBe("zoe");
    // Bob's removal and the group eve come from the user, the write right of the owning group from
    // the others. The mask has to be "rwx" so that it does not cut that right.
    expect(entriesOf(both, false)).toEqual([
        entry("user", "rwx"),
        entry("group", "rwx"),
        entry("group", "r-x", "eve"),
        entry("mask", "rwx"),
        entry("other", "---"),
    ]);
    // Without changes of the user's own, the present list wins completely.
    expect(sameAccess(rebase(read, read, present), present)).toBe(true);
    expect(sameAccess(withDefaults(withDefaults(read, true), false), read)).toBe(true);
});
