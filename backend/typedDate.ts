import type { EngineId } from "../language/engines.ts";

const moments: ReadonlySet<string> = new Set(["date", "timestamp", "instant"]);

/** A day, a month and a year, maybe followed by a time. */
const withDots = /^\s*(\d\d?)\.(\d\d?)\.(\d{4}|\d\d),?(?=\s|$)/;

/**
 * Returns a date such as 3.4.2024 in the order that every server reads in the same way. Some would read it as March 4. SQLite stores a date as it
 * is written, so it isn't changed there.
 */
export function typedDate(engine: EngineId | undefined, kind: string, typed: string): string {
    return engine === "sqlite" || !moments.has(kind)
        ? typed
        : typed.replace(withDots, (found, day: string, month: string, year: string) => {
              // Spreadsheets also read 29 as 2029 and 30 as 1930.
              const full = year.length === 4 ? year : (Number(year) < 30 ? "20" : "19") + year;
              return Number(day) > 31 || Number(month) > 12 ? found : `${full}-${month.padStart(2, "0")}-${day.padStart(2, "0")}`;
          });
}
