/*
 * Checks that the first type offered for a guessed column suits each engine. The helper collects
 * that first offer from all five engines, so one assertion compares them side by side. A length of
 * 60 is rounded up to 100, except where texts need no limit.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { offeredTypes } from "./newColumnTypes.ts";

const guessed = (type: CanonicalType, isUtc = false): Record<EngineId, string> => {
    const first = (engine: EngineId): string => offeredTypes(engine, [{ type, isUtc }])[0]![0]!.written;
    return { mssql: first("mssql"), mysql: first("mysql"), oracle: first("oracle"), pgsql: first("pgsql"), sqlite: first("sqlite") };
};

test("guessed types suit each server: texts get room to grow, and UTC times need no time zone", () => {
    expect(guessed({ kind: "text", length: 60, unit: "utf16" })).toEqual({
        mssql: "nvarchar(100)",
        mysql: "varchar(100)",
        oracle: "VARCHAR2(100 CHAR)",
        pgsql: "text",
        sqlite: "TEXT",
    });
    const moment: CanonicalType = { kind: "timestamp", hasZone: true };
    expect(guessed(moment, true)).toMatchObject({ pgsql: "timestamp with time zone", mysql: "datetime(6)" });
    // Any zone other than UTC must be kept.
    expect(guessed(moment).mysql).toMatch(/^varchar/);
    // A date is both the guess and one of the usual types, so it would appear twice if equal
    // spellings weren't filtered out.
    const offers = offeredTypes("mysql", [{ type: { kind: "date" } }])[0]!.map(({ written }) => written);
    expect(offers[0]).toBe("date");
    expect(new Set(offers).size).toBe(offers.length);
});
