/*
 * Checks which collation takes the place of another on three kinds of servers, by rewriting a
 * column definition with the answers of a pretended `show collation`.
 */
import { expect, test } from "vitest";
import { collationsOf } from "./mysqlCollations.ts";

const mysql = ["utf8mb4_0900_ai_ci", "utf8mb4_0900_as_ci", "utf8mb4_0900_as_cs", "utf8mb4_0900_bin", "utf8mb4_bin"];
/**
 * The first two lack their character set, which `collationsOf` has to add before it compares
 * names.
 */
const mariadb = ["uca1400_nopad_ai_ci", "uca1400_nopad_as_cs", "utf8mb4_nopad_bin", "utf8mb4_unicode_520_ci"];
const old = ["utf8mb4_unicode_520_ci", "utf8mb4_bin"];

test.each([
    ["utf8mb4_0900_ai_ci", mysql, "utf8mb4_0900_ai_ci"],
    ["utf8mb4_0900_ai_ci", mariadb, "utf8mb4_uca1400_nopad_ai_ci"],
    ["utf8mb4_0900_bin", mariadb, "utf8mb4_nopad_bin"],
    ["utf8mb4_0900_ai_ci", old, "utf8mb4_unicode_520_ci"],
    ["utf8mb4_0900_as_cs", old, "utf8mb4_bin"],
    ["utf8mb4_uca1400_ai_ci", mysql, "utf8mb4_0900_ai_ci"],
    ["utf8mb4_uca1400_ai_cs", mysql, "utf8mb4_0900_as_cs"],
    ["utf8mb4_uca1400_nopad_as_ci", mysql, "utf8mb4_0900_as_ci"],
    ["latin1_swedish_ci", mysql, "latin1_swedish_ci"],
])("%s on a server with %j becomes %s", async (name, found, own) => {
    const { withOwn, notes } = await collationsOf(async () => found.map((collation) => [collation]));
    expect(withOwn(`a varchar(9) COLLATE ${name} NOT NULL`)).toBe(`a varchar(9) COLLATE ${own} NOT NULL`);
    // An unchanged name must leave no note, and a replaced one exactly one.
    expect([...notes]).toEqual(own === name ? [] : [expect.stringContaining(`sorted by ${own}`)]);
});
