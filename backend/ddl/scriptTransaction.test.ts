/*
 * Checks that a script is divided only where it must be, and that the added lines stand in the
 * right places.
 */
import { expect, test } from "vitest";
import { inBatches } from "./scriptTransaction.ts";

// The million x's and the words around them exceed the limit of 1,000,000, so the division comes
// before COMMIT.
test("only long scripts for SQL Server have several batches, and the later ones run only in the same transaction", () => {
    const long = ["BEGIN TRANSACTION;\n", `UPDATE a SET b = '${"x".repeat(1_000_000)}';\n`, "COMMIT TRANSACTION;\n"];
    const short = [long[0]!, long[2]!];
    expect([...inBatches("pgsql", long)].join("")).toBe(long.join(""));
    expect([...inBatches("mssql", short)].join("")).toBe(short.join(""));
    const check = "GO\nIF @@ERROR <> 0 AND @@TRANCOUNT > 0 ROLLBACK TRANSACTION;\n";
    expect([...inBatches("mssql", long)].slice(2).join("")).toBe(
        `${check}IF @@TRANCOUNT = 0 SET NOEXEC ON;\nGO\nCOMMIT TRANSACTION;\n${check}SET NOEXEC OFF;\n`,
    );
});
